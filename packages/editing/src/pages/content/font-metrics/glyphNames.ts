/** Which glyph a code of a simple font names, and which character a glyph's name stands for. */
import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { glyphNameToUnicode } from "@quorvel/fonts/programs/cff/glyphNames";
import { standardGlyphName } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { ownGlyphNames } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import {
  type PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  StandardFontEmbedder,
} from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolveDict, resolvedItems, resolveName, resolveStream } from "../../frame/resolvedValues";
import { streamBytesOrEmpty } from "../streams/streamBytes";
import { hasFontFile } from "./fontSource";

type StandardFontKey = Parameters<typeof StandardFontEmbedder.for>[0];

/** The published metrics of a standard font, and its own encoding. */
export function standardMetrics(name: string) {
  return StandardFontEmbedder.for(name as StandardFontKey);
}

const STANDARD_NAMES: ReadonlyMap<string, string> = new Map(
  [
    ["Helvetica", "Arial", "ArialMT"],
    ["Helvetica-Bold", "Arial,Bold", "Arial-BoldMT"],
    ["Helvetica-Oblique", "Arial,Italic", "Arial-ItalicMT"],
    ["Helvetica-BoldOblique", "Arial,BoldItalic", "Arial-BoldItalicMT"],
    ["Times-Roman", "TimesNewRoman", "TimesNewRomanPSMT"],
    ["Times-Bold"],
    ["Times-Italic"],
    ["Times-BoldItalic"],
    ["Courier", "CourierNew", "CourierNewPSMT"],
    ["Courier-Bold"],
    ["Courier-Oblique"],
    ["Courier-BoldOblique"],
    ["Symbol"],
    ["ZapfDingbats"],
  ].flatMap((names) => names.map((name) => [name, names[0]] as const)),
);

/** The standard font that a name stands for, with the prefix of a subset or without it. */
export function standardFontFor(baseFont: string): string | null {
  return STANDARD_NAMES.get(baseFont.replace(/^[A-Z]{6}\+/, "")) ?? null;
}

/** Glyph names by their codes. */
function encodingOf(font: string): ReadonlyMap<number, string> {
  const { encoding } = standardMetrics(font);
  const names = new Map<number, string>();
  for (const character of encoding.supportedCodePoints) {
    const { code, name } = encoding.encodeUnicodeCodePoint(character);
    if (!names.has(code)) names.set(code, name);
  }
  return names;
}

const ENCODINGS = {
  windows: encodingOf("Helvetica"),
  Symbol: encodingOf("Symbol"),
  ZapfDingbats: encodingOf("ZapfDingbats"),
};

/** What fonts outside of the file go by where nothing else is said. Its accents stand elsewhere than those of Windows. */
const STANDARD_ENCODING: ReadonlyMap<number, string> = new Map(
  Array.from({ length: 256 }, (_, code) => [code, standardGlyphName(code)] as const).filter(
    (entry): entry is [number, string] => entry[1] !== null,
  ),
);

/** Among the flags of a font descriptor. */
const NONSYMBOLIC = 32;

const CHARACTERS = new Map<string, number>();
for (const font of ["Helvetica", "Symbol", "ZapfDingbats"]) {
  const { encoding } = standardMetrics(font);
  for (const character of encoding.supportedCodePoints) {
    const { name } = encoding.encodeUnicodeCodePoint(character);
    if (!CHARACTERS.has(name)) CHARACTERS.set(name, character);
  }
}

export function glyphNameText(name: string): string | null {
  const known = CHARACTERS.get(name);
  if (known !== undefined) return String.fromCodePoint(known);
  const [, unit] = /^uni([\dA-Fa-f]{4})/.exec(name) ?? [];
  if (unit !== undefined) return String.fromCharCode(Number.parseInt(unit, 16));
  const [, digits] = /^u([\dA-Fa-f]{4,6})$/.exec(name) ?? [];
  const character = digits === undefined ? glyphNameToUnicode(name) : Number.parseInt(digits, 16);
  if (character !== null) return character <= 0x10ffff ? String.fromCodePoint(character) : null;
  return [...name].length === 1 ? name : null;
}

/** The glyph names of a simple font. `standard` is the standard font whose metrics it has. */
export function glyphNamesOf(
  document: PDFDocument,
  font: PDFDict,
  standard: string | null,
): ReadonlyMap<number, string> {
  const stored = lookupEntry(font, "Encoding");
  const dict = resolveDict(document, stored);
  const descriptor = resolveDict(document, lookupEntry(font, "FontDescriptor")) ?? null;
  const hasProgram = hasFontFile(descriptor);
  const usual = hasProgram || !isWindowsFont(document, font, descriptor) ? undefined : "WinAnsiEncoding";
  const encoding = resolveName(document, stored ?? undefined) ?? baseEncoding(document, dict) ?? usual;
  const base = baseNames(encoding, standard, hasProgram);
  const names = new Map([...base, ...(encoding ? [] : programNames(document, font))]);
  let code = 0;
  for (const item of resolvedItems(document, lookupEntry(dict, "Differences"))) {
    if (item instanceof PDFNumber) code = item.asNumber();
    else if (item instanceof PDFName) names.set(code++, item.decodeText());
  }
  return names;
}

/** Whether readers take the codes of a font outside of the file for those of Windows, where nothing else is said. */
function isWindowsFont(document: PDFDocument, font: PDFDict, descriptor: PDFDict | null): boolean {
  const isNonsymbolic = (((descriptor && numberEntry(descriptor, "Flags")) ?? 0) & NONSYMBOLIC) !== 0;
  return resolveName(document, lookupEntry(font, "Subtype")) === "TrueType" && !isNonsymbolic;
}

/** What the font's own program calls the codes. Names that say nothing leave them as they usually are. */
function programNames(document: PDFDocument, font: PDFDict): [number, string][] {
  const descriptor = resolveDict(document, lookupEntry(font, "FontDescriptor"));
  const stored = lookupEntry(descriptor, "FontFile") ?? lookupEntry(descriptor, "FontFile3");
  const program = resolveStream(document, stored);
  const names = program && ownGlyphNames(streamBytesOrEmpty(program));
  return [...(names ?? [])].filter(([, name]) => glyphNameText(name) !== null);
}

function baseEncoding(document: PDFDocument, encoding: PDFDict | undefined): string | undefined {
  return resolveName(document, lookupEntry(encoding, "BaseEncoding"));
}

function baseNames(
  encoding: string | undefined,
  standard: string | null,
  hasProgram: boolean,
): ReadonlyMap<number, string> {
  if (standard === "Symbol" || standard === "ZapfDingbats") return ENCODINGS[standard];
  if (encoding === "MacRomanEncoding") return macNames();
  if (encoding === "StandardEncoding" || (encoding === undefined && !hasProgram)) return STANDARD_ENCODING;
  if (encoding !== undefined) return ENCODINGS.windows;
  return new Map(ENCODINGS.windows).set(39, "quoteright").set(96, "quoteleft");
}

function macNames(): ReadonlyMap<number, string> {
  const nameOf = new Map([...CHARACTERS].map(([name, character]) => [character, name]));
  const names = new Map(ENCODINGS.windows);
  const upper = Uint8Array.from({ length: 128 }, (_, index) => 128 + index);
  [...new TextDecoder("macintosh").decode(upper)].forEach((text, index) => {
    const character = text.codePointAt(0)!;
    const digits = character.toString(16).toUpperCase().padStart(4, "0");
    names.set(128 + index, nameOf.get(character) ?? `u${digits}`);
  });
  return names;
}

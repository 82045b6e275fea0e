import { entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type BaseEncoding, namesOfCode } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { type FontFile, readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import type { GlyphProgram } from "@quorvel/fonts/programs/glyph-programs/glyphProgram";
import type { TrueTypeGlyphs } from "@quorvel/fonts/programs/glyph-programs/trueType";
import { isStrictType1 } from "@quorvel/fonts/programs/glyph-programs/type1";
import { PDFDict, PDFName, PDFNumber, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { glyphNameText } from "../font-metrics/glyphNames";
import { horizontalWidths, simpleWidths } from "../rewriting/fontAdvances";
import { decodedStreamBytes } from "../streams/storedStreams";
import { fontDescriptor } from "./fontPrograms";

/** Fonts of Asian languages are as large as this. */
const LIMITS = { bytes: 64 * 1024 * 1024, glyphs: 65_535 } as const;
/** "%", and the mark of a segment. */
const TYPE1_STARTS = [0x25, 0x80];
const MAX_MAP_BYTES = 131_072;
const [SYMBOLIC, NONSYMBOLIC] = [4, 32];

/** The letters of a font whose program is in the file, by their codes or, in composite fonts, by their CIDs. */
export interface EmbeddedLetters {
  /** The glyphs that readers may take, the likeliest first: programs differ in how they find them. None is 0. */
  glyphsOf(code: number): readonly number[];
  /** Whether nothing is drawn for a letter that the program lacks. Not known of TrueType programs. */
  readonly isMissingBlank: boolean;
  /** Whether a glyph draws nothing. Programs that were cut down may keep the place of a glyph alone. */
  isBlank(glyph: number): boolean;
  /** PDF path operators in thousandths of the font size. */
  outline(glyph: number): string;
  /** As the program has it, in thousandths of the font size. */
  advance(glyph: number): number;
  /** As the file states it. */
  statedWidth(code: number): number;
  /** Only for a simple font with a TrueType program. */
  readonly ways?: TrueTypeWays;
}

/** How the codes of a simple TrueType font lead to glyphs: the likeliest of each way, 0 for none. */
export interface TrueTypeWays {
  /** By the codes that programs of symbols keep in a private part of Unicode. */
  byArea(code: number): number;
  /** By all codes of the program itself, as fonts of symbols have it. */
  bySymbol(code: number): number;
  /** By the letters that the file's encoding names. */
  byLetter(code: number): number;
}

/** The program of a font as it is stored; null where it can't be unpacked. */
export function programBytes(descriptor: PDFDict): Uint8Array | null {
  const stored = ["FontFile2", "FontFile", "FontFile3"].map((key) => entryOf(descriptor, key));
  const stream = stored.find((entry) => entry instanceof PDFStream);
  return stream instanceof PDFStream ? decodedStreamBytes(stream, LIMITS.bytes) : null;
}

/** Null for a program that can't be read. */
export function embeddedLetters(font: PDFDict): EmbeddedLetters | null {
  const descriptor = fontDescriptor(font);
  const bytes = descriptor && programBytes(descriptor);
  const file = bytes && tryRead(bytes);
  return file && embeddedLettersOf(font, file);
}

/** The letters of a font as a program draws them: its own, or one that stands in for it. */
export function embeddedLettersOf(font: PDFDict, file: FontFile): EmbeddedLetters {
  const isComposite = nameEntry(font, "Subtype") === "Type0";
  const ways = isComposite || file.kind !== "ttf" ? undefined : trueTypeWays(file.program, encodingOf(font));
  const glyphsOf = isComposite
    ? cidGlyphs(font, file)
    : ways
      ? waysInOrder(font, ways)
      : codeGlyphs(font, file.program as GlyphProgram);
  const { program } = file;
  const last = program.numGlyphs;
  return {
    glyphsOf: (code) => glyphsOf(code).filter((glyph) => glyph > 0 && glyph < last),
    isMissingBlank: file.kind === "glyphs" && file.program.outline(missingGlyph(file.program)) === "",
    isBlank: (glyph) => program.outline(glyph) === "",
    outline: (glyph) => program.outline(glyph),
    advance: (glyph) => program.advance(glyph),
    statedWidth: widthsOf(font),
    ...(ways && { ways }),
  };
}

function tryRead(bytes: Uint8Array): FontFile | null {
  try {
    const file = readFontProgram(bytes, LIMITS);
    const isType1 = TYPE1_STARTS.includes(bytes[0]);
    return isType1 && !isStrictType1(bytes) ? null : file;
  } catch {
    return null; // it throws, saying what is wrong
  }
}

function widthsOf(font: PDFDict): (code: number) => number {
  const descendant = descendantOf(font);
  return descendant ? horizontalWidths(descendant) : simpleWidths(font);
}

function descendantOf(font: PDFDict): PDFDict | null {
  const descendant = arrayEntry(font, "DescendantFonts")?.lookup(0);
  return descendant instanceof PDFDict ? descendant : null;
}

type GlyphFinder = (code: number) => readonly number[];

function cidGlyphs(font: PDFDict, { kind, program }: FontFile): GlyphFinder {
  const descendant = descendantOf(font);
  const map = descendant && entryOf(descendant, "CIDToGIDMap");
  const list = map instanceof PDFStream ? decodedStreamBytes(map, MAX_MAP_BYTES) : null;
  const numbered = (cid: number) => (list ? 256 * (list[2 * cid] ?? 0) + (list[2 * cid + 1] ?? 0) : cid);
  if (kind === "ttf") return (cid) => [numbered(cid)];
  // Programs of the other kinds count their glyphs from 1, the one for missing letters included.
  const isNumbered = descendant && nameEntry(descendant, "Subtype") === "CIDFontType2";
  const found = (cid: number) => (isNumbered ? numbered(cid) + 1 : (program.glyphByCid?.(cid) ?? 0));
  return (cid) => [found(cid)].filter((glyph) => glyph !== missingGlyph(program));
}

const BASES: readonly BaseEncoding[] = ["WinAnsiEncoding", "MacRomanEncoding", "StandardEncoding"];

/** Fonts of CIDs don't name their glyphs, but have it first. */
const missingGlyph = (program: GlyphProgram) => program.glyphByName(".notdef") || 1;

export interface SimpleEncoding {
  readonly base: BaseEncoding | null;
  readonly differences: Map<number, string>;
}

export function encodingOf(font: PDFDict): SimpleEncoding {
  const encoding = entryOf(font, "Encoding");
  const own = encoding instanceof PDFDict ? encoding : null;
  const baseName = own ? nameEntry(own, "BaseEncoding") : nameEntry(font, "Encoding");
  const base = BASES.find((name) => name === baseName) ?? null;
  return { base, differences: own ? differencesIn(own) : new Map() };
}

function codeGlyphs(font: PDFDict, program: GlyphProgram): GlyphFinder {
  const { base, differences } = encodingOf(font);
  return (code) => {
    const name = differences.get(code);
    const glyphs = name === undefined ? plainGlyphs(program, code, base) : [program.glyphByName(name)];
    return glyphs.filter((glyph) => glyph !== missingGlyph(program));
  };
}

function plainGlyphs(program: GlyphProgram, code: number, base: BaseEncoding | null): readonly number[] {
  const named = namesOfCode(code, base).map((name) => program.glyphByName(name));
  const builtin = program.glyphByBuiltinCode(code);
  return base ? named : [builtin, ...named];
}

/** The names that an encoding gives its codes where they differ from its base. */
export function differencesIn(encoding: PDFDict): Map<number, string> {
  const names = new Map<number, string>();
  const list = arrayEntry(encoding, "Differences");
  let code = 0;
  for (let index = 0; list && index < list.size(); index++) {
    const item = list.lookup(index);
    if (item instanceof PDFNumber) code = item.asNumber();
    else if (item instanceof PDFName) names.set(code++, item.decodeText());
  }
  return names;
}

/** Where programs of symbols keep their codes. */
const SYMBOL_AREA = 0xf000;

const MACINTOSH_CODES: ReadonlyMap<number, number> = new Map(
  Array.from(
    new TextDecoder("macintosh").decode(Uint8Array.from({ length: 256 }, (_, code) => code)),
    (character, code) => [character.codePointAt(0)!, code],
  ),
);

function trueTypeWays(program: TrueTypeGlyphs, { base, differences }: SimpleEncoding): TrueTypeWays {
  const byName = (letter: string) => {
    const character = glyphNameText(letter)?.codePointAt(0) ?? 0;
    const code = MACINTOSH_CODES.get(character);
    return program.glyphFor(character) || (code === undefined ? 0 : program.glyphByBuiltinCode(code));
  };
  const byArea = (code: number) => (program.hasSymbols ? program.glyphFor(SYMBOL_AREA + code) : 0);
  return {
    byArea,
    bySymbol: (code) => byArea(code) || program.glyphByBuiltinCode(code) || program.glyphFor(code),
    byLetter(code) {
      const name = differences.get(code);
      const names = name === undefined ? namesOfCode(code, base) : [name];
      return names.map(byName).find((glyph) => glyph > 0) ?? 0;
    },
  };
}

/** Readers try another way where the one that the font asks for leads nowhere. */
function waysInOrder(font: PDFDict, { byArea, bySymbol, byLetter }: TrueTypeWays): GlyphFinder {
  const hasEncoding = entryOf(font, "Encoding") !== undefined;
  if (isSymbolic(font)) {
    // Letters that are named count unless the program is one of symbols itself.
    return (code) => (hasEncoding ? [byArea(code), byLetter(code), bySymbol(code)] : [bySymbol(code)]);
  }
  return (code) => (hasEncoding ? [byLetter(code)] : [byLetter(code), bySymbol(code)]);
}

/** Says whether a font is one of symbols. Other fonts may share its description. */
export function setSymbolic(font: PDFDict, isOfSymbols: boolean): void {
  const descriptor = fontDescriptor(font);
  if (!descriptor || isSymbolic(font) === isOfSymbols) return;
  const own = descriptor.clone();
  const flags = (numberEntry(descriptor, "Flags") ?? 0) & ~(SYMBOLIC | NONSYMBOLIC);
  own.set(PDFName.of("Flags"), font.context.obj(flags | (isOfSymbols ? SYMBOLIC : NONSYMBOLIC)));
  font.set(PDFName.of("FontDescriptor"), font.context.register(own));
}

export function isSymbolic(font: PDFDict): boolean {
  const descriptor = fontDescriptor(font);
  return Boolean(((descriptor && numberEntry(descriptor, "Flags")) ?? 0) & SYMBOLIC);
}

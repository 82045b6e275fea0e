/*
 * Turns the bytes of a shown PDF string into text, a character count and a width, as far as the
 * font dictionary allows. `fontReading` builds one reader for each font and caches it; the reader
 * splits bytes into codes, then looks each one up. The font's ToUnicode map has the first say.
 * After it, composite fonts fall back on the code itself if their encoding is a Unicode one, and
 * simple fonts on glyph names. Codes that nothing explains become null, which marks the string as
 * having unknown characters.
 */
import { type FontAdvance, fontAdvance } from "@quorvel/editing/pages/content/rewriting";
import { decodedStreamBytes } from "@quorvel/editing/pages/content/streams";
import { arrayEntry, dictEntry, dictsEntry, entryOf, nameEntry, numberEntry } from "@quorvel/editing/pages/frame";
import { parseTextCMap } from "@quorvel/fonts/pdf-fonts/cmaps";
import { hexNumber, hexPairs, programText } from "@quorvel/fonts/pdf-fonts/cmaps/cmapText";
import { rangeEntries } from "@quorvel/fonts/pdf-fonts/cmaps/toUnicode";
import { glyphNameToUnicode } from "@quorvel/fonts/programs/cff";
import { type PDFDict, PDFName, PDFNumber, PDFStream, StandardFontEmbedder } from "@quorvel/pdf/library/pdfLibrary";

/** A shown string as far as its font tells. Lengths are in thousandths of the font size. */
export interface ShownString {
  readonly text: string;
  readonly characters: number;
  /** Some of the characters stand for no text. */
  readonly hasUnknown: boolean;
  /**
   * Glyph widths alone: the reader of page content adds character and word spacing, using the two
   * counts beside it.
   */
  readonly width: number;
  readonly spaces: number;
}

export interface FontReading {
  readonly ascent: number;
  readonly descent: number;
  read(bytes: Uint8Array): ShownString;
}

const MAX_CMAP_BYTES = 4 * 1024 * 1024;
const MAX_MAPPED_CODES = 65_536;
/** Ranges may lie over each other. */
const MAX_RANGE_CODES = 262_144;
const MAX_DIFFERENCES = 1024;
/** Where a font doesn't tell how wide its characters are. */
const USUAL_WIDTH = 500;
const USUAL_ASCENT = 800;
const USUAL_DESCENT = -200;

/** Codes that stand for UTF-16 in fonts without a map to characters. */
const UNICODE_ENCODING = /^Uni[A-Za-z0-9]+-(?:UCS2|UTF16)(?:-HW)?-[HV]$/;

/**
 * Keyed by the dictionary object, so a change made to a font after its first reading isn't
 * noticed.
 */
const readings = new WeakMap<PDFDict, FontReading>();

export function fontReading(font: PDFDict): FontReading {
  const known = readings.get(font) ?? readFont(font);
  readings.set(font, known);
  return known;
}

function readFont(font: PDFDict): FontReading {
  const isComposite = nameEntry(font, "Subtype") === "Type0";
  // A composite font keeps its descriptor on its descendant. Without a descendant, the usual
  // ascent and descent apply.
  const owner = isComposite ? [...dictsEntry(font, "DescendantFonts")][0] : font;
  const descriptor = owner ? dictEntry(owner, "FontDescriptor") : null;
  const [ascent, descent] = [
    descriptor && numberEntry(descriptor, "Ascent"),
    descriptor && numberEntry(descriptor, "Descent"),
  ];
  const advance = safeAdvance(font);
  const textOf = isComposite ? compositeTexts(font) : simpleTexts(font);
  const codeBytes = isComposite ? codeBytesOf(font) : 1;
  // A missing or zero value, or one with the wrong sign, gives way to the usual one, so text boxes
  // keep some height above and below the baseline.
  return {
    ascent: ascent && ascent > 0 ? ascent : USUAL_ASCENT,
    descent: descent && descent < 0 ? descent : USUAL_DESCENT,
    read(bytes) {
      const texts = codesOf(bytes, codeBytes).map(textOf);
      const known = advance(bytes);
      // Joining writes a null as nothing, yet `characters` still counts it. Three codes without
      // known widths give 3 * 500 = 1500.
      return {
        text: texts.join(""),
        characters: texts.length,
        hasUnknown: texts.includes(null),
        width: known?.width ?? texts.length * USUAL_WIDTH,
        spaces: known?.spaces ?? 0,
      };
    },
  };
}

function safeAdvance(font: PDFDict): FontAdvance {
  try {
    return fontAdvance(font);
  } catch {
    return () => null; // a damaged font has no widths
  }
}

function codesOf(bytes: Uint8Array, width: number): number[] {
  const codes: number[] = [];
  for (let at = 0; at < bytes.length; at += width) {
    // With two-byte codes, a lone last byte becomes a code of its own: 01 02 03 gives 258 and 3.
    codes.push(width === 2 && at + 1 < bytes.length ? 256 * bytes[at] + bytes[at + 1] : bytes[at]);
  }
  return codes;
}

function codeBytesOf(font: PDFDict): number {
  const encoding = entryOf(font, "Encoding");
  // Only an embedded CMap is parsed for its code length; named encodings count as two bytes.
  if (!(encoding instanceof PDFStream)) return 2;
  return parseTextCMap(decodedStreamBytes(encoding, MAX_CMAP_BYTES))?.bytes ?? 2;
}

type CodeText = (code: number) => string | null;

function compositeTexts(font: PDFDict): CodeText {
  const told = toldTexts(font);
  const isUnicode = UNICODE_ENCODING.test(nameEntry(font, "Encoding") ?? "");
  // Each code is one UTF-16 unit here. A surrogate pair comes as two codes, counts as two
  // characters, and is made whole when the texts are joined.
  return (code) => told.get(code) ?? (isUnicode ? String.fromCharCode(code) : null);
}

function simpleTexts(font: PDFDict): CodeText {
  const told = toldTexts(font);
  const names = glyphNames(font);
  return (code) => told.get(code) ?? glyphText(names.get(code));
}

/** What the font's own map to characters says. */
function toldTexts(font: PDFDict): ReadonlyMap<number, string> {
  const stream = entryOf(font, "ToUnicode");
  const bytes = stream instanceof PDFStream ? decodedStreamBytes(stream, MAX_CMAP_BYTES) : null;
  const texts = new Map<number, string>();
  if (!bytes) return texts;
  const program = programText(bytes);
  for (const [code, digits] of hexPairs(program, "beginbfchar", "endbfchar")) {
    if (texts.size < MAX_MAPPED_CODES) texts.set(hexNumber(code), utf16Text(digits));
  }
  // Counts every step, even over codes already mapped: overlapping ranges don't make the map grow,
  // so its size alone wouldn't bound the work.
  let left = MAX_RANGE_CODES;
  for (const { low, high, target } of rangeEntries(program)) {
    // A list of targets may be shorter than its range: codes 5 to 9 with two targets map only 5
    // and 6.
    const last = typeof target === "string" ? high : Math.min(high, low + target.length - 1);
    for (let code = low; code <= last && left > 0 && texts.size < MAX_MAPPED_CODES; code++) {
      left--;
      // With a single target, the distance from `low` is added: target 0041 gives "C" for the
      // third code. Ranges overwrite single mappings made above.
      texts.set(code, typeof target === "string" ? utf16Text(target, code - low) : utf16Text(target[code - low]));
    }
  }
  return texts;
}

/** A text in UTF-16, its last unit raised by a step. */
function utf16Text(digits: string, step = 0): string {
  const units = (digits.match(/.{1,4}/g) ?? []).map((unit) => Number.parseInt(unit, 16));
  if (units.length > 0) units[units.length - 1] += step;
  return String.fromCharCode(...units);
}

const encodingOf = (name: string) =>
  StandardFontEmbedder.for(name as Parameters<typeof StandardFontEmbedder.for>[0]).encoding;
const ENCODINGS = {
  windows: encodingOf("Helvetica"),
  symbol: encodingOf("Symbol"),
  dingbats: encodingOf("ZapfDingbats"),
};

const CHARACTER_OF_GLYPH = new Map<string, number>();
for (const encoding of Object.values(ENCODINGS)) {
  for (const character of encoding.supportedCodePoints) {
    const { name } = encoding.encodeUnicodeCodePoint(character);
    // The first character keeps a shared name, so the Windows encoding wins over the two symbol
    // ones.
    if (!CHARACTER_OF_GLYPH.has(name)) CHARACTER_OF_GLYPH.set(name, character);
  }
}

function glyphText(name: string | undefined): string | null {
  if (name === undefined) return null;
  const character = CHARACTER_OF_GLYPH.get(name) ?? glyphNameToUnicode(name);
  if (character !== null) return String.fromCodePoint(character);
  // A name of one letter that neither lookup knows stands for itself.
  return name.length === 1 ? name : null;
}

/** The names of a simple font's glyphs by their codes. */
function glyphNames(font: PDFDict): ReadonlyMap<number, string> {
  const family = nameEntry(font, "BaseFont");
  const isSymbol = family === "Symbol" || family === "ZapfDingbats";
  const encoding = isSymbol ? ENCODINGS[family === "Symbol" ? "symbol" : "dingbats"] : ENCODINGS.windows;
  const names = new Map<number, string>();
  for (const character of encoding.supportedCodePoints) {
    const { code, name } = encoding.encodeUnicodeCodePoint(character);
    if (!names.has(code)) names.set(code, name);
  }
  const stored = dictEntry(font, "Encoding");
  const base = nameEntry(font, "Encoding") ?? (stored && nameEntry(stored, "BaseEncoding"));
  // The Windows table serves as the base; these two codes are quotes that differ in the standard
  // encoding.
  if (!isSymbol && (base === "StandardEncoding" || base === null)) names.set(39, "quoteright").set(96, "quoteleft");
  if (base === "MacRomanEncoding") addMacNames(names);
  let code = 0;
  // Comes last, to override the base. A number sets the code and the names after it count up: 65
  // /A /B 97 /x names 65, 66 and 97.
  for (const entry of (stored && arrayEntry(stored, "Differences")?.asArray().slice(0, MAX_DIFFERENCES)) ?? []) {
    const value = font.context.lookup(entry);
    if (value instanceof PDFNumber) code = value.asNumber();
    else if (value instanceof PDFName) names.set(code++, value.decodeText());
  }
  return names;
}

function addMacNames(names: Map<number, string>): void {
  const upper = Uint8Array.from({ length: 128 }, (_, index) => 128 + index);
  const characters = [...new TextDecoder("macintosh").decode(upper)];
  characters.forEach((character, index) => {
    // Code 128 decodes to Ä and is named "u00C4", which `glyphText` later turns back into a
    // character.
    names.set(128 + index, `u${character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0")}`);
  });
}

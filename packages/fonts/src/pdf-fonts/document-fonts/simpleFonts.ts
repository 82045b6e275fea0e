/*
 * Turns font dictionaries with one-byte codes into `DocumentFont` records. Both readers take the
 * first code and the widths from the dictionary, and return null when a part they need is missing
 * or out of range. A Type 1 or TrueType font then joins its `ToUnicode` map with the glyph names
 * of its encoding, while a Type 3 font scales its widths by the font matrix and keeps the codes
 * that it can draw. The `codes` maps run from character to code, and `codeWidths` from code to
 * width.
 */
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isNameValue, type PdfDict, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { glyphNameToUnicode } from "../../programs/cff/glyphNames";
import { type BaseEncoding, namesOfCode } from "../../programs/glyph-programs/encodings";
import { parseToUnicode } from "../cmaps/toUnicode";
import type { DocumentFont } from "./documentFont";
import { readFontStream } from "./fontCache";
import { isWidth, readFirstChar, readNumbers } from "./fontNumbers";
import { holdsFontProgram } from "./fontPrograms";

const MAX_CODES = 256;
const MAX_DIFFERENCES = 1024;
/** Among the flags of a font descriptor. */
const SYMBOLIC = 4;
const MAX_TYPE3_SCALE = 1_000_000;

/** Reads a Type 1 or TrueType font, which must be embedded. */
export function readSimpleFont(objects: PdfObjects, ref: PdfRef, font: PdfDict): DocumentFont | null {
  const descriptor = objects.dict(font.entries.get("FontDescriptor"));
  const firstChar = readFirstChar(objects, font);
  const widths = readNumbers(objects, font.entries.get("Widths"), MAX_CODES);
  if (!holdsFontProgram(objects, descriptor) || firstChar === null || !widths?.length) return null;
  // Widths are found by position, so one unusable width rejects the font; dropping it would shift
  // the codes after it.
  if (!widths.every(isWidth)) return null;
  const stored = objects.number(descriptor?.entries.get("MissingWidth"));
  const missing = isWidth(stored) ? stored : 0;
  const codes = characterCodes(objects, font, descriptor);
  if (!codes) return { ref, firstChar, widths, missing };
  // With a `firstChar` of 32, code 65 takes `widths[33]`. A code before the first width or past
  // the last one finds undefined and gets `missing`.
  const codeWidths = new Map([...codes.values()].map((code) => [code, widths[code - firstChar] ?? missing]));
  return { ref, firstChar, widths, missing, codes, codeWidths, codeBytes: 1 };
}

/** The code of each character that the font tells of; null when it tells of none, and codes pass for the characters. */
function characterCodes(
  objects: PdfObjects,
  font: PdfDict,
  descriptor: PdfDict | undefined,
): ReadonlyMap<number, number> | null {
  const told = parseToUnicode(readFontStream(objects, font.entries.get("ToUnicode")));
  const codes = new Map([...told].filter(([, code]) => code < MAX_CODES));
  const encoding = font.entries.get("Encoding");
  if (objects.resolve(encoding) === undefined) return codes.size > 0 ? codes : null;

  // Taken before the loop, so a code that `ToUnicode` covers gets no second character from the
  // encoding.
  const known = new Set(codes.values());
  const names = glyphNames(objects, encoding);
  const base = objects.name(encoding) ?? objects.name(objects.dict(encoding)?.entries.get("BaseEncoding"));
  // Without a base, the codes of a symbolic font are its program's own.
  const isSymbolic = ((objects.number(descriptor?.entries.get("Flags")) ?? 0) & SYMBOLIC) !== 0;
  const hasBase = base !== undefined || !isSymbolic;
  for (let code = 0; code < MAX_CODES; code++) {
    // A name from `Differences` goes before the one of the base encoding.
    const name = names?.get(code) ?? (hasBase ? namesOfCode(code, (base as BaseEncoding) ?? null)[0] : undefined);
    const character = name === undefined || known.has(code) ? null : glyphNameToUnicode(name);
    // The lowest code wins when several share a character, and a character from `ToUnicode` keeps
    // its code.
    if (character !== null && !codes.has(character)) codes.set(character, code);
  }
  return codes;
}

/** Reads a font whose glyphs are content streams, with widths in a space of its own. */
export function readType3Font(objects: PdfObjects, ref: PdfRef, font: PdfDict): DocumentFont | null {
  const glyphs = objects.dict(font.entries.get("CharProcs"));
  const matrix = readNumbers(objects, font.entries.get("FontMatrix"), 6);
  const firstChar = readFirstChar(objects, font);
  const widths = readNumbers(objects, font.entries.get("Widths"), MAX_CODES);
  if (!glyphs || matrix?.length !== 6 || firstChar === null || !widths) return null;
  // A matrix that starts with 0.01 gives a scale of 10, so a width of 50 becomes 500 thousandths
  // of the text size.
  const scale = matrix[0] * 1000;
  if (!(scale > 0 && scale < MAX_TYPE3_SCALE)) return null;

  const names = glyphNames(objects, font.entries.get("Encoding"));
  const codeWidths = new Map<number, number>();
  // Codes end at 255: a `firstChar` of 250 leaves room for 6 widths.
  widths.slice(0, MAX_CODES - firstChar).forEach((width, i) => {
    const code = firstChar + i;
    const name = names?.get(code);
    // Without `Differences` there are no names to look up in `CharProcs`, so each code passes as
    // drawn.
    const isDrawn = !names || (name !== undefined && glyphs.entries.has(name));
    if (isDrawn && width > 0 && isWidth(width * scale)) codeWidths.set(code, width * scale);
  });
  const characters = parseToUnicode(readFontStream(objects, font.entries.get("ToUnicode")));
  const codes = characters.size > 0 ? characters : new Map([...codeWidths.keys()].map((code) => [code, code]));
  return { ref, firstChar, widths: [], missing: 0, codes, codeWidths, codeBytes: 1 };
}

/** The glyph names by code that an encoding's `Differences` give; null for an encoding without them. */
function glyphNames(objects: PdfObjects, encoding: PdfValue | undefined): Map<number, string> | null {
  const differences = objects.array(objects.dict(encoding)?.entries.get("Differences"));
  if (!differences) return null;
  const names = new Map<number, string>();
  let code = 0;
  for (const difference of differences.slice(0, MAX_DIFFERENCES)) {
    const entry = objects.resolve(difference);
    if (typeof entry === "number") {
      // A number sets the code of the next name, and names count on from there: `[65 /A /B 97 /a]`
      // gives 65, 66 and 97.
      code = entry;
      continue;
    }
    if (isNameValue(entry)) names.set(code, entry.name);
    code++;
  }
  return names;
}

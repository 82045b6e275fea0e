/** Fonts say the same as they did, in the one way that files for keeping allow. */

import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { joinSegments, type Type1Segment, type1Segments } from "@quorvel/fonts/programs/glyph-programs/type1";
import { PDFDict, PDFName, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { programBytes, setSymbolic } from "../../content/fonts/embeddedLetters";
import { arrayEntry, textEntry } from "../../frame/dictionaryEntries";

const names = (...keys: string[]) => keys.map((key) => PDFName.of(key));
const [TYPE, SUBTYPE, FILE, CFF_FILE] = names("Type", "Subtype", "FontFile", "FontFile3");
const [SYSTEM, GLYPH_MAP] = names("CIDSystemInfo", "CIDToGIDMap");
/** The lists of what a font holds are often wrong, and nobody needs them. */
const LISTS = names("CIDSet", "CharSet");

export function settleFont(dict: PDFDict): void {
  for (const key of FONT_NAMES) settleName(dict, key);
  if (dict.has(PDFName.of("FontName")) && dict.has(PDFName.of("Flags"))) settleDescription(dict);
  const subtype = nameEntry(dict, "Subtype");
  if (subtype === "Type0") settleCollection(dict);
  const descriptor = dictEntry(dict, "FontDescriptor");
  if (!descriptor) return;
  if (entryOf(descriptor, "FontFile") instanceof PDFStream) settleProgram(descriptor, subtype === "CIDFontType0");
  if (!(entryOf(descriptor, "FontFile2") instanceof PDFStream)) return;
  // Readers take it for granted where it is missing.
  if (subtype === "CIDFontType2" && entryOf(dict, "CIDToGIDMap") === undefined) {
    dict.set(GLYPH_MAP, PDFName.of("Identity"));
  }
  // A font whose codes stand for common letters isn't one of symbols, whatever it says: readers go by the letters.
  const hasLetters = ["WinAnsiEncoding", "MacRomanEncoding"].includes(nameEntry(dict, "Encoding") ?? "");
  if (subtype === "TrueType" && hasLetters) setSymbolic(dict, false);
}

const FONT_NAMES = names("BaseFont", "FontName");

/** Names are Unicode texts. Those in the letters of some old system can't be told from each other anyway. */
function settleName(dict: PDFDict, key: PDFName): void {
  const name = dict.lookup(key);
  if (!(name instanceof PDFName)) return;
  const bytes = name.asBytes();
  try {
    new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    dict.set(key, PDFName.of(String.fromCharCode(...bytes.map((byte) => (byte < 128 ? byte : UNKNOWN)))));
  }
}

const UNKNOWN = "_".charCodeAt(0);

function settleDescription(descriptor: PDFDict): void {
  descriptor.set(TYPE, PDFName.of("FontDescriptor"));
  for (const key of LISTS) descriptor.delete(key);
  // Readers use them only to choose another font where this one is missing.
  const usual = { ItalicAngle: 0, StemV: 0, CapHeight: numberEntry(descriptor, "Ascent") ?? 0 };
  for (const [key, value] of Object.entries(usual)) {
    if (numberEntry(descriptor, key) === null) descriptor.set(PDFName.of(key), descriptor.context.obj(value));
  }
}

const [CFF_START, SEGMENT_START] = [1, 128];

/** A program of another kind than its place says. */
function settleProgram(descriptor: PDFDict, isOfCids: boolean): void {
  const { context } = descriptor;
  const bytes = programBytes(descriptor);
  if (bytes?.[0] === CFF_START) {
    const stream = context.flateStream(bytes);
    stream.dict.set(SUBTYPE, PDFName.of(isOfCids ? "CIDFontType0C" : "Type1C"));
    descriptor.set(CFF_FILE, context.register(stream));
    descriptor.delete(FILE);
  } else if (bytes?.[0] === SEGMENT_START) {
    const segments = type1Segments(bytes);
    const first = segments.findIndex(({ isEncrypted }) => isEncrypted);
    const last = segments.findLastIndex(({ isEncrypted }) => isEncrypted);
    if (first < 0) return;
    const parts = [segments.slice(0, first), segments.slice(first, last + 1), segments.slice(last + 1)];
    const [Length1, Length2, Length3] = parts.map(lengthOf);
    descriptor.set(FILE, context.register(context.flateStream(joinSegments(bytes), { Length1, Length2, Length3 })));
  }
}

const lengthOf = (segments: readonly Type1Segment[]) => segments.reduce((sum, { data }) => sum + data.length, 0);

/** A map of codes in the file and the font that it leads to must name the same collection of characters. */
function settleCollection(font: PDFDict): void {
  const map = entryOf(font, "Encoding");
  const descendant = arrayEntry(font, "DescendantFonts")?.lookup(0);
  if (!(map instanceof PDFStream && descendant instanceof PDFDict)) return;
  const stated = dictEntry(map.dict, "CIDSystemInfo");
  if (stated && collectionOf(stated) !== collectionOf(entryOf(descendant, "CIDSystemInfo"))) {
    descendant.set(SYSTEM, stated);
  }
}

function collectionOf(system: PDFObject | undefined): string | null {
  return system instanceof PDFDict ? `${textEntry(system, "Registry")}-${textEntry(system, "Ordering")}` : null;
}

/*
 * Takes font programs out of their OpenType wrapper. For each font whose descriptor holds such a
 * file, the outlines table is cut out and stored as a bare CFF stream, or the whole program moves
 * to FontFile2 when it has no such table. A font that fits neither case keeps its wrapper.
 */
import { dictEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { cffCids } from "@quorvel/fonts/programs/cff/readCff";
import { isInside, listedTables, SfntReader } from "@quorvel/fonts/programs/truetype/sfnt";
import { type PDFDict, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { programBytes } from "../../content/fonts/embeddedLetters";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";

const [FILE, TRUE_TYPE_FILE, SUBTYPE] = ["FontFile3", "FontFile2", "Subtype"].map((key) => PDFName.of(key));

const MAX_TABLES = 64;

/** The letters of OpenType files stand in the file as presses have always known them: the outlines alone. */
export function unwrapOpenTypeFonts(document: PDFDocument): void {
  forEachDictionary(document, (font) => {
    const descriptor = dictEntry(font, "FontDescriptor");
    const file = descriptor && entryOf(descriptor, "FontFile3");
    // A descriptor shared by two fonts is handled once, since its file is no longer marked
    // OpenType on the second visit.
    if (!descriptor || !(file instanceof PDFStream) || nameEntry(file.dict, "Subtype") !== "OpenType") return;
    unwrap(descriptor, nameEntry(font, "Subtype") ?? "");
  });
}

function unwrap(descriptor: PDFDict, kind: string): void {
  const { context } = descriptor;
  const program = programBytes(descriptor);
  if (!program) return;
  const reader = new SfntReader(program);
  // Table tags are four characters long, so the space belongs to the name.
  const outlines = listedTables(reader, MAX_TABLES).get("CFF ");
  if (!outlines) {
    if (kind !== "TrueType" && kind !== "CIDFontType2") return;
    descriptor.set(TRUE_TYPE_FILE, context.register(context.flateStream(program, { Length1: program.length })));
    descriptor.delete(FILE);
    return;
  }
  // This check must precede the slice, which would silently shorten a table that runs past the
  // end.
  if (!isInside(reader, outlines)) return;
  const bytes = program.slice(outlines.offset, outlines.offset + outlines.length);
  const isComposite = kind === "CIDFontType0";
  // A simple font picks glyphs by name or code, which a program keyed by CIDs doesn't offer.
  if (!isComposite && cffCids(bytes)) return;
  const stream = context.flateStream(bytes);
  stream.dict.set(SUBTYPE, PDFName.of(isComposite ? "CIDFontType0C" : "Type1C"));
  descriptor.set(FILE, context.register(stream));
}

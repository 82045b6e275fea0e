import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { headSegments, isPhotoNote } from "@quorvel/core/pictures/jpegSegments";
import { forEachDictionary } from "@quorvel/editing/pages/content/streams/dictionaryWalk";
import { filtersOf } from "@quorvel/editing/pages/content/streams/storedStreams";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRef,
  type PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { termsIn } from "./searchTerms";

/** Texts that a file holds whole, as objects of their own: its scripts, and the files that are attached to it. */
export type StoredText = { readonly kind: "script" } | { readonly kind: "file"; readonly name: string };

const JS = PDFName.of("JS");
const SCRIPTED_ACTIONS: ReadonlySet<string | null> = new Set(["JavaScript", "Rendition"]);
/** Under which an attached file can stand: once for all systems, or for one of them. */
const FILE_KEYS = ["F", "UF", "DOS", "Mac", "Unix"];
const MAX_DEPTH = 8;

/** By their references. */
export function storedTextsOf(document: PDFDocument): ReadonlyMap<PDFObject, StoredText> {
  const found = new Map<PDFObject, StoredText>();
  forEachDictionary(document, (dict) => {
    const script = dict.get(JS);
    if (script instanceof PDFRef && isScript(dict)) found.set(script, { kind: "script" });
    for (const file of attachedIn(dict)) {
      found.set(file, { kind: "file", name: textEntry(dict, "UF") ?? textEntry(dict, "F") ?? "" });
    }
  });
  return found;
}

/** The streams that a file specification leads to. */
function attachedIn(specification: PDFDict): PDFRef[] {
  const files = dictEntry(specification, "EF");
  if (!files) return [];
  return FILE_KEYS.map((key) => files.get(PDFName.of(key))).filter((file) => file instanceof PDFRef);
}

function isScript(dict: PDFDict): boolean {
  return SCRIPTED_ACTIONS.has(nameEntry(dict, "S"));
}

/** The actions inside an object whose own script holds one of the terms. */
export function scriptsWithin(value: PDFObject, terms: readonly string[], depth = 0): PDFDict[] {
  if (depth > MAX_DEPTH) return [];
  if (value instanceof PDFArray) return value.asArray().flatMap((part) => scriptsWithin(part, terms, depth + 1));
  if (!(value instanceof PDFDict)) return [];
  const script = isScript(value) && !(value.get(JS) instanceof PDFRef) ? textEntry(value, "JS") : null;
  const within = value.values().flatMap((part) => scriptsWithin(part, terms, depth + 1));
  return script && termsIn(script, terms).length > 0 ? [value, ...within] : within;
}

/** What a stored photo says besides its picture, such as who took it: parts of its bytes. */
export function photoNotes(stream: PDFStream): Uint8Array[] {
  if (filtersOf(stream.dict).join() !== "DCTDecode") return [];
  const bytes = stream.getContents();
  return headSegments(bytes)
    .filter(isPhotoNote)
    .map(({ start, end }) => bytes.subarray(start, end));
}

/** An attached document, archive or picture packs its words away: none can be taken out of it. */
export function isPackedFile({ dict }: PDFStream, data: Uint8Array | null, stored: StoredText | undefined): boolean {
  const isAttached = stored?.kind === "file" || nameEntry(dict, "Type") === "EmbeddedFile";
  return isAttached && !(data && isPlainText(data));
}

/** Other texts can have a part of their words in codes, such as letters with all that is attached to them. */
const IN_CODES = /^\{\\rtf|;base64,|transfer-encoding: *(?:base64|quoted-printable)/i;

function isPlainText(data: Uint8Array): boolean {
  if (wideEncodingOf(data)) return true;
  const start = data.subarray(0, 1024);
  const isBinary = start.some((byte) => byte < 9 || (byte > 13 && byte < 26));
  const latin = new TextDecoder("latin1");
  return !isBinary && !latin.decode(start).includes("%PDF-") && !IN_CODES.test(latin.decode(data));
}

/** How a text of two bytes a letter is encoded: it begins with a mark that says so, or with the first sign of XML. */
export function wideEncodingOf([first, second]: Uint8Array): "utf-16be" | "utf-16le" | null {
  const start = first * 256 + second;
  if (start === 0xfeff || start === 0x003c) return "utf-16be";
  return start === 0xfffe || start === 0x3c00 ? "utf-16le" : null;
}

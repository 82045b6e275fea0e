import { entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { decodeStream } from "@quorvel/pdf/library/boundedDecoding";
import {
  PDFArray,
  PDFContentStream,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { undoPredictor } from "@quorvel/pdf/objects/stream-decoding/predictor";
import { contentText } from "./streamTokens";

/** The streams of a page's Contents: one, or those of a list. Whatever else stands there is passed over. */
export function pageContentStreams({ context }: PDFDocument, contents: PDFObject | undefined): PDFStream[] {
  const value = context.lookup(contents);
  const entries = value instanceof PDFArray ? value.asArray().map((entry) => context.lookup(entry)) : [value];
  return entries.filter((entry) => entry instanceof PDFStream);
}

/**
 * A stream's data without its filters and predictor. Null when that fails, as it does for pictures in formats of their own,
 * and when there are more bytes than the limit: a few kilobytes of a file can decode to gigabytes.
 */
export function decodedStreamBytes(stream: PDFStream, maxBytes: number): Uint8Array | null {
  try {
    const bytes = stream instanceof PDFRawStream ? decodedBytes(stream, maxBytes) : plainBytes(stream);
    return bytes.length <= maxBytes ? bytes : null;
  } catch {
    return null; // the decoders throw at the first error
  }
}

/** Streams that were made in memory and have not been saved yet. */
function plainBytes(stream: PDFStream): Uint8Array {
  return stream instanceof PDFContentStream ? stream.getUnencodedContents() : stream.getContents();
}

function decodedBytes(stream: PDFRawStream, maxBytes: number): Uint8Array {
  const filters = filtersOf(stream.dict);
  const isFlate = filters.length === 1 && filters[0] === "FlateDecode";
  // Our own decoder gives what it has when the data ends early, as viewers do.
  const data = isFlate ? inflate(stream.getContents(), maxBytes) : decodeStream(stream, maxBytes);
  const stored = entryOf(stream.dict, "DecodeParms");
  const parameters = stored instanceof PDFArray ? stored.lookup(filters.length - 1) : stored;
  return parameters instanceof PDFDict ? withoutPredictor(data, parameters) : data;
}

function withoutPredictor(data: Uint8Array, parameters: PDFDict): Uint8Array {
  const [predictor, colours, bits, columns] = [
    numberEntry(parameters, "Predictor") ?? 1,
    numberEntry(parameters, "Colors") ?? 1,
    numberEntry(parameters, "BitsPerComponent") ?? 8,
    numberEntry(parameters, "Columns") ?? 1,
  ];
  return undoPredictor(data, predictor, colours, bits, columns);
}

/** The text of content that comes in several streams. Null when one can't be read, or when they are too large together. */
export function joinedContent(streams: readonly PDFStream[], maxBytes: number): string | null {
  const texts: string[] = [];
  let left = maxBytes;
  for (const stream of streams) {
    const bytes = decodedStreamBytes(stream, left);
    if (!bytes) return null;
    left -= bytes.length;
    texts.push(contentText(bytes));
  }
  return texts.join("\n");
}

/** The names of a stream's filters in the order in which they are undone; "?" for one that is no name. */
export function filtersOf(dict: PDFDict): string[] {
  const filter = entryOf(dict, "Filter");
  if (filter === undefined) return [];
  if (!(filter instanceof PDFArray)) return [nameEntry(dict, "Filter") ?? "?"];
  return filter.asArray().map((_, index) => {
    const name = filter.lookup(index);
    return name instanceof PDFName ? name.decodeText() : "?";
  });
}

import { entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { sameBytes } from "@quorvel/core/bytes";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { zlibSync } from "fflate";
import { type SubsetResult, subsetFonts } from "../content/fonts/subsetFonts";
import { optimiseImages } from "../content/pictures/optimiseImages";
import type { DownsampleOptions, ImageResult } from "../content/pictures/pictureReport";
import { keepEntries } from "../content/rewriting/rewriteContent";
import { collectGarbage } from "../frame/collectGarbage";
import { loadPdfToChange, savePdf } from "../frame/loadAndSavePdf";
import { keptImages } from "./shrinkPictures";

export interface OptimiseOptions {
  readonly allowSigned?: boolean;
  /** Pictures are made smaller only with these. */
  readonly images?: DownsampleOptions;
  readonly subsetFonts?: boolean;
  /** Gives the file back unsaved when packing its streams alone would save less than this share of it. */
  readonly skipSaveBelowFraction?: number;
}

/** Where the bytes went. */
export interface OptimiseReport {
  /** Of the whole file. */
  readonly before: number;
  readonly after: number;
  /** Streams that were packed, and what that saved. */
  readonly compressed: StreamSavings;
  /** Streams that another one stands for now. */
  readonly duplicates: StreamSavings;
  readonly unused: { readonly objects: number };
  readonly images?: ImageResult;
  readonly fonts?: SubsetResult;
  /** What packing the structure of the file saved. */
  readonly structure: number;
}

interface StreamSavings {
  readonly streams: number;
  readonly bytes: number;
}

const LEAST_PACKED_BYTES = 64;

/** How long others wait at most, in milliseconds, unless a single stream takes longer. */
const PATIENCE = 50;

/** The least share that streams have in a file when packing them says what saving it would bring. */
const STREAM_SHARE = 0.95;

/**
 * Makes a file smaller without changing what it shows. The very bytes come back when that doesn't help, and then the
 * report counts no savings.
 */
export async function optimisePdf(
  bytes: Uint8Array,
  options: OptimiseOptions = {},
): Promise<{ readonly bytes: Uint8Array; readonly report: OptimiseReport }> {
  const document = await loadPdfToChange(bytes, options.allowSigned);
  const { skipSaveBelowFraction: leastShare } = options;
  const streamBytes = leastShare === undefined ? 0 : streamTotal(document);
  const images = options.images && (await optimiseImages(document, options.images));
  const fonts = options.subsetFonts ? subsetFonts(document) : undefined;
  const compressed = await packStreams(document);
  const duplicates = await mergeEqualStreams(document);
  const unused = { objects: collectGarbage(document) };
  const found = { compressed, duplicates, unused, images, fonts };
  if (leastShare !== undefined && !images && !fonts && streamBytes >= STREAM_SHARE * bytes.length) {
    const saved = streamBytes - streamTotal(document);
    if (saved < leastShare * bytes.length) return { bytes, report: unchangedReport(bytes, found) };
  }
  const written = await savePdf(document);
  if (written.length >= bytes.length) return { bytes, report: unchangedReport(bytes, found) };
  const explained = [
    compressed.bytes,
    duplicates.bytes,
    ...[images, fonts].map((result) => (result ? Math.max(0, result.bytesBefore - result.bytesAfter) : 0)),
  ].reduce((sum, saved) => sum + saved);
  const report = {
    before: bytes.length,
    after: written.length,
    ...reported(found),
    structure: Math.max(0, bytes.length - written.length - explained),
  };
  return { bytes: written, report };
}

type Findings = Pick<OptimiseReport, "compressed" | "duplicates" | "unused" | "images" | "fonts">;

function reported({ images, fonts, ...others }: Findings): Findings {
  return { ...others, ...(images && { images }), ...(fonts && { fonts }) };
}

function unchangedReport({ length }: Uint8Array, { compressed, images, fonts }: Findings): OptimiseReport {
  return {
    before: length,
    after: length,
    ...reported({
      compressed: { streams: compressed.streams, bytes: 0 },
      duplicates: { streams: 0, bytes: 0 },
      unused: { objects: 0 },
      images: images && keptImages(images),
      fonts: fonts && { ...fonts, subset: 0, bytesAfter: fonts.bytesBefore },
    }),
    structure: 0,
  };
}

function streamsOf({ context }: PDFDocument): [PDFRef, PDFStream][] {
  return context
    .enumerateIndirectObjects()
    .filter((entry): entry is [PDFRef, PDFStream] => entry[1] instanceof PDFStream);
}

function streamTotal(document: PDFDocument): number {
  return streamsOf(document).reduce((total, [, stream]) => total + stream.getContentsSize(), 0);
}

async function packStreams(document: PDFDocument): Promise<StreamSavings> {
  const pause = pauseEvery(PATIENCE);
  const savings = { streams: 0, bytes: 0 };
  for (const [ref, stream] of streamsOf(document)) {
    if (!(stream instanceof PDFRawStream) || !isPackable(stream)) continue;
    const { contents } = stream;
    const packed = zlibSync(contents);
    await pause();
    if (packed.length >= contents.length) continue;
    const shorter = document.context.stream(packed, { Filter: "FlateDecode" });
    keepEntries(stream, shorter);
    document.context.assign(ref, shorter);
    savings.streams++;
    savings.bytes += contents.length - packed.length;
  }
  return savings;
}

/** Metadata must be readable without a PDF program: archive files are refused when it is packed. */
const PLAIN_TYPES = ["XRef", "ObjStm", "Metadata"];

function isPackable({ dict, contents }: PDFRawStream): boolean {
  // An external file's data stands elsewhere.
  const isPlain = entryOf(dict, "Filter") === undefined && entryOf(dict, "F") === undefined;
  return isPlain && contents.length >= LEAST_PACKED_BYTES && !PLAIN_TYPES.includes(nameEntry(dict, "Type") ?? "");
}

/** Streams that say the same become one. The others stay until `collectGarbage`. */
async function mergeEqualStreams(document: PDFDocument): Promise<StreamSavings> {
  const pause = pauseEvery(PATIENCE);
  const alike = new Map<string, [PDFRef, Uint8Array][]>();
  const targets = new Map<PDFObject, PDFRef>();
  let bytes = 0;
  for (const [ref, stream] of streamsOf(document)) {
    if (!(stream instanceof PDFRawStream)) continue;
    const { contents, dict } = stream;
    const key = `${streamFingerprint(contents)}|${dictSignature(dict)}`;
    await pause();
    const known = alike.get(key) ?? [];
    alike.set(key, known);
    const equal = known.find(([, others]) => sameBytes(contents, others));
    if (equal) {
      targets.set(ref, equal[0]);
      bytes += contents.length;
    } else known.push([ref, contents]);
  }
  redirectReferences(document, targets);
  return { streams: targets.size, bytes };
}

/** Bytes that differ may have the same one. */
function streamFingerprint(bytes: Uint8Array): string {
  let hash = 2_166_136_261;
  for (let index = 0; index < bytes.length; index++) hash = Math.imul(hash ^ bytes[index], 16_777_619);
  return `${bytes.length}:${(hash >>> 0).toString(16)}`;
}

/** The same for dictionaries that differ only in the order of their entries, or in how their streams are measured. */
function dictSignature(dict: PDFDict): string {
  return dict
    .entries()
    .filter(([key]) => key !== PDFName.of("Length"))
    .map(([key, value]) => `${key}=${value}`)
    .sort()
    .join(";");
}

/** Puts other references in the place of some, wherever the document has them. */
function redirectReferences({ context }: PDFDocument, targets: ReadonlyMap<PDFObject, PDFRef>): void {
  if (targets.size === 0) return;
  const visited = new Set<PDFObject>();
  const pending = context.enumerateIndirectObjects().map(([, object]) => object);
  for (let object = pending.pop(); object; object = pending.pop()) {
    if (visited.has(object)) continue;
    visited.add(object);
    for (const part of redirectedParts(object, targets)) pending.push(part);
  }
}

function redirectedParts(object: PDFObject, targets: ReadonlyMap<PDFObject, PDFRef>): PDFObject[] {
  if (object instanceof PDFArray) {
    for (let index = 0; index < object.size(); index++) {
      const target = targets.get(object.get(index));
      if (target) object.set(index, target);
    }
    return object.asArray();
  }
  const dict = object instanceof PDFStream ? object.dict : object;
  if (!(dict instanceof PDFDict)) return [];
  for (const [key, value] of dict.entries()) {
    const target = targets.get(value);
    if (target) dict.set(key, target);
  }
  return dict.values();
}

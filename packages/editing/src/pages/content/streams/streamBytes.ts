import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName, PDFRawStream, type PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry } from "../../frame/resolvedValues";
import { decodedStreamBytes, filtersOf } from "./storedStreams";

const MEGABYTE = 1024 * 1024;
export const USUAL_BUDGET = 64 * MEGABYTE;
const LARGEST_BUDGET = 512 * MEGABYTE;

/** Pictures are decoded elsewhere, and no content is encrypted once a document is open. */
export const REFUSED_FILTERS: readonly string[] = ["DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode", "Crypt"];

const TIFF_PREDICTOR = 2;

/** A stream's data without its filters; null when it can't be decoded, or holds more bytes than the budget. */
export function readStreamBytes(stream: PDFStream, budget = USUAL_BUDGET): Uint8Array | null {
  if (filtersOf(stream.dict).some((filter) => REFUSED_FILTERS.includes(filter))) return null;
  const limit = Number.isFinite(budget) ? Math.min(Math.max(budget, 0), LARGEST_BUDGET) : USUAL_BUDGET;
  const bytes = decodedStreamBytes(stream, limit);
  return bytes && withoutWidePredictor(stream.dict, bytes);
}

/** Differences between samples of two bytes, which the reader of all streams leaves as they are. */
function withoutWidePredictor(dict: PDFDict, bytes: Uint8Array): Uint8Array {
  const stored = lookupEntry(dict, "DecodeParms");
  const parameters = stored instanceof PDFArray ? stored.lookup(stored.size() - 1) : stored;
  if (!(parameters instanceof PDFDict) || numberEntry(parameters, "Predictor") !== TIFF_PREDICTOR) return bytes;
  if (numberEntry(parameters, "BitsPerComponent") !== 16) return bytes;
  const pixelBytes = 2 * (numberEntry(parameters, "Colors") ?? 1);
  const rowBytes = pixelBytes * (numberEntry(parameters, "Columns") ?? 1);
  const samples = bytes.slice();
  const view = new DataView(samples.buffer);
  for (let at = pixelBytes; at + 1 < samples.length; at += 2) {
    if (at % rowBytes >= pixelBytes) view.setUint16(at, view.getUint16(at) + view.getUint16(at - pixelBytes));
  }
  return samples;
}

export function streamBytesOrEmpty(stream: PDFStream): Uint8Array {
  return readStreamBytes(stream) ?? new Uint8Array();
}

/** The picture file in a stream: what is left when all filters but the last are undone. */
export function pictureFileIn(stream: PDFStream): Uint8Array | null {
  const filters = filtersOf(stream.dict);
  if (filters.length <= 1) return stream.getContents();
  const { context } = stream.dict;
  const parameters = lookupEntry(stream.dict, "DecodeParms");
  const outer = context.obj({ Filter: filters.slice(0, -1) });
  if (parameters instanceof PDFArray) {
    outer.set(PDFName.of("DecodeParms"), context.obj(parameters.asArray().slice(0, -1)));
  }
  return readStreamBytes(PDFRawStream.of(outer, stream.getContents()));
}

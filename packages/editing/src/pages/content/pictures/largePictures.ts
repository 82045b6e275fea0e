/** Pictures that are too large to be held whole are made smaller while they are read. */

import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { Unzlib } from "fflate";
import { decodeJpegStrips, type TakeRows } from "./jpegStrips";
import { undoPngPredictors } from "./packedPixels";
import { decodeParameters, jpegTransform, type PictureFacts, type Reason } from "./pictureFacts";
import { type Pixels, RowReducer } from "./resizePixels";

/** Above it a picture that is to become smaller is never held whole. */
export const LARGE_PIXELS = 16_000_000;

/** Bytes that are unpacked at a time; they may hold a thousand times as many. */
const CHUNK_BYTES = 16_384;

/** The picture with the sides given, or why it can't be read. `isOutOfTime` is asked after each strip. */
export function readReduced(
  stream: PDFStream,
  facts: PictureFacts,
  { width, height }: Pick<Pixels, "width" | "height">,
  plain: (rows: Pixels) => Pixels,
  isOutOfTime: () => boolean,
): Pixels | Reason {
  const reducer = new RowReducer(facts, width, height);
  let isLate = false;
  let isOther = false;
  const take: TakeRows = (rows) => {
    isLate = isOutOfTime();
    const made = plain(rows);
    isOther = made.width !== facts.width || made.comps !== facts.comps;
    if (!isLate && !isOther) reducer.add(made.data);
    return !isLate && !isOther && !reducer.isDone;
  };
  const problem = facts.kind === "JPEG" ? readJpeg(stream, take) : readPacked(stream, facts, take);
  if (isLate) return "time limit reached";
  if (problem && !reducer.isDone) return problem;
  if (isOther || !reducer.isDone) return facts.kind === "JPEG" ? "JPEG not readable here" : UNREADABLE;
  return { data: reducer.result, width, height, comps: facts.comps };
}

const UNREADABLE = "stream not readable or larger than declared";

function readJpeg(stream: PDFStream, take: TakeRows): Reason | null {
  const isWhole = decodeJpegStrips(stream.getContents(), jpegTransform(stream.dict), take);
  return isWhole ? null : "JPEG not readable here";
}

function readPacked(stream: PDFStream, { width, height, comps, bits, palette }: PictureFacts, take: TakeRows) {
  const parameters = decodeParameters(stream.dict);
  const predictor = (parameters && numberEntry(parameters, "Predictor")) ?? 1;
  if (predictor > 1 && predictor < 10) return "predictor not supported";
  const stored = palette ? 1 : comps;
  const pixelBytes = (stored * bits) / 8;
  const rows = new PackedRows({ rowBytes: width * pixelBytes, pixelBytes, isFiltered: predictor > 1, height });
  const bytes = stream.getContents();
  let isWanted = true;
  const unzlib = new Unzlib((chunk) => {
    const data = isWanted && rows.next(chunk);
    if (data) isWanted = take({ data, width, height: data.length / (width * pixelBytes), comps: stored });
  });
  try {
    for (let at = 0; at < bytes.length && isWanted; at += CHUNK_BYTES) {
      unzlib.push(bytes.subarray(at, at + CHUNK_BYTES), at + CHUNK_BYTES >= bytes.length);
    }
  } catch {
    return UNREADABLE; // the library throws at the first error
  }
  return null;
}

interface RowFormat {
  readonly rowBytes: number;
  readonly pixelBytes: number;
  /** Whether each row has a filter of its own, as in PNG files. */
  readonly isFiltered: boolean;
  readonly height: number;
}

/** Puts whole rows together of data that arrives in pieces. */
class PackedRows {
  #rest = new Uint8Array();
  #above: Uint8Array;
  #rowsLeft: number;

  constructor(private readonly format: RowFormat) {
    this.#above = new Uint8Array(format.rowBytes);
    this.#rowsLeft = format.height;
  }

  /** The rows that are whole now; null for none. */
  next(chunk: Uint8Array): Uint8Array | null {
    const { rowBytes, isFiltered } = this.format;
    const storedBytes = rowBytes + Number(isFiltered);
    const data = new Uint8Array(this.#rest.length + chunk.length);
    data.set(this.#rest);
    data.set(chunk, this.#rest.length);
    const count = Math.min(this.#rowsLeft, Math.floor(data.length / storedBytes));
    this.#rest = data.slice(count * storedBytes);
    this.#rowsLeft -= count;
    if (count === 0) return null;
    const rows = data.subarray(0, count * storedBytes);
    return isFiltered ? this.#unfiltered(rows, count) : rows;
  }

  /** Filters build on the row above, which goes before the others as one without a filter. */
  #unfiltered(rows: Uint8Array, count: number): Uint8Array {
    const { rowBytes, pixelBytes } = this.format;
    const data = new Uint8Array(rowBytes + 1 + rows.length);
    data.set(this.#above, 1);
    data.set(rows, rowBytes + 1);
    const plain = undoPngPredictors(data, rowBytes, pixelBytes, count + 1);
    if (!plain) throw new Error("unknown filter");
    this.#above = plain.slice(count * rowBytes);
    return plain.subarray(rowBytes);
  }
}

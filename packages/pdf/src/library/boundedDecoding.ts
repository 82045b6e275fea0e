import { decodePDFRawStream, PDFContext, PDFRawStream, PDFXRefStreamParser } from "@cantoo/pdf-lib";
import { MAX_DECODED_BYTES } from "../objects/stream-decoding/inflate";

interface Decoder {
  ensureBuffer(size: number): Uint8Array;
}

/** The most that a stream may hold: another number only while somebody decodes a stream up to a limit of their own. */
let limit = MAX_DECODED_BYTES;
let refusals = 0;

/** How many streams were too large so far: the library leaves them out without a word, and what they hold with them. */
export function refusedStreams(): number {
  return refusals;
}

/** Undoes a stream's filters but not its predictor. Throws where that fails or gives more bytes than the limit. */
export function decodeStream(stream: PDFRawStream, maxBytes: number): Uint8Array {
  const refusalsBefore = refusals;
  limit = maxBytes;
  try {
    return decodePDFRawStream(stream).decode();
  } finally {
    limit = MAX_DECODED_BYTES;
    refusals = refusalsBefore; // the caller knows
  }
}

/** The library decodes streams to any size, so that a small file could fill the memory. Each of its decoders grows here. */
function boundDecoders(): void {
  const empty = PDFRawStream.of(PDFContext.create().obj({ Filter: "RunLengthDecode" }), new Uint8Array());
  const decoders: Decoder = Object.getPrototypeOf(Object.getPrototypeOf(decodePDFRawStream(empty)));
  const { ensureBuffer } = decoders;
  decoders.ensureBuffer = function (size) {
    if (size <= limit) return ensureBuffer.call(this, size);
    refusals++;
    throw new RangeError("a stream is too large to be decoded");
  };
}

/** The library lists the entries of cross-reference streams, of which a file may state any number, and never uses them. */
function passOverEntries(): void {
  Object.assign(PDFXRefStreamParser.prototype, { parseEntries: () => [] });
}

boundDecoders();
passOverEntries();

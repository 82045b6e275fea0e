import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { type ContentObjects, contentStreams, pageForms, storedSize } from "./pageStreams";

/** Decoded streams by where they start in the file. */
export type DecodedStreams = ReadonlyMap<number, Uint8Array>;

/** A smaller stream is decoded in no time when its turn comes. */
const WORTH_IT_BYTES = 8192;
/** Browsers inflate each piece they are given on the page's thread, without a break, and it may swell a thousandfold. */
const CHUNK_BYTES = 4096;
const SLICE_MS = 8;
/** By how much drawing operators usually grow when inflated. */
const USUAL_RATIO = 4;

/**
 * Decodes the large streams that a page draws bit by bit: the object reader would hold up the page for hundreds of
 * milliseconds. What doesn't decode is left to the reader, which forgives more.
 */
export async function inflateAhead(
  objects: ContentObjects,
  page: PdfDict,
  maxBytes: number,
  stopped: () => boolean,
): Promise<DecodedStreams> {
  const decoded = new Map<number, Uint8Array>();
  const tried = new Set<number>();
  let left = maxBytes;
  for (const dict of [...contentStreams(objects, page), ...pageForms(objects, page)]) {
    if (stopped() || left < 0) break;
    const { start } = dict.stream!;
    if (tried.has(start) || storedSize(dict) < WORTH_IT_BYTES) continue;
    tried.add(start);
    const isStored = !dict.entries.has("Filter");
    const stored = isStored || isPlainFlate(objects, dict) ? objects.rawStreamData(dict) : null;
    const data = stored && !isStored ? await inflated(stored, left, stopped) : stored;
    if (!data) continue;
    decoded.set(start, data);
    left -= data.length;
  }
  return decoded;
}

/** Whether a stream is stored as the browser itself can inflate it. */
export function isPlainFlate(objects: ContentObjects, { entries }: PdfDict): boolean {
  if (entries.has("DecodeParms") || entries.has("DP")) return false;
  const filters = objects.array(entries.get("Filter")) ?? [entries.get("Filter")];
  return filters.length === 1 && ["FlateDecode", "Fl"].includes(objects.name(filters[0]) ?? "");
}

/** Stops soon after the limit: the answer then is longer than it, and incomplete. Null for broken data. */
export async function inflated(data: Uint8Array, limit: number, stopped: () => boolean): Promise<Uint8Array | null> {
  if (typeof DecompressionStream === "undefined") return null;
  const stream = new DecompressionStream("deflate");
  const output = collect(stream.readable, limit, Math.min(data.length * USUAL_RATIO, limit)).catch(() => null);
  const writer = stream.writable.getWriter();
  try {
    const pause = pauseEvery(SLICE_MS);
    for (let at = 0; at < data.length; at += CHUNK_BYTES) {
      await writer.write(data.subarray(at, at + CHUNK_BYTES) as Uint8Array<ArrayBuffer>);
      await pause();
      if (stopped()) break;
    }
    await writer.close();
  } catch {
    // Broken data, or enough of it: the output tells which.
  }
  return output;
}

async function collect(stream: ReadableStream<Uint8Array>, limit: number, expected: number): Promise<Uint8Array> {
  const reader = stream.getReader();
  let bytes = new Uint8Array(expected);
  let length = 0;
  while (length <= limit) {
    const { done, value } = await reader.read();
    if (done) return bytes.subarray(0, length);
    if (length + value.length > bytes.length) {
      const grown = new Uint8Array((length + value.length) * 2);
      grown.set(bytes);
      bytes = grown;
    }
    bytes.set(value, length);
    length += value.length;
  }
  await reader.cancel();
  return bytes.subarray(0, length);
}

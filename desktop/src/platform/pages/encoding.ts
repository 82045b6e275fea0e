// Messages between page and host are JSON, with the byte arrays in them set behind the text as they are:
// the text's length (4 bytes, little-endian), the text, then one byte array after the other.

/** Stands in the text where a byte array belongs: its place among the arrays. */
const BYTES = "\u0000bytes";

export const LENGTH_BYTES = 4;

/** What the text holds: the value with its byte arrays marked, and the length of each array. */
interface Envelope {
  value: unknown;
  sizes: number[];
}

/** The parts of an encoded value, in order. Byte arrays are passed on without a copy. */
export function encodeParts(value: unknown): Uint8Array<ArrayBuffer>[] {
  const arrays: Uint8Array<ArrayBuffer>[] = [];
  const marked = markBytes(value, arrays);
  const envelope: Envelope = { value: marked, sizes: arrays.map((bytes) => bytes.length) };
  const text = new TextEncoder().encode(JSON.stringify(envelope));
  const length = new Uint8Array(LENGTH_BYTES);
  new DataView(length.buffer).setUint32(0, text.length, true);
  return [length, text, ...arrays];
}

export function readLength(bytes: Uint8Array): number {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.length).getUint32(0, true);
}

export function parseEnvelope(text: Uint8Array): Envelope {
  return JSON.parse(new TextDecoder().decode(text)) as Envelope;
}

/** Puts the byte arrays back where they belong. */
export function envelopeValue({ value }: Envelope, arrays: readonly Uint8Array[]): unknown {
  return placeBytes(value, arrays);
}

/** Reads a whole encoded value. Its byte arrays share memory with `encoded`. Throws when the value is damaged. */
export function decode(encoded: Uint8Array): unknown {
  const textEnd = LENGTH_BYTES + readLength(encoded);
  const envelope = parseEnvelope(encoded.subarray(LENGTH_BYTES, textEnd));
  const arrays: Uint8Array[] = [];
  let start = textEnd;
  for (const size of envelope.sizes) {
    if (!Number.isSafeInteger(size) || size < 0 || start + size > encoded.length) throw new Error("damaged message");
    arrays.push(new Uint8Array(encoded.buffer, encoded.byteOffset + start, size));
    start += size;
  }
  return envelopeValue(envelope, arrays);
}

function markBytes(value: unknown, arrays: Uint8Array[]): unknown {
  if (value instanceof Uint8Array) return { [BYTES]: arrays.push(value) - 1 };
  if (value instanceof ArrayBuffer) return markBytes(new Uint8Array(value), arrays);
  if (Array.isArray(value)) return value.map((item) => markBytes(item, arrays));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, markBytes(item, arrays)]));
}

function placeBytes(value: unknown, arrays: readonly Uint8Array[]): unknown {
  if (Array.isArray(value)) return value.map((item) => placeBytes(item, arrays));
  if (typeof value !== "object" || value === null) return value;
  if (BYTES in value) return arrays[Number(value[BYTES])];
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, placeBytes(item, arrays)]));
}

import { envelopeValue, LENGTH_BYTES, parseEnvelope, readLength } from "../pages/encoding";

/** The page has no memory for the bytes of this message. */
export class TooLargeMessage extends Error {
  constructor(readonly value: unknown) {
    super("There is not enough memory for it.");
  }
}

/** The messages of an endless stream, one by one. Each byte array in them has memory of its own. */
export async function* readMessages(stream: ReadableStream<Uint8Array>): AsyncGenerator<unknown> {
  const source = new ByteSource(stream);
  for (;;) {
    const length = await source.take(LENGTH_BYTES);
    if (!length) return;
    const text = await source.take(readLength(length));
    if (!text) return;
    const envelope = parseEnvelope(text);
    const arrays = roomFor(envelope.sizes);
    if (!arrays) throw new TooLargeMessage(envelope.value);
    for (const bytes of arrays) if (!(await source.fill(bytes))) return;
    yield envelopeValue(envelope, arrays);
  }
}

function roomFor(sizes: readonly number[]): Uint8Array<ArrayBuffer>[] | null {
  try {
    return sizes.map((size) => new Uint8Array(size));
  } catch {
    return null;
  }
}

class ByteSource {
  readonly #reader: ReadableStreamDefaultReader<Uint8Array>;
  #rest = new Uint8Array();

  constructor(stream: ReadableStream<Uint8Array>) {
    this.#reader = stream.getReader();
  }

  /** The next bytes, or null when the stream ends before them. */
  async take(count: number): Promise<Uint8Array | null> {
    const taken = new Uint8Array(count);
    return (await this.fill(taken)) ? taken : null;
  }

  /** False when the stream ends before. */
  async fill(taken: Uint8Array): Promise<boolean> {
    let filled = 0;
    while (filled < taken.length) {
      if (this.#rest.length === 0) {
        const { value, done } = await this.#reader.read();
        if (done) return false;
        this.#rest = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.length);
      }
      const chunk = this.#rest.subarray(0, taken.length - filled);
      taken.set(chunk, filled);
      filled += chunk.length;
      this.#rest = this.#rest.subarray(chunk.length);
    }
    return true;
  }
}

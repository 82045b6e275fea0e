import { envelopeValue, LENGTH_BYTES, parseEnvelope, readLength } from "../pages/encoding";

/** The messages of an endless stream, one by one. Each byte array in them has memory of its own. */
export async function* readMessages(stream: ReadableStream<Uint8Array>): AsyncGenerator<unknown> {
  const source = new ByteSource(stream);
  for (;;) {
    const length = await source.take(LENGTH_BYTES);
    if (!length) return;
    const text = await source.take(readLength(length));
    if (!text) return;
    const envelope = parseEnvelope(text);
    const arrays: Uint8Array[] = [];
    for (const size of envelope.sizes) {
      const bytes = await source.take(size);
      if (!bytes) return;
      arrays.push(bytes);
    }
    yield envelopeValue(envelope, arrays);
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
    let filled = 0;
    while (filled < count) {
      if (this.#rest.length === 0) {
        const { value, done } = await this.#reader.read();
        if (done) return null;
        this.#rest = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.length);
      }
      const chunk = this.#rest.subarray(0, count - filled);
      taken.set(chunk, filled);
      filled += chunk.length;
      this.#rest = this.#rest.subarray(chunk.length);
    }
    return taken;
  }
}

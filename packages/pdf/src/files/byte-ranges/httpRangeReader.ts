import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { ByteRangeReader } from "./ranges";

/** What comes faster than it is taken in would hold up the page. */
const READING_MS = 10;

export interface HttpRangeOptions {
  readonly headers?: HeadersInit;
  readonly credentials?: RequestCredentials;
}

/** Reads a drawing at a web address by range requests; fails when the server answers with anything but the range. */
export class HttpRangeReader implements ByteRangeReader {
  readonly length: number;
  readonly #url: string;
  readonly #options: HttpRangeOptions;

  constructor(url: string, length: number, options: HttpRangeOptions = {}) {
    this.#url = url;
    this.length = length;
    this.#options = options;
  }

  async read(start: number, end: number): Promise<Uint8Array> {
    const headers = new Headers(this.#options.headers);
    headers.set("Range", `bytes=${start}-${end - 1}`);
    // Requests for answers that the browser may keep wait for each other.
    const reply = await fetch(this.#url, { headers, credentials: this.#options.credentials, cache: "no-store" });
    if (reply.status !== 206) {
      dropBody(reply.body);
      throw new Error(`range read refused (${reply.status})`);
    }
    return readBody(reply.body, end - start);
  }
}

/** At most `size` bytes of a reply, whose rest isn't waited for. */
async function readBody(body: ReadableStream<Uint8Array> | null, size: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(size);
  const reader = body?.getReader();
  const pause = pauseEvery(READING_MS);
  let had = 0;
  while (reader && had < size) {
    const { done, value } = await reader.read();
    if (done) break;
    bytes.set(value.subarray(0, size - had), had);
    had += Math.min(value.length, size - had);
    await pause();
  }
  if (had === size) dropBody(reader);
  return bytes.subarray(0, had);
}

function dropBody(body: { cancel(): Promise<void> } | null | undefined): void {
  body?.cancel().catch(() => {}); // nobody waits for it any more
}

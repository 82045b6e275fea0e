import type { ServerResponse } from "node:http";
import { encodeParts } from "./encoding";
import type { HostMessage } from "./pageMessages";

/**
 * The way from the host to the document that the window shows. A document makes itself known with its first message;
 * from then on the one before it counts no more.
 */
export class DocumentLink {
  #current: string | null = null;
  /** The number of the last message that was taken from each document so far. */
  readonly #taken = new Map<string, number>();
  #stream: ServerResponse | null = null;
  /**
   * The encoded messages of which the document hasn't said yet that they arrived: a browser that drops the stream may have
   * lost what was written to it shortly before.
   */
  #unconfirmed: Uint8Array[][] = [];
  #confirmed = 0;
  readonly #onNewDocument: () => void;

  constructor(onNewDocument: () => void) {
    this.#onNewDocument = onNewDocument;
  }

  /** Whether the window has shown a document. */
  get isUsed(): boolean {
    return this.#current !== null;
  }

  /** Whether a message of this document still counts. */
  admits(document: string): boolean {
    if (document === this.#current) return true;
    if (this.#taken.has(document)) return false;
    this.#taken.set(document, 0);
    this.#current = document;
    this.#stream?.end();
    this.#stream = null;
    this.#unconfirmed = [];
    this.#confirmed = 0;
    this.#onNewDocument();
    return true;
  }

  /** `received` counts the messages that the document has had so far. */
  confirm(received: number): void {
    this.#confirmed += this.#unconfirmed.splice(0, received - this.#confirmed).length;
  }

  /** Whether this message is new. A document that didn't hear that one was taken sends it again. */
  takes(document: string, number: number): boolean {
    if (!(number > this.#taken.get(document)!)) return false;
    this.#taken.set(document, number);
    return true;
  }

  /**
   * Starts the endless answer that carries every message to the document, which asks for another when the browser ends it.
   * That one begins with the first message that isn't confirmed.
   */
  listen(stream: ServerResponse): void {
    this.#stream?.destroy(); // the document has given it up
    this.#stream = stream;
    stream.on("close", () => {
      if (this.#stream === stream) this.#stream = null;
    });
    stream.writeHead(200, { "content-type": "application/octet-stream", "cache-control": "no-store" });
    stream.flushHeaders();
    for (const parts of this.#unconfirmed) writeParts(stream, parts);
  }

  send(message: HostMessage): void {
    const parts = encodeParts(message);
    this.#unconfirmed.push(parts);
    if (this.#stream) writeParts(this.#stream, parts);
  }

  /** Answers a document that may no longer be shown. */
  reply(document: string, message: HostMessage): void {
    if (document === this.#current) this.send(message);
  }

  close(): void {
    this.#stream?.end();
    this.#stream = null;
  }
}

function writeParts(stream: ServerResponse, parts: readonly Uint8Array[]): void {
  stream.cork();
  for (const part of parts) stream.write(part);
  stream.uncork();
}

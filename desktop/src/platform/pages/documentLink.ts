import type { ServerResponse } from "node:http";
import { encodeParts } from "./encoding";
import type { HostMessage } from "./pageMessages";

/**
 * The way from the host to the document that the window shows. A document makes itself known with its first message;
 * from then on the one before it counts no more.
 */
export class DocumentLink {
  #current: string | null = null;
  readonly #past = new Set<string>();
  #stream: ServerResponse | null = null;
  /** What was sent while the document didn't listen. */
  #waiting: HostMessage[] = [];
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
    if (this.#past.has(document)) return false;
    if (this.#current) this.#past.add(this.#current);
    this.#current = document;
    this.#stream?.end();
    this.#stream = null;
    this.#waiting = [];
    this.#onNewDocument();
    return true;
  }

  /** Starts the endless answer that carries every message to the document, which asks for another when the browser ends it. */
  listen(stream: ServerResponse): void {
    this.#stream = stream;
    stream.on("close", () => {
      if (this.#stream === stream) this.#stream = null;
    });
    stream.writeHead(200, { "content-type": "application/octet-stream", "cache-control": "no-store" });
    stream.flushHeaders();
    for (const message of this.#waiting.splice(0)) this.send(message);
  }

  send(message: HostMessage): void {
    if (!this.#stream) {
      this.#waiting.push(message);
      return;
    }
    const document = this.#current;
    const parts = encodeParts(message);
    const last = parts.pop()!;
    this.#stream.cork();
    for (const part of parts) this.#stream.write(part);
    this.#stream.write(last, (error) => error && document === this.#current && this.send(message));
    this.#stream.uncork();
  }

  /** A function that sends only while the document of now is still shown. */
  replier(): (message: HostMessage) => void {
    const document = this.#current;
    return (message) => {
      if (document === this.#current) this.send(message);
    };
  }

  close(): void {
    this.#stream?.end();
    this.#stream = null;
  }
}

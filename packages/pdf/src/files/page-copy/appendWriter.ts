import type { CopiedObject } from "./objectCopier";
import { PAGE_COPY_LIMITS } from "./pageCopyLimits";
import type { BytePart } from "./pageCopySource";
import { utf8Encoder } from "./textStrings";

/** Gathers what is written behind a file, or a new one, in parts, and where each object stands. */
export class AppendWriter {
  readonly parts: BytePart[] = [];
  /** Where the next byte goes. Set it to the file's size before an update is written. */
  pos = 0;
  /** By object number. */
  readonly offsets = new Map<number, number>();
  readonly #window: number;
  #pending: string[] = [];
  #pendingLength = 0;

  constructor(window: number = PAGE_COPY_LIMITS.window) {
    this.#window = window;
  }

  /** Takes ASCII alone, so that its characters are its bytes. */
  text(text: string): void {
    this.#pending.push(text);
    this.#pendingLength += text.length;
    this.pos += text.length;
    if (this.#pendingLength >= this.#window) this.#flush();
  }

  bytes(bytes: Uint8Array): void {
    this.#add(bytes, bytes.length);
  }

  object({ num, text, stream }: CopiedObject): void {
    this.offsets.set(num, this.pos);
    this.text(text);
    if (!stream) return;
    for (const part of stream.parts) this.#add(part, part instanceof Uint8Array ? part.length : part.size);
    this.text("\nendstream\nendobj\n");
  }

  finish(): BytePart[] {
    this.#flush();
    return this.parts;
  }

  #add(part: BytePart, size: number): void {
    this.#flush();
    this.parts.push(part);
    this.pos += size;
  }

  #flush(): void {
    if (this.#pendingLength > 0) this.parts.push(utf8Encoder.encode(this.#pending.join("")));
    this.#pending = [];
    this.#pendingLength = 0;
  }
}

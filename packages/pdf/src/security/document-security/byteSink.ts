import { joinBytes } from "@quorvel/core/bytes";

const FLUSH_CHARACTERS = 65_536;

/** Gathers a file from text, one byte a character, and byte arrays, which it keeps without copying them. */
export class ByteSink {
  readonly #parts: Uint8Array[] = [];
  #pending = "";
  #length = 0;

  /** The bytes written so far. */
  get length(): number {
    return this.#length;
  }

  text(text: string): void {
    this.#pending += text;
    this.#length += text.length;
    if (this.#pending.length > FLUSH_CHARACTERS) this.#flush();
  }

  bytes(bytes: Uint8Array): void {
    this.#flush();
    this.#parts.push(bytes);
    this.#length += bytes.length;
  }

  done(): Uint8Array {
    this.#flush();
    return joinBytes(this.#parts);
  }

  #flush(): void {
    if (this.#pending === "") return;
    const bytes = new Uint8Array(this.#pending.length);
    for (let i = 0; i < bytes.length; i++) bytes[i] = this.#pending.charCodeAt(i);
    this.#parts.push(bytes);
    this.#pending = "";
  }
}

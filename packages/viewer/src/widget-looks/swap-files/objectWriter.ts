import { ByteSink } from "@quorvel/pdf/security/document-security/byteSink";

/** Writes objects and the cross-reference table that finds them, behind a file's header or behind a whole file. */
export class ObjectWriter {
  readonly #sink = new ByteSink();
  readonly #written = new Map<number, { readonly offset: number; readonly gen: number }>();

  constructor(head: Uint8Array) {
    this.#sink.bytes(head);
    this.#sink.text("\n");
  }

  get isEmpty(): boolean {
    return this.#written.size === 0;
  }

  /** The body is text of one byte a character, or bytes. */
  object(num: number, gen: number, ...body: readonly (string | Uint8Array)[]): void {
    this.#written.set(num, { offset: this.#sink.length, gen });
    this.#sink.text(`${num} ${gen} obj\n`);
    for (const part of body) {
      if (typeof part === "string") this.#sink.text(part);
      else this.#sink.bytes(part);
    }
    this.#sink.text("\nendobj\n");
  }

  /** The whole file. */
  finish(trailer: string): Uint8Array {
    const start = this.#sink.length;
    this.#sink.text("xref\n0 1\n0000000000 65535 f \n");
    for (const [num, { offset, gen }] of [...this.#written].sort(([a], [b]) => a - b)) {
      this.#sink.text(`${num} 1\n${String(offset).padStart(10, "0")} ${String(gen).padStart(5, "0")} n \n`);
    }
    this.#sink.text(`trailer\n${trailer}\nstartxref\n${start}\n%%EOF\n`);
    return this.#sink.done();
  }
}

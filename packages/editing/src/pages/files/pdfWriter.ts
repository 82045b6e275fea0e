/** Writes a file a little at a time, so that a very large one never has to be in memory whole. */

import { objectBytes } from "@quorvel/pdf/library/objectBytes";
import { type PDFContext, type PDFObject, PDFRawStream, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";

/** Takes the parts of a file in their order. */
export interface PdfSink {
  /** Settles when the part is taken. Nobody changes the part afterwards. */
  write(part: Uint8Array): Promise<unknown>;
  /** After the last part. */
  close?(): unknown;
  /** When there will be no whole file. */
  abort?(): unknown;
}

export const SINK_PART_BYTES = 4_194_304;
const MIN_PART_BYTES = 1024;

const HEADER = Uint8Array.from([...asciiBytes("%PDF-1.7\n%"), 0xd0, 0xd4, 0xc5, 0xd8, 0x0a]);
/** Entries of the cross-reference table that are put together before they are written. */
const ENTRIES_AT_ONCE = 3000;

function asciiBytes(text: string): Uint8Array {
  return new TextEncoder().encode(text);
}

/** Gathers bytes into parts of one size. */
class PartBuffer {
  length = 0;
  #part: Uint8Array;
  #fill = 0;

  constructor(
    private readonly sink: PdfSink,
    partBytes: number,
  ) {
    this.#part = new Uint8Array(Math.max(MIN_PART_BYTES, Math.floor(partBytes)));
  }

  async add(bytes: Uint8Array): Promise<void> {
    this.length += bytes.length;
    for (let taken = 0; taken < bytes.length; ) {
      const piece = bytes.subarray(taken, taken + this.#part.length - this.#fill);
      this.#part.set(piece, this.#fill);
      this.#fill += piece.length;
      taken += piece.length;
      if (this.#fill === this.#part.length) await this.flush();
    }
  }

  async flush(): Promise<void> {
    if (this.#fill === 0) return;
    const part = this.#fill === this.#part.length ? this.#part : this.#part.slice(0, this.#fill);
    if (part === this.#part) this.#part = new Uint8Array(part.length);
    this.#fill = 0;
    await this.sink.write(part);
  }
}

/** Objects are written in any order, then `finish` writes what is left of the document. */
export class StreamedPdfWriter {
  readonly #out: PartBuffer;
  /** Where each object begins, by its number. */
  readonly #written = new Map<number, { readonly offset: number; readonly generation: number }>();

  constructor(sink: PdfSink, partBytes = SINK_PART_BYTES) {
    this.#out = new PartBuffer(sink, partBytes);
  }

  has(objectNumber: number): boolean {
    return this.#written.has(objectNumber);
  }

  async writeObject({ objectNumber, generationNumber: generation }: PDFRef, object: PDFObject): Promise<void> {
    if (this.#out.length === 0) await this.#out.add(HEADER);
    this.#written.set(objectNumber, { offset: this.#out.length, generation });
    await this.#text(`${objectNumber} ${generation} obj\n`);
    if (object instanceof PDFStream) await this.#stream(object);
    else await this.#out.add(objectBytes(object));
    await this.#text("\nendobj\n\n");
  }

  /** The contents go out as they are: a copy of a large one would take as much memory again. */
  async #stream(stream: PDFStream): Promise<void> {
    stream.updateDict();
    await this.#out.add(objectBytes(stream.dict));
    await this.#text("\nstream\n");
    await this.#out.add(stream.getContents());
    await this.#text("\nendstream");
  }

  #text(text: string): Promise<void> {
    return this.#out.add(asciiBytes(text));
  }

  /** Gives the length of the whole file. */
  async finish(context: PDFContext): Promise<number> {
    if (this.#out.length === 0) await this.#out.add(HEADER);
    for (const [ref, object] of context.enumerateIndirectObjects()) {
      if (!this.has(ref.objectNumber)) await this.writeObject(ref, object);
    }
    const start = this.#out.length;
    const size = [...this.#written.keys()].reduce((largest, number) => Math.max(largest, number), 0) + 1;
    await this.#text(`xref\n0 ${size}\n`);
    for (let first = 0; first < size; first += ENTRIES_AT_ONCE) {
      const count = Math.min(ENTRIES_AT_ONCE, size - first);
      await this.#text(Array.from({ length: count }, (_, index) => this.#entry(first + index)).join(""));
    }
    const { Root, Info } = context.trailerInfo;
    const places = [Root && ` /Root ${Root}`, Info && ` /Info ${Info}`].filter((place) => place !== undefined).join("");
    await this.#text(`trailer\n<< /Size ${size}${places} >>\nstartxref\n${start}\n%%EOF\n`);
    await this.#out.flush();
    return this.#out.length;
  }

  #entry(number: number): string {
    const object = this.#written.get(number);
    if (!object) return "0000000000 65535 f \n";
    return `${String(object.offset).padStart(10, "0")} ${String(object.generation).padStart(5, "0")} n \n`;
  }
}

/**
 * Writes the streams with numbers above `mark` at once and lets go of their contents; only their dictionaries stay in the
 * document. Those `inUse` stay whole, without the file that they are from. Gives the mark for the next call.
 */
export async function writeStreamsEarly(
  context: PDFContext,
  writer: StreamedPdfWriter,
  mark: number,
  inUse: ReadonlySet<PDFRef>,
): Promise<number> {
  const last = context.largestObjectNumber;
  for (let number = mark + 1; number <= last; number++) {
    const ref = PDFRef.of(number);
    const object = context.lookup(ref);
    if (!(object instanceof PDFRawStream)) continue;
    const isInUse = inUse.has(ref);
    if (!isInUse) await writer.writeObject(ref, object);
    context.assign(ref, PDFRawStream.of(object.dict, isInUse ? object.getContents().slice() : new Uint8Array()));
  }
  return last;
}

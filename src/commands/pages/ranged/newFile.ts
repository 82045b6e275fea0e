import { joinBytes } from "@quorvel/core/bytes";
import { AppendWriter } from "@quorvel/pdf/files/page-copy/appendWriter";
import type { CopiedObject } from "@quorvel/pdf/files/page-copy/objectCopier";
import type { BytePart } from "@quorvel/pdf/files/page-copy/pageCopySource";
import type { PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";

/** The object numbers that a file made of copied pages begins with. */
export const [CATALOG, PAGE_TREE, FIRST_PAGE] = [1, 2, 3];

/** Every reader takes these for the start of a file that isn't text. */
const BINARY_MARK = Uint8Array.of(37, 226, 227, 207, 211, 10);

/** Writes a whole file of copied objects. */
export class NewFile {
  readonly #writer = new AppendWriter();

  constructor() {
    this.#writer.text("%PDF-1.7\n");
    this.#writer.bytes(BINARY_MARK);
  }

  value(num: number, value: PdfValue): void {
    this.object({ num, text: `${num} 0 obj\n${pdfValueText(value)}\nendobj\n` });
  }

  object(object: CopiedObject): void {
    this.#writer.object(object);
  }

  /** `size` is one more than the highest object number. */
  finish(size: number, trailer = ""): BytePart[] {
    const writer = this.#writer;
    const start = writer.pos;
    writer.text(`xref\n0 ${size}\n0000000000 65535 f \n`);
    for (let num = 1; num < size; num++) {
      const offset = writer.offsets.get(num);
      writer.text(offset === undefined ? "0000000000 00000 f \n" : `${String(offset).padStart(10, "0")} 00000 n \n`);
    }
    writer.text(`trailer\n<< /Size ${size} /Root ${CATALOG} 0 R${trailer} >>\nstartxref\n${start}\n%%EOF\n`);
    return writer.finish();
  }
}

/** Reads the parts that are still in another file. */
export async function joinedParts(parts: readonly BytePart[]): Promise<Uint8Array> {
  const read: Uint8Array[] = [];
  for (const part of parts) read.push(part instanceof Uint8Array ? part : new Uint8Array(await part.arrayBuffer()));
  return joinBytes(read);
}

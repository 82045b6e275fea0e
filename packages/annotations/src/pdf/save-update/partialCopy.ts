import type { PageCopySource, SourceObject } from "@quorvel/pdf/files/page-copy/pageCopySource";
import { type ObjectSpan, spanValue, writeMinimalPdf } from "@quorvel/pdf/files/page-extract/minimalPdf";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { isDictValue, isRefValue, type PdfRef, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { pdfValueText } from "@quorvel/pdf/security/document-security/pdfValueText";
import { pause } from "../pauses";

/** The most references that the reader looks at in one prefetch. */
const READ_AHEAD = 512;

/** A small file of those objects of a large one that were asked for, under the numbers that they have there. */
export class PartialCopy implements PageCopySource {
  readonly #objects = new Map<number, ObjectSpan>();

  constructor(private readonly reader: RangedPdfReader) {}

  async get(num: number): Promise<SourceObject | undefined> {
    const span = await this.#take(num);
    const value = span && spanValue(span);
    if (value === undefined) return undefined;
    if (isDictValue(value)) await this.#readAhead(value.entries.get("Kids"));
    return { value };
  }

  /** Takes the objects that a list refers to, but for those whose text is found to be dispensable. */
  async takeListed(list: readonly PdfValue[], isDispensable: (entry: PdfRef, text: string) => boolean): Promise<void> {
    await this.#readAhead(list);
    for (const entry of list.filter(isRefValue)) {
      await pause();
      const span = await this.#span(entry.num);
      if (span && !isDispensable(entry, latin1Text(span.bytes))) this.#objects.set(entry.num, span);
    }
  }

  /** `size` is the one that the large file states. */
  bytes(root: PdfRef, size: number): Uint8Array {
    return writeMinimalPdf(this.#objects, `/Size ${size} /Root ${pdfValueText(root)}`);
  }

  async #take(num: number): Promise<ObjectSpan | undefined> {
    const span = await this.#span(num);
    if (span) this.#objects.set(num, span);
    return span;
  }

  /** An object that is there but can't be read must not pass for a missing one. */
  async #span(num: number): Promise<ObjectSpan | undefined> {
    if (!this.reader.locate(num)) return undefined;
    const span = this.#objects.get(num) ?? (await this.reader.span(num, Number.POSITIVE_INFINITY));
    if (!span) throw new Error(`object ${num} can't be read`);
    return span;
  }

  /** Objects with near numbers mostly stand near each other, and are then read together; the others side by side. */
  async #readAhead(list: PdfValue | readonly PdfValue[] | undefined): Promise<void> {
    const references = Array.isArray(list) ? list.filter(isRefValue) : [];
    const numbers = references.map(({ num }) => num).sort((a, b) => a - b);
    for (let from = 0; from < numbers.length; from += READ_AHEAD) {
      const next = numbers.slice(from, from + READ_AHEAD);
      await this.reader.prefetch(next, Number.POSITIVE_INFINITY);
      const apart = next.filter((num) => this.reader.locate(num)?.kind === "file");
      await Promise.all(apart.map((num) => this.reader.span(num, Number.POSITIVE_INFINITY)));
    }
  }
}

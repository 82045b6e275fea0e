import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { startsObject } from "@quorvel/pdf/objects/reader/scanHeaders";
import { firstAbove, indexOf } from "@quorvel/pdf/objects/syntax/byteSearch";
import type { PdfRef } from "@quorvel/pdf/objects/syntax/pdfValue";

/** With this begin the keys that tell this program's annotations, and those that it hid with their layer. */
const OWN_PREFIX = "Quorvel";

/** Tells which objects of a file in memory have no key of this program, without taking out the text of each. */
export class ForeignObjects {
  /** Where such keys stand, in order. */
  readonly #keys: Float64Array;

  constructor(
    private readonly bytes: Uint8Array,
    private readonly reader: Pick<RangedPdfReader, "locate">,
  ) {
    const keys: number[] = [];
    for (let at = indexOf(bytes, OWN_PREFIX); at >= 0; at = indexOf(bytes, OWN_PREFIX, at + 1)) keys.push(at);
    this.#keys = Float64Array.from([...keys, bytes.length]);
  }

  /** False also for an object that isn't where the file says, or is packed with others. */
  has({ num, gen }: PdfRef): boolean {
    const place = this.reader.locate(num);
    if (place?.kind !== "file" || !startsObject(this.bytes, place.offset, num, gen)) return false;
    return firstAbove(this.#keys, place.offset) >= place.end;
  }
}

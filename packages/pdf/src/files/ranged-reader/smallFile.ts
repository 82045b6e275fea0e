import { decryptValue } from "../../objects/reader/decryptValue";
import { PdfObjects } from "../../objects/reader/pdfObjects";
import type { PdfRef, PdfValue } from "../../objects/syntax/pdfValue";
import { type ObjectSpan, spanValue, writeMinimalPdf } from "../page-extract/minimalPdf";
import type { RangedReaderState } from "./rangedReaderState";

export interface SmallFileTrailer {
  /** The least Size to state. */
  readonly size?: number;
  readonly root?: PdfRef;
}

/** Opens objects of the file as a small file of their own, decrypted when the file is. */
export function openSmallFile(
  { security }: RangedReaderState,
  objects: ReadonlyMap<number, ObjectSpan>,
  { size = 0, root }: SmallFileTrailer = {},
): PdfObjects {
  const all = new Map([...objects, ...(security?.objects ?? [])]);
  const entries = [`/Size ${Math.max(size, highestNumber(all.keys()) + 1)}`];
  if (root) entries.push(`/Root ${root.num} ${root.gen} R`);
  if (!security) return PdfObjects.open(writeMinimalPdf(all, entries.join(" ")));
  entries.push(security.trailer);
  // What came out of an object stream was decrypted with the stream.
  const plain = new Set([...objects].filter(([, span]) => !span.wrapped).map(([num]) => num));
  return PdfObjects.open(writeMinimalPdf(all, entries.join(" ")), { handler: security.handler, plain });
}

/** An object's value, decrypted when the file is. */
export function parseSpan({ security }: RangedReaderState, num: number, span: ObjectSpan): PdfValue | undefined {
  const value = spanValue(span);
  const isPlain = !security || !span.wrapped || security.objects.has(num);
  return isPlain || value === undefined ? value : decryptValue(security.handler, value, num, span.gen);
}

export function highestNumber(numbers: Iterable<number>): number {
  let highest = 0;
  for (const num of numbers) highest = Math.max(highest, num);
  return highest;
}

import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";

const MAX_WIDTH = 10_000;

/** True for a width that a font may give, in thousandths of the text size. */
export function isWidth(width: number | undefined): width is number {
  return width !== undefined && width >= 0 && width <= MAX_WIDTH;
}

/** True for a vertical displacement that a font may give; most go down and are negative. */
export function isDisplacement(displacement: number | undefined): displacement is number {
  return displacement !== undefined && Math.abs(displacement) <= MAX_WIDTH;
}

/** The first numbers of an array; null when one of them is no number. */
export function readNumbers(objects: PdfObjects, value: PdfValue | undefined, most: number): number[] | null {
  const numbers = objects
    .array(value)
    ?.slice(0, most)
    .map((entry) => objects.number(entry));
  return numbers?.every((number) => number !== undefined) ? numbers : null;
}

/** Null outside the codes of one byte. */
export function readFirstChar(objects: PdfObjects, font: PdfDict): number | null {
  const first = objects.number(font.entries.get("FirstChar"));
  return first !== undefined && Number.isInteger(first) && first >= 0 && first <= 255 ? first : null;
}

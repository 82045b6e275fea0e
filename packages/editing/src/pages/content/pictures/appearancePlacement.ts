import { numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, isMatrix } from "@quorvel/core/geometry/matrix";
import { rectFromArray, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";

/** The matrix of a form or a pattern. */
export function matrixEntry(dict: PDFDict): Matrix {
  const numbers = numbersEntry(dict, "Matrix", 6);
  return isMatrix(numbers) ? numbers : IDENTITY_MATRIX;
}

/** With its corners in order; null for what isn't four numbers. */
export function boxEntry(dict: PDFDict, key: string): Rect | null {
  const numbers = numbersEntry(dict, key, 4);
  return numbers?.length === 4 ? rectFromArray(numbers) : null;
}

/** Moves the box of an appearance, as its own matrix turns it, onto its annotation. A box without a width keeps its own, and so in height. */
export function appearancePlacement(rect: Rect, box: Rect, own: Matrix): Matrix {
  const shown = transformRect(own, box);
  const across = rectWidth(shown) > 0 ? rectWidth(rect) / rectWidth(shown) : 1;
  const up = rectHeight(shown) > 0 ? rectHeight(rect) / rectHeight(shown) : 1;
  return [across, 0, 0, up, rect.x1 - across * shown.x1, rect.y1 - up * shown.y1];
}

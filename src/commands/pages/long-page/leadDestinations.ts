/*
 * Rewrites destinations in a whole PDF after pages were stacked, so that they point at the long
 * page. It walks through each indirect object and what is nested in it, and takes an array for a
 * destination if it starts with a reference to one of the stacked pages followed by a view name.
 * Such an array is changed in place, with its coordinates carried over by the matrix of its page;
 * other arrays are searched further.
 */
import { finiteNumber } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { transformRect } from "@quorvel/core/geometry/rect";
import { isView } from "@quorvel/editing/pages/navigation/destinations/destination";
import type { PageInfo } from "@quorvel/editing/pages/sequence/pageGeometry";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  type PDFObject,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";

interface Place {
  readonly info: PageInfo;
  readonly way: Matrix;
}

/** Leads every link, bookmark and named place that leads to one of these pages to where that is on the long page now. */
export function leadDestinations(document: PDFDocument, places: ReadonlyMap<PDFRef, Place>, longPage: PDFRef): void {
  const pending: PDFObject[] = document.context.enumerateIndirectObjects().map(([, object]) => object);
  // Works off a stack instead of recursing. References are not followed, since the indirect
  // objects they lead to are in the list from the start; this also keeps objects that refer to
  // each other from looping for ever.
  for (let value = pending.pop(); value; value = pending.pop()) {
    if (value instanceof PDFStream) pending.push(value.dict);
    else if (value instanceof PDFDict) pending.push(...value.values());
    else if (value instanceof PDFArray && !leadDestination(document, value, places, longPage)) {
      for (const item of value.asArray()) pending.push(item);
    }
  }
}

/** False for a list that isn't a destination on one of the pages. */
function leadDestination(
  { context }: PDFDocument,
  list: PDFArray,
  places: ReadonlyMap<PDFRef, Place>,
  longPage: PDFRef,
): boolean {
  if (list.size() < 2) return false;
  const page = list.get(0);
  const place = page instanceof PDFRef && places.get(page);
  const view = list.get(1);
  if (!place || !isView(view)) return false;
  const rest = Array.from({ length: list.size() - 2 }, (_, index) => numberAt(list, index + 2));
  const led = destinationOn(place, view.decodeText(), rest);
  // The same array object is emptied and refilled, so whatever holds it needs no change.
  while (list.size() > 0) list.remove(list.size() - 1);
  for (const value of context.obj([longPage, ...led]).asArray()) list.push(value);
  return true;
}

function numberAt(list: PDFArray, index: number): number | null {
  return finiteNumber(list.lookup(index));
}

/** The long page is never shown whole for a destination: it would be too small to find anything on it. */
function destinationOn(
  { info, way }: Place,
  view: string,
  numbers: readonly (number | null)[],
): (string | number | null)[] {
  // Entries that the list lacks become null, just like those that aren't numbers.
  const [a = null, b = null, c = null, d = null] = numbers;
  if (view === "FitR" && a !== null && b !== null && c !== null && d !== null) {
    const { x1, y1, x2, y2 } = transformRect(way, { x1: a, y1: b, x2: c, y2: d });
    return ["FitR", ...[x1, y1, x2, y2].map(rounded)];
  }
  const shown = transformRect(way, info.cropBox);
  const { height, toPage } = readerSpace(info);
  // The top left corner as the reader sees the page, in the page's own coordinates. It fills in
  // for whichever of left and top is missing.
  const start = transformPoint(toPage, { x: 0, y: height });
  // XYZ brings left and top, FitH and FitBH only a top. For the other views that get here both are
  // null, and the corner of the page's area on the long page is used: a Fit on a sheet that now
  // covers x 50 to 350 and y 0 to 400 becomes XYZ 50 400 null.
  const [left, top] = view === "XYZ" ? [a, b] : [null, view === "FitH" || view === "FitBH" ? a : null];
  const corner =
    left === null && top === null
      ? { x: shown.x1, y: shown.y2 }
      : transformPoint(way, { x: left ?? start.x, y: top ?? start.y });
  // Only XYZ has a zoom to carry over; null leaves the reader's zoom as it is.
  return ["XYZ", rounded(corner.x), rounded(corner.y), view === "XYZ" ? c : null];
}

/**
 * Six decimals drop the noise of matrix arithmetic, so 400.0000000001 is written as 400.
 */
function rounded(value: number): number {
  return Number(value.toFixed(6));
}

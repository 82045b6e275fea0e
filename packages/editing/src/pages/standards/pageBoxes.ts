/** The boxes that a printer goes by. */

import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, rectContainsRect } from "@quorvel/core/geometry/rect";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry } from "../content/pictures/appearancePlacement";
import { holderOf } from "../frame/dictionaryEntries";

/** In points. */
const TOLERANCE = 0.01;

export type BoxName = "MediaBox" | "CropBox" | "TrimBox" | "BleedBox" | "ArtBox";

export const ownBox: (page: PDFDict, name: BoxName) => Rect | null = boxEntry;

/** The page's own, or that of the nearest node above it. */
export function inheritedBox(page: PDFDict, name: BoxName): Rect | null {
  const holder = holderOf(page, name);
  return holder && boxEntry(holder, name);
}

/** Whether a box lies in another one, but for what nobody could measure. */
export const holds = (outer: Rect, inner: Rect) => rectContainsRect(inflateRect(outer, TOLERANCE), inner);

/** Finds the ink of recognised words: their boxes are only about right. */

import type { Rect } from "@quorvel/core/geometry/geometry";
import { inflateRect, moveRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { inkMapOf } from "@quorvel/text/scan/inkMap";
import { extentOf, pixelMap, shapesInside, withoutLines } from "@quorvel/text/scan/pixelMaps";
import { clipBox, isEmptyBox, luminanceAt, type PixelBox, type ScanPixels } from "@quorvel/text/scan/scanPixels";

const SEARCH_ROOM = 0.12;

/** Where the ink of a word is looked for. */
export function inkSearchBox(box: Rect): Rect {
  const room = SEARCH_ROOM * rectHeight(box);
  return inflateRect(box, room / 2, room);
}

/** So much further round the search box tells what only reaches into it. */
const ROUND = 0.6;

export interface SearchLevels {
  /** What is darker is ink. */
  readonly ink: number;
  /** What is darker may be a line: grey ones fall to pieces at the level of ink. */
  readonly faint: number;
}

/** The box round the ink of each word, in the same order; null where there is none. */
export function findInkBoxes(scan: ScanPixels, boxes: readonly PixelBox[], levels: SearchLevels): (PixelBox | null)[] {
  return boxes.map((box) => {
    const region = clipBox(inflateRect(box, ROUND * rectHeight(box)), scan);
    if (isEmptyBox(region)) return null;
    const size = { width: rectWidth(region), height: rectHeight(region) };
    const levelAt = (x: number, y: number) => luminanceAt(scan, (y + region.y1) * scan.width + x + region.x1);
    const faint = withoutLines(inkMapOf(scan, region, levels.faint), rectHeight(box));
    const ink = pixelMap(size, (x, y) => faint.on[y * size.width + x] === 1 && levelAt(x, y) < levels.ink);
    const extent = extentOf(shapesInside(ink, moveRect(box, -region.x1, -region.y1)));
    return extent && moveRect(extent, region.x1, region.y1);
  });
}

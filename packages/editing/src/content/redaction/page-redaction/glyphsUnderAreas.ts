import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { rectContainsPoint, rectFromPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import { clipPolygonToRect } from "../../geometry/pathCutting";

/** A glyph goes when this much of its width and of its height is covered, or this much of its area by all areas together. */
const MIN_SHARE_ALONG = 0.5;
const MIN_SHARE_ACROSS = 0.2;
const MIN_SHARE_OF_AREA = 0.2;
const MIN_SQUARED_LENGTH = 1e-12;

/** Whether a redaction of the areas takes the glyph. */
export function glyphUnderAreas(glyph: Quad, areas: readonly Rect[]): boolean {
  const box = rectFromPoints(glyph);
  const centre = { x: (box.x1 + box.x2) / 2, y: (box.y1 + box.y2) / 2 };
  let covered = 0;
  for (const area of areas) {
    if (rectContainsPoint(area, centre)) return true;
    if (!rectsOverlap(box, area)) continue;
    const part = clipPolygonToRect(glyph, area);
    if (part.length < 3) continue;
    const [start, along, , across] = glyph;
    const isWide = coveredShare(part, start, along) >= MIN_SHARE_ALONG;
    if (isWide && coveredShare(part, start, across) >= MIN_SHARE_ACROSS) return true;
    covered += Math.abs(polygonSignedArea(part));
  }
  const size = (box.x2 - box.x1) * (box.y2 - box.y1);
  return size > 0 && covered / size >= MIN_SHARE_OF_AREA;
}

/** How much of the way from one corner to the next a part of the glyph takes up. */
function coveredShare(part: readonly Point[], from: Point, to: Point): number {
  const [dx, dy] = [to.x - from.x, to.y - from.y];
  const squaredLength = dx * dx + dy * dy;
  if (squaredLength < MIN_SQUARED_LENGTH) return 0;
  const places = part.map(({ x, y }) => ((x - from.x) * dx + (y - from.y) * dy) / squaredLength);
  return Math.max(0, Math.min(1, Math.max(...places)) - Math.max(0, Math.min(...places)));
}

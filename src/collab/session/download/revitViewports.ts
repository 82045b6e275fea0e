/*
 * Turns a value of unknown shape into one flat list of viewports. It walks the pages, then the
 * views on each, and skips what lacks a usable page index, box or scale instead of throwing, so
 * that one bad view doesn't cost the others. The helpers for box and scale answer null for this.
 */
import { cleanViewportName, type Viewport } from "@quorvel/annotations/model/quantities/viewports";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromArray, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { makeScale, type Scale } from "@quorvel/measure/scales/scale";

const LIMITS = { pages: 500, viewports: 200, ratio: 1_000_000 } as const;
/** Of a sheet, unless its page says otherwise: 72 points an inch. */
const POINTS_PER_FOOT = 864;

type Fields = Readonly<Record<string, unknown>>;

/**
 * The cut comes before the check, so junk counts towards the limit too. What isn't an object
 * becomes an empty one, which then fails for want of a page index or a box.
 */
const listIn = (value: unknown, limit: number): readonly Fields[] =>
  Array.isArray(value) ? value.slice(0, limit).map((item) => (isPlainObject(item) ? item : {})) : [];

const isPositive = (value: unknown): value is number => Number.isFinite(value) && Number(value) > 0;

/** The views of a Revit model on the sheets, with their scales, from what the server tells of them. */
export function revitViewports(map: unknown, pageCount: number): readonly Viewport[] {
  const viewports: Viewport[] = [];
  for (const { pageIndex, pointsPerFoot, viewports: views } of listIn(isPlainObject(map) && map.pages, LIMITS.pages)) {
    const page = Number.isInteger(pageIndex) ? (pageIndex as PageIndex) : -1;
    if (page < 0 || page >= pageCount) continue;
    for (const view of listIn(views, LIMITS.viewports)) {
      const box = boxOf(view.pageRect);
      const scale = scaleOf(view.scale, isPositive(pointsPerFoot) ? pointsPerFoot : POINTS_PER_FOOT);
      if (!box || !scale) continue;
      const { viewportId, viewName } = view;
      const isId = typeof viewportId === "string" && /^[\w.-]{1,60}$/.test(viewportId);
      const name = typeof viewName === "string" ? cleanViewportName(viewName) : "";
      // Both fallbacks count the views kept so far on all pages: the third one kept gets 2 in its
      // id and "Viewport 3" as its name.
      viewports.push({
        id: `rvt-vp-${page}-${isId ? viewportId : viewports.length}`,
        ...{ page, name: name || `Viewport ${viewports.length + 1}`, box, scale },
      });
    }
  }
  return viewports;
}

function boxOf(value: unknown): Rect | null {
  const corners = isPlainObject(value) ? [value.minX, value.minY, value.maxX, value.maxY] : value;
  if (!Array.isArray(corners) || corners.length !== 4 || !corners.every(Number.isFinite)) return null;
  const box = rectFromArray(corners);
  return rectWidth(box) > 0 && rectHeight(box) > 0 ? box : null;
}

function scaleOf(told: unknown, pointsPerFoot: number): Scale | null {
  if (!isPositive(told)) return null;
  // With 432 points a foot, a told scale of 48 becomes 48 * 864 / 432 = 96. Rounding to 12 digits
  // drops floating-point noise, and the check below also refuses a product that overflowed to
  // infinity.
  const ratio = Number(((told * POINTS_PER_FOOT) / pointsPerFoot).toPrecision(12));
  return isPositive(ratio) && ratio <= LIMITS.ratio ? makeScale(1, "mm", ratio, "mm") : null;
}

/** How the tools for a page's content show what they have hold of. Widths and dashes are in pixels. */
import type { PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import { WHITE, withAlpha } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectCorners } from "@quorvel/core/geometry/rect";
import type { PathObject } from "@quorvel/editing/content/objects/page-objects/pageObject";

/**
 * Frozen because all items without a colour of their own share this one object.
 */
const TOOL_BLUE: Colour = Object.freeze({ r: 15, g: 103, b: 224, a: 1 });
export const PALE_BLUE = withAlpha(TOOL_BLUE, 0.45);

interface Outline {
  readonly width: number;
  readonly colour?: Colour;
  /**
   * Left out, the line is solid.
   */
  readonly dashes?: readonly number[];
  /** How opaque the blue inside is. */
  readonly fill?: number;
}

/**
 * The path is closed, so the corner where it starts gets a proper join as well.
 */
export function boxItem(box: Rect, outline: Outline, unitsPerPixel: number): PathItem {
  return item(pathFromPoints(rectCorners(box), true), outline, unitsPerPixel);
}

export function lineItem([start, end]: readonly [Point, Point], outline: Outline, unitsPerPixel: number): PathItem {
  return item(pathFromPoints([start, end], false), outline, unitsPerPixel);
}

/** A drawn line, where a drag has brought it. */
export function pathItems({ rings }: PathObject, outline: Outline, unitsPerPixel: number, by?: Point): PathItem[] {
  // One item for each ring; a ring without points would give an empty path and is left out.
  return rings.flatMap(({ points, closed }) => {
    if (points.length === 0) return [];
    const moved = by ? points.map(({ x, y }) => ({ x: x + by.x, y: y + by.y })) : points;
    const { stroke, ...drawn } = item(pathFromPoints(moved, closed), outline, unitsPerPixel);
    // `item` gives butt caps and mitred joins, which suit boxes; a drawn line gets round ones in
    // their place.
    return [{ ...drawn, stroke: stroke && { ...stroke, cap: "round", join: "round" } }];
  });
}

const HALF_HANDLE = 4;

export function handleItem({ x, y }: Point, unitsPerPixel: number): PathItem {
  // The handle stays 8 pixels wide at any zoom: at 0.5 units per pixel, half is 2 and the box is 4
  // units wide.
  const half = HALF_HANDLE * unitsPerPixel;
  const box = { x1: x - half, y1: y - half, x2: x + half, y2: y + half };
  // White inside, so that the handle stands out from what lies under it.
  return { ...boxItem(box, { width: 1.25 }, unitsPerPixel), fill: WHITE };
}

/**
 * Turns pixels into page units: at 0.5 units per pixel, a width of 1.25 becomes 0.625, and dashes
 * shrink alike. The inside is filled with the tools' blue even where `colour` gives the line
 * another one.
 */
function item(path: readonly PathOp[], { width, colour = TOOL_BLUE, dashes, fill }: Outline, unit: number): PathItem {
  const stroke = { colour, width: width * unit, dashes: dashes?.map((length) => length * unit) ?? null } as const;
  return {
    kind: "path",
    path,
    fill: fill === undefined ? null : withAlpha(TOOL_BLUE, fill),
    fillRule: "nonzero",
    stroke: { ...stroke, cap: "butt", join: "miter" },
    opacity: 1,
    blend: "normal",
  };
}

/*
 * Turns a text item into a single path with one filled bar for each line that isn't blank. The
 * bars are laid out in the upright box by the item's alignment, and their corners are then turned
 * about the box's centre.
 */
import type { PathItem, TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectCorners, rectFromCoords, rectWidth } from "@quorvel/core/geometry/rect";

/** Of the font size. */
const LINE_HEIGHT = 1.25;
/**
 * A share of the font size for each letter: widths are estimated from the letter count, as no font
 * is measured.
 */
const LETTER_WIDTH = 0.58;
const BAR_HEIGHT = 0.62;
/** Letters cover only a part of their line. */
const BAR_OPACITY = 0.6;

/** Stands in for a text that is too small to be read: a bar for each line. Null when there is nothing to show. */
export function textLineBars(item: TextItem): PathItem | null {
  const { font, verticalAlign, opacity } = item;
  const { size } = font;
  const lines = item.text.split(/\r\n|\r|\n/).map((line) => line.trimEnd());
  // Written as a negation so that a size of NaN is refused, too.
  if (!(size > 0) || lines.every((line) => line === "")) return null;

  const box = rectFromCoords(item.box.x1, item.box.y1, item.box.x2, item.box.y2);
  const centre = rectCentre(box);
  const lineHeight = size * LINE_HEIGHT;
  const height = lines.length * lineHeight;
  // Page y grows upwards, so lines are counted down from here. Blank lines are part of `height`
  // and keep their room.
  const top = { top: box.y2, bottom: box.y1 + height, middle: centre.y + height / 2 }[verticalAlign];
  const path = lines.flatMap((line, index): PathOp[] => {
    if (line === "") return [];
    // A box without width sets no limit; any other caps the bar.
    const width = Math.min(rectWidth(box) || Number.POSITIVE_INFINITY, line.length * size * LETTER_WIDTH);
    const x1 = { left: box.x1, justify: box.x1, right: box.x2 - width, centre: centre.x - width / 2 }[item.align];
    // At size 10 a line is 12.5 high, so the first bar's middle lies 6.25 below the top and the
    // second's 18.75.
    const middle = top - lineHeight * (index + 0.5);
    const half = (size * BAR_HEIGHT) / 2;
    return barPath({ x1, y1: middle - half, x2: x1 + width, y2: middle + half }, item);
  });
  const fill = { ...font.colour, a: 1 };
  return {
    kind: "path",
    path,
    fill,
    fillRule: "nonzero",
    stroke: null,
    opacity: opacity * BAR_OPACITY,
    blend: "normal",
  };
}

function barPath(bar: Rect, { box, rotation }: TextItem): PathOp[] {
  // The centre of the whole text, not of the bar, so that the lines turn together.
  const centre = rectCentre(box);
  const corners = rectCorners(bar).map((corner) => rotatePoint(corner, (rotation * Math.PI) / 180, centre));
  return [...corners.map(({ x, y }, index): PathOp => ({ op: index === 0 ? "M" : "L", x, y })), { op: "Z" }];
}

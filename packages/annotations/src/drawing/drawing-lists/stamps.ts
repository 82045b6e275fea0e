/*
 * Draws a stamp in the first of four ways that its data allows: picture, legend table, filled-in
 * template, or bare name in a frame. The order of the tests is the order of precedence, so a
 * picture that can be decoded hides any table or template data. The last way needs nothing but the
 * stamp's own fields, so every stamp gets a drawing.
 */
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { boxCorners } from "../../geometry/paths/clouds";
import { pathFromPoints } from "../../geometry/paths/path";
import { readDynamicStamp } from "../../model/data-records/filledStamp";
import { legendTableOf } from "../../model/data-records/legendTable";
import { paperPointOf, textPointOf } from "../../model/data-records/textPoint";
import type { StampMarkup } from "../../model/markupRecord";
import { canBeDecoded } from "../../model/moves-and-reactions/stampPictures";
import { legendTableDrawing } from "../text-and-legends/legendTable";
import type { DrawingItem } from "./drawingList";
import { dynamicStampDrawing } from "./dynamicStamps";
import { pathItem } from "./shapes";

/**
 * Frozen because all stamps without a visible colour share this one object.
 */
const STAMP_RED: Colour = Object.freeze({ r: 200, g: 0, b: 0, a: 1 });
/** In points of paper. */
const MIN_NAME_SIZE = 4;

/** A stamp is a picture, a legend table, a filled-in template or its name in a frame, as where its picture is too large. */
export function stampDrawing(stamp: StampMarkup): (DrawingItem | null)[] {
  const { box, rotation, image, data, opacity, strokeWidth } = stamp;
  if (image && canBeDecoded(image)) return [{ kind: "image", box, rotation, image, opacity }];
  const table = legendTableOf(data);
  if (table) return legendTableDrawing(box, rotation, table, opacity);
  const colour = isTransparent(stamp.colour) ? STAMP_RED : stamp.colour;
  const filled = readDynamicStamp(data);
  if (filled) return dynamicStampDrawing(box, rotation, filled, colour, strokeWidth, opacity, textPointOf(stamp));
  return namedStamp(stamp, colour);
}

function namedStamp(stamp: StampMarkup, colour: Colour): (DrawingItem | null)[] {
  const { box, rotation, name, strokeWidth, opacity } = stamp;
  // The corners are turned here because a path has no rotation of its own, whereas the text item
  // below carries one.
  const frame = pathFromPoints(boxCorners(box, rotation), true);
  const widthPerSize = textWidth(name, { family: "Helvetica", bold: true, size: 100 }) / 100;
  const point = paperPointOf(stamp);
  // The name takes at most half the height, and the added 1 keeps one font size of width free. In
  // a box of 100 by 30, a name 4 wide per unit of size gets the smaller of 15 and 20. The minimum
  // wins in a tiny box, where the name may then stick out.
  const size = Math.max(MIN_NAME_SIZE * point, Math.min(rectHeight(box) * 0.5, rectWidth(box) / (widthPerSize + 1)));
  return [
    pathItem(stamp, frame, null, {
      colour,
      width: Math.max(point, strokeWidth),
      dashes: null,
      cap: "round",
      join: "round",
    }),
    {
      kind: "text",
      text: name,
      box,
      rotation,
      font: { family: "Helvetica", size, colour, bold: true },
      align: "centre",
      verticalAlign: "middle",
      opacity,
    },
  ];
}

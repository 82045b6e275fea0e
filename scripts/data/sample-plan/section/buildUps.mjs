/*
 * Lists the layers of floors and roofs in millimetres and draws such a list as a cut slab.
 */
import { PENS } from "../drawing/canvas.mjs";
import { box, line, segment } from "../drawing/geometry.mjs";
import { blank, board, concrete, hardCore, membrane, timber } from "../drawing/materials.mjs";

/** Layers from the top down as `[thickness, material]`. */
export const GROUND_FLOOR = [
  [20, timber],
  [65, blank],
  [150, board],
  [200, concrete],
  [150, hardCore],
];
export const UPPER_FLOOR = [
  [20, timber],
  [65, blank],
  [40, board],
  [225, concrete],
];
export const FLAT_ROOF = [
  [90, hardCore],
  [15, membrane],
  [220, board],
  [225, concrete],
];
/**
 * `drawSheds` walks this list itself, since `drawLayers` can draw level layers only.
 */
export const SHED_ROOF = [
  [35, membrane],
  [60, blank],
  [220, board],
  [120, timber],
];

/**
 * `top` is the finished surface and the layers go down from it: `UPPER_FLOOR` ends 350 lower. The
 * cut outline comes last, over the thin lines.
 */
export function drawLayers(canvas, left, right, top, layers) {
  let level = top;
  for (const [thickness, material] of layers) {
    material(canvas, box(left, level - thickness, right, level));
    canvas.stroke(line(segment(left, level - thickness, right, level - thickness)), PENS.fine);
    level -= thickness;
  }
  canvas.polygon(box(left, level, right, top), { pen: PENS.cut });
}

/*
 * Draws one path item: its fill, then its hatch, then its stroke, so that later parts lie on top.
 * The item's steps become a `Path2D` once, which serves for filling, clipping and the usual
 * stroke. For a multiplied item with a backdrop, that is painted first, clipped to where the item
 * will draw. A long opaque stroke is instead drawn step by step, straight from the path's steps.
 */
import type { PathItem, StrokeStyle } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { hatchLines } from "@quorvel/annotations/geometry/paths/hatchLines";
import { pathBounds } from "@quorvel/annotations/geometry/paths/path";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import { cssColour, isTransparent } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { matrixScale } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { inflateRect, transformRect } from "@quorvel/core/geometry/rect";
import { type BackdropPainter, type CanvasContext, drawApart, paintBackdrop } from "./canvas";

export function paintPath(
  context: CanvasContext,
  item: PathItem,
  matrix: Matrix,
  backdrop: BackdropPainter | null | undefined,
): void {
  const { fill, stroke, hatch, fillRule } = item;
  const isFilled = !isTransparent(fill);
  const isStroked = stroke !== null && !isTransparent(stroke.colour);
  const isHatched = hatch !== undefined && !isTransparent(hatch.colour);
  if (item.path.length === 0 || !(isFilled || isStroked || isHatched)) return;

  const path = canvasPath(item.path);
  if (item.blend === "multiply" && backdrop) {
    paintBackdrop(context, backdrop, () => {
      // A stroke reaches outside the path, so it needs the wider clip. Fill and hatch stay inside,
      // where the path itself is enough.
      if (isStroked) return clipToStroke(context, item.path, stroke, matrix);
      context.setTransform(...matrix);
      context.clip(path, fillRule);
    });
  }
  context.globalAlpha = clamp(item.opacity, 0, 1);
  context.globalCompositeOperation = item.blend === "multiply" ? "multiply" : "source-over";
  context.setTransform(...matrix);
  if (isFilled) {
    context.fillStyle = cssColour(fill!);
    context.fill(path, fillRule);
  }
  if (isHatched) {
    const { pattern, spacing, angle, width, colour } = hatch;
    const bounds = pathBounds(item.path);
    // Lines centred just outside the bounds still reach in by half their width, so the bounds grow
    // by that much.
    const lines = bounds ? hatchLines(inflateRect(bounds, width / 2), pattern, spacing, angle) : [];
    drawApart(context, () => {
      context.clip(path, fillRule);
      strokePath(context, canvasPath(lines), { colour, width, dashes: null, cap: "butt", join: "miter" }, matrix);
    });
  }
  if (!isStroked) return;
  // Where two pieces overlap, paint would be laid twice: at opacity 0.5 the joint would cover
  // 0.75. Multiplying would darken it too.
  const isOpaque = item.opacity >= 1 && stroke.colour.a >= 1 && item.blend !== "multiply";
  if (isOpaque && isTangled(item.path, stroke, matrix)) strokeInPieces(context, item.path, stroke, matrix);
  else strokePath(context, path, stroke, matrix);
}

/** In canvas pixels. Of a longer line, the browser takes many seconds to find out where it crosses itself. */
const LONGEST_IN_ONE = 1_000_000;
/**
 * Paths with fewer steps than this are stroked in one, however long they are.
 */
const FEWEST_STEPS = 1000;

function isTangled(path: readonly PathOp[], { width }: StrokeStyle, matrix: Matrix): boolean {
  const scale = matrixScale(matrix);
  if (path.length < FEWEST_STEPS || width * scale <= 1) return false; // a hairline is painted without such a search
  let length = 0;
  let from: { readonly x: number; readonly y: number } | null = null;
  for (const step of path) {
    if (step.op === "Z") continue;
    // A curve counts as the straight line between its ends, and closing lines aren't counted, so
    // this is an estimate on the low side.
    if (from && step.op !== "M") length += Math.hypot(step.x - from.x, step.y - from.y);
    from = step;
  }
  // The length is in the path's own units: 400,000 of them at scale 3 make 1,200,000 pixels, which
  // is over the limit.
  return length * scale > LONGEST_IN_ONE;
}

/** The pieces overlap, which only an opaque line doesn't show. */
function strokeInPieces(context: CanvasContext, path: readonly PathOp[], stroke: StrokeStyle, matrix: Matrix): void {
  styleStroke(context, stroke, matrix);
  // Lines stroked one by one have no joins, so round caps fill the corners instead. This must
  // follow `styleStroke`, which sets the item's own cap.
  if (stroke.join === "round") context.lineCap = "round";
  let start = { x: 0, y: 0 };
  let from = start;
  for (const step of path) {
    // Closing draws back to where the figure began, and the next step goes on from there.
    const to = step.op === "Z" ? start : step;
    if (step.op === "M") start = step;
    else {
      context.beginPath();
      context.moveTo(from.x, from.y);
      if (step.op === "C") context.bezierCurveTo(step.x1, step.y1, step.x2, step.y2, step.x, step.y);
      else context.lineTo(to.x, to.y);
      context.stroke();
    }
    from = to;
  }
}

function strokePath(context: CanvasContext, path: Path2D, stroke: StrokeStyle, matrix: Matrix): void {
  styleStroke(context, stroke, matrix);
  context.stroke(path);
}

function styleStroke(context: CanvasContext, stroke: StrokeStyle, matrix: Matrix): void {
  // At scale 2 a width of 0 becomes 0.5 units, which the transform turns into one pixel.
  context.lineWidth = stroke.width > 0 ? stroke.width : 1 / matrixScale(matrix); // a hairline is one pixel wide
  context.strokeStyle = cssColour(stroke.colour);
  context.lineCap = stroke.cap;
  context.lineJoin = stroke.join;
  // Dashes that are all zero count as none. The empty list also ends a pattern set by an earlier
  // stroke.
  context.setLineDash(stroke.dashes?.some((length) => length > 0) ? [...stroke.dashes] : []);
}

/** Clips to whole pixels that hold the path with its stroke and the tips of its corners. */
function clipToStroke(context: CanvasContext, path: readonly PathOp[], stroke: StrokeStyle, matrix: Matrix): void {
  const bounds = pathBounds(path);
  if (!bounds) return;
  const drawn = transformRect(matrix, bounds);
  // A width of 4 at scale 2 gives 8 / 2 * 1.5 + 1 = 7 pixels on each side.
  const reach = (Math.max(stroke.width * matrixScale(matrix), 1) / 2) * 1.5 + 1;
  const clip = new Path2D();
  // The extra pixel makes up for rounding the origin down. With x from 10.4 to 20.4 and a reach of
  // 7, the clip starts at 3 and is 25 wide: it ends at 28, past the needed 27.4, where 24 would
  // end at 27.
  clip.rect(
    Math.floor(drawn.x1 - reach),
    Math.floor(drawn.y1 - reach),
    Math.ceil(drawn.x2 - drawn.x1 + 2 * reach) + 1,
    Math.ceil(drawn.y2 - drawn.y1 + 2 * reach) + 1,
  );
  // The rectangle is in canvas pixels already, so no transform may apply to it. `paintPath` sets
  // its matrix again before it paints.
  context.resetTransform();
  context.clip(clip);
}

function canvasPath(path: readonly PathOp[]): Path2D {
  const traced = new Path2D();
  for (const step of path) {
    switch (step.op) {
      case "M":
        traced.moveTo(step.x, step.y);
        break;
      case "L":
        traced.lineTo(step.x, step.y);
        break;
      case "C":
        traced.bezierCurveTo(step.x1, step.y1, step.x2, step.y2, step.x, step.y);
        break;
      case "Z":
        traced.closePath();
    }
  }
  return traced;
}

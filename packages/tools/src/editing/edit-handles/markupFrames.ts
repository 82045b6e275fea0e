import { isAxisAlignedRectangle } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { handlePointsOf } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** The box by whose corners a markup is resized. */
export interface MarkupFrame {
  readonly box: Rect;
  readonly rotation: number;
  /** A markup that is made of points is transformed with its frame; others take the new box as theirs. */
  readonly mode: "box" | "transform";
}

export function isCalloutText(markup: Annotation): boolean {
  return markup.type === "freetext" && markup.kind === "callout" && markup.callout !== null;
}

export function isPictureStamp(markup: Annotation): boolean {
  return markup.type === "stamp" && markup.image !== null;
}

/** Null for markups that are reshaped by their vertices. */
export function boxFrameOf(markup: Annotation): MarkupFrame | null {
  if (isCalloutText(markup)) return null;
  switch (markup.type) {
    case "square":
    case "circle":
    case "stamp":
    case "caret":
    case "freetext":
      return { box: markup.box, rotation: markup.rotation, mode: "box" };
    case "ink":
      return frameAround(markup.strokes.flat());
    case "polygon":
      // A turned one would be sheared by its frame: its corners keep it a rectangle.
      return markup.shape === "rectangle" && isAxisAlignedRectangle(markup.points) ? frameAround(markup.points) : null;
    default:
      return null;
  }
}

/** The frame by which a whole path is scaled; null for one without room in it. */
export function pathFrameOf(markup: Annotation): MarkupFrame | null {
  const isPath = markup.type === "polyline" || (markup.type === "polygon" && markup.shape !== "rectangle");
  const frame = isPath && markup.points.length >= 2 ? frameAround(markup.points) : null;
  return frame && rectWidth(frame.box) >= 1 && rectHeight(frame.box) >= 1 ? frame : null;
}

/** The frame about whose centre a markup is turned. */
export function turnFrameOf(markup: Annotation): MarkupFrame | null {
  return boxFrameOf(markup) ?? frameAround(handlePointsOf(markup));
}

function frameAround(points: readonly Point[]): MarkupFrame | null {
  return points.length > 0 ? { box: rectFromPoints(points), rotation: 0, mode: "transform" } : null;
}

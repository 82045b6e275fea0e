import { rectAbout } from "@quorvel/annotations/geometry/bounds";
import { type PageRotation, type Rect, rectCentre, rectHeight, rectWidth, rotatedSize } from "@quorvel/core/geometry";

/** The box that covers the rectangle once it is turned upright in the view. */
export function turnedBox(rect: Rect, rotation: PageRotation): Rect {
  if (rotation % 180 === 0) return rect;
  const { width, height } = rotatedSize({ width: rectWidth(rect), height: rectHeight(rect) }, rotation);
  return rectAbout(rectCentre(rect), width, height);
}

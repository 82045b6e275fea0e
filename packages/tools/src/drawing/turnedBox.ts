import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import type { PageGeometry, PageRotation, PageView, Rect } from "@quorvel/core/geometry/geometry";
import { rotatedSize, viewToPageMatrix } from "@quorvel/core/geometry/page";
import { keepRectInside, rectCentre, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";

/** The box that covers the rectangle once it is turned upright in the view. */
export function turnedBox(rect: Rect, rotation: PageRotation): Rect {
  if (rotation % 180 === 0) return rect;
  const { width, height } = rotatedSize({ width: rectWidth(rect), height: rectHeight(rect) }, rotation);
  return rectAbout(rectCentre(rect), width, height);
}

/** A box of the view as one of the page, moved into the crop box. */
export function boxOnPage(shown: Rect, view: PageView, geometry: PageGeometry | null): Rect {
  const box = transformRect(viewToPageMatrix(view), shown);
  return geometry ? keepRectInside(box, geometry.cropBox) : box;
}

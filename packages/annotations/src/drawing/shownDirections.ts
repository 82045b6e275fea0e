import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { turnPoint } from "@quorvel/core/geometry/page";
import { rectCentre, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { rectAbout } from "../geometry/bounds/boxKinds";

// A page may be shown turned. What is to stand upright there is laid out as the reader sees it, about the page's origin.

/** A point or a step as the reader sees it, x to the right and y up, on the page. */
export const onPage = turnPoint;

/** A point or a step of the page as the reader sees it. */
export function asShown(point: Point, viewRotation: PageRotation): Point {
  return onPage(point, viewRotation === 90 ? 270 : viewRotation === 270 ? 90 : viewRotation);
}

export function rectAsShown({ x1, y1, x2, y2 }: Rect, viewRotation: PageRotation): Rect {
  return rectFromPoints([asShown({ x: x1, y: y1 }, viewRotation), asShown({ x: x2, y: y2 }, viewRotation)]);
}

/** The box on the page that fills a box of the reader's once it is turned by the rotation about its centre. */
export function uprightBox(box: Rect, viewRotation: PageRotation): Rect {
  return viewRotation === 0 ? box : rectAbout(onPage(rectCentre(box), viewRotation), rectWidth(box), rectHeight(box));
}

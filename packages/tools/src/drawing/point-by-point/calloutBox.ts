import {
  type PageGeometry,
  type PageView,
  type Point,
  pageToView,
  type Rect,
  rectContainsPoint,
  rectCorners,
  type Size,
  segmentsIntersect,
} from "@quorvel/core/geometry";
import { boxOnPage } from "../turnedBox";

/** View pixels: the leader ends beside the box, not in it. */
const GAP = 0.001;

/** The place of a callout's text beside the end of its leader, clear of the leader where possible; sized in view pixels. */
export function calloutBoxAt(leader: readonly Point[], size: Size, view: PageView, page: PageGeometry): Rect {
  const boxes = boxesBeside(pageToView(view, leader[leader.length - 1]), size).map((box) => boxOnPage(box, view, page));
  return boxes.find((box) => !touchesLeader(box, leader)) ?? boxes[0];
}

/** To the right, to the left, above and below, in view pixels. */
function boxesBeside({ x, y }: Point, { width, height }: Size): Rect[] {
  const level = { y1: y - height / 2, y2: y + height / 2 };
  const upright = { x1: x - width / 2, x2: x + width / 2 };
  return [
    { x1: x + GAP, x2: x + GAP + width, ...level },
    { x1: x - GAP - width, x2: x - GAP, ...level },
    { ...upright, y1: y - GAP - height, y2: y - GAP },
    { ...upright, y1: y + GAP, y2: y + GAP + height },
  ];
}

function touchesLeader(box: Rect, leader: readonly Point[]): boolean {
  const corners = rectCorners(box);
  const crosses = (from: Point, to: Point) =>
    corners.some((corner, index) => segmentsIntersect(from, to, corner, corners[(index + 1) % 4]));
  return leader.some(
    (point, index) => rectContainsPoint(box, point) || (index > 0 && crosses(leader[index - 1], point)),
  );
}

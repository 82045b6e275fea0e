/** Picture files that people bring and take away. */
import type { Matrix, Rect, Size } from "@quorvel/core/geometry/geometry";
import { fitIntoRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** Places a picture in a box so that it is upright for those who see the page turned by these degrees. */
export function uprightPicture(box: Rect, size: Size, pageRotation: number): Matrix {
  const isSideways = pageRotation % 180 !== 0;
  const { x1, y1, x2, y2 } = fitIntoRect(box, isSideways ? { width: size.height, height: size.width } : size);
  const [width, height] = [x2 - x1, y2 - y1];
  switch (pageRotation) {
    case 90:
      return [0, height, -width, 0, x2, y1];
    case 180:
      return [-width, 0, 0, -height, x2, y2];
    case 270:
      return [0, -height, width, 0, x1, y2];
    default:
      return [width, 0, 0, height, x1, y1];
  }
}

const LONGEST_NAME = 120;

/** "Plan - sheet 2 - image 1.png"; both numbers are counted from 0 here. */
export function pictureFileName(drawing: string, page: PageIndex, picture: number, extension: string): string {
  const name = drawing
    .replace(/\.pdf$/i, "")
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, LONGEST_NAME);
  return `${name || "Drawing"} - sheet ${page + 1} - image ${picture + 1}.${extension}`;
}

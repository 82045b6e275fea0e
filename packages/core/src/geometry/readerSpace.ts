import type { Matrix, PageGeometry, PageRotation, Point, Rect, Size } from "./geometry";
import { composeMatrices, invertMatrix, transformPoint } from "./matrix";
import { makePageView, pageToViewMatrix, viewSize } from "./page";
import { rectFromTwoPoints, transformRect } from "./rect";

/**
 * A sheet as people have it before them: upright, x to the right and y upwards, from the lower left corner of what is
 * shown, in points of real paper. `width` and `height` are its size.
 */
export interface ReaderSpace extends Size {
  /** The counter-clockwise turn on the page of what stands upright here, as markups have it in `rotation`. */
  readonly turn: PageRotation;
  /** Points of paper for each unit of the page, in which it stores pens and letters. */
  readonly userUnit: number;
  readonly toPage: Matrix;
  readonly fromPage: Matrix;
}

/** What decides how a page is shown. */
export type ShownPage = Pick<PageGeometry, "cropBox" | "rotation" | "userUnit">;

/** `viewerRotation` is how far the person has turned the view, for what is put under their eyes. */
export function readerSpace(page: ShownPage, viewerRotation = 0): ReaderSpace {
  const view = makePageView(page, { zoom: page.userUnit, viewerRotation });
  const { width, height } = viewSize(view);
  const fromPage = composeMatrices(pageToViewMatrix(view), [1, 0, 0, -1, 0, height]);
  return { width, height, turn: view.rotation, userUnit: page.userUnit, fromPage, toPage: invertMatrix(fromPage) };
}

/** The part of the page, of this size on paper, that hangs from a point of the page by its upper left corner. */
export function hangingRect({ fromPage, toPage }: ReaderSpace, point: Point, { width, height }: Size): Rect {
  const { x, y } = transformPoint(fromPage, point);
  return transformRect(toPage, { x1: x, y1: y - height, x2: x + width, y2: y });
}

/** The part of one sheet that lies where `rect` lies on another one. */
export function sameRectOn(to: ReaderSpace, from: ReaderSpace, { x1, y1, x2, y2 }: Rect): Rect {
  const matrix = composeMatrices(from.fromPage, to.toPage);
  return rectFromTwoPoints(transformPoint(matrix, { x: x1, y: y1 }), transformPoint(matrix, { x: x2, y: y2 }));
}

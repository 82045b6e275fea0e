import type { Matrix, PageGeometry, PageRotation, Point, Rect, Size } from "./geometry";
import { composeMatrices, invertMatrix, transformPoint } from "./matrix";
import { makePageView, pageToViewMatrix, viewSize } from "./page";
import { moveRect, rectCentre, transformRect } from "./rect";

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

/**
 * The parts of one sheet that may hold what `rect` holds on another one, the likelier first. Sheets of all sizes have their
 * title blocks as far from the nearest corner; on prints of another size everything is larger or smaller.
 */
export function sameRectsOn(to: ReaderSpace, from: ReaderSpace, rect: Rect): readonly Rect[] {
  const seen = transformRect(from.fromPage, rect);
  const { x, y } = rectCentre(seen);
  const fromCorner = moveRect(
    seen,
    x > from.width / 2 ? to.width - from.width : 0,
    y > from.height / 2 ? to.height - from.height : 0,
  );
  const printed = transformRect([to.width / from.width, 0, 0, to.height / from.height, 0, 0], seen);
  return [fromCorner, printed].map((part) => transformRect(to.toPage, part));
}

/*
 * Turns a page's crop box, rotation and zoom into the transformation between page space and view
 * pixels. `makePageGeometry` checks and orders a page's values, `makePageView` adds zoom, offsets
 * and the viewer's rotation, and the matrices are built from that view alone. The switches have no
 * default: they rely on a rotation already folded to 0, 90, 180 or 270. No matrix is kept, so
 * `pageToView` and `viewToPage` build one for each point.
 */
import type { Matrix, PageGeometry, PageRotation, PageView, Point, Rect, Size } from "./geometry";
import { composeMatrices, invertMatrix, transformPoint } from "./matrix";
import { normaliseDegrees } from "./numbers";
import { rectFromCoords, rectFromTwoPoints, rectHeight, rectWidth } from "./rect";

/**
 * A missing rotation counts as 0. The cast holds because a multiple of 90 folded into [0, 360) can
 * only be one of the four values: -90 gives 270, 450 gives 90.
 */
export function normaliseRotation(degrees?: number | null): PageRotation {
  const value = degrees ?? 0;
  if (!Number.isFinite(value) || value % 90 !== 0) {
    throw new RangeError(`rotation must be a multiple of 90, got ${degrees}`);
  }
  return normaliseDegrees(value) as PageRotation;
}

/** The rotation that a file gives a page or a field: readers take one that isn't by quarter turns for none. */
export function writtenRotation(degrees = 0): PageRotation {
  // NaN and infinite values leave NaN as the remainder, so they give 0 too and never reach the
  // throw.
  return degrees % 90 === 0 ? normaliseRotation(degrees) : 0;
}

/** The quarter turn that is nearest to an angle. */
export function nearestQuarter(degrees: number): PageRotation {
  // Halves round upwards: 45 gives 90, but -45 gives 0. 350 rounds to 360 and folds to 0.
  return normaliseDegrees(90 * Math.round(degrees / 90)) as PageRotation;
}

export function addRotations(a?: number | null, b?: number | null): PageRotation {
  return normaliseRotation(normaliseRotation(a) + normaliseRotation(b));
}

export function rotatedSize({ width, height }: Size, rotation: PageRotation): Size {
  return rotation === 90 || rotation === 270 ? { width: height, height: width } : { width, height };
}

/** Counter-clockwise about the origin, without the rounding errors of sines and cosines. */
export function turnPoint({ x, y }: Point, rotation: PageRotation): Point {
  // This runs against a page's clockwise `rotation`: with y upwards, 90 takes (1, 0) to (0, 1).
  switch (rotation) {
    case 0:
      return { x, y };
    case 90:
      return { x: -y, y: x };
    case 180:
      return { x: -x, y: -y };
    case 270:
      return { x: y, y: -x };
  }
}

/** As `turnPoint`. */
export function turnRect({ x1, y1, x2, y2 }: Rect, rotation: PageRotation): Rect {
  // Two opposite corners are enough, as a quarter turn keeps the sides parallel to the axes. Which
  // of them is the lower left may change.
  return rectFromTwoPoints(turnPoint({ x: x1, y: y1 }, rotation), turnPoint({ x: x2, y: y2 }, rotation));
}

export interface PageGeometryOptions {
  readonly cropBox?: Rect;
  readonly rotation?: number | null;
  readonly userUnit?: number;
  readonly bleedBox?: Rect;
  readonly trimBox?: Rect;
  readonly artBox?: Rect;
}

export function makePageGeometry(index: number, mediaBox: Rect, options: PageGeometryOptions = {}): PageGeometry {
  const { cropBox, rotation, userUnit = 1, bleedBox, trimBox, artBox } = options;
  // Written as a negation so that NaN is refused as well; the same goes for `zoom` below.
  if (!(userUnit > 0)) throw new RangeError(`userUnit must be positive, got ${userUnit}`);
  // Without a crop box the media box serves. The other boxes get no key at all when they are
  // missing, rather than one holding `undefined`.
  return {
    index,
    mediaBox: normaliseRect(mediaBox),
    cropBox: normaliseRect(cropBox ?? mediaBox),
    rotation: normaliseRotation(rotation),
    userUnit,
    ...(bleedBox && { bleedBox: normaliseRect(bleedBox) }),
    ...(trimBox && { trimBox: normaliseRect(trimBox) }),
    ...(artBox && { artBox: normaliseRect(artBox) }),
  };
}

function normaliseRect({ x1, y1, x2, y2 }: Rect): Rect {
  return rectFromCoords(x1, y1, x2, y2);
}

/** The crop box's size before the page is turned. */
export function pageSize({ cropBox }: PageGeometry): Size {
  return { width: rectWidth(cropBox), height: rectHeight(cropBox) };
}

export interface PageViewOptions {
  readonly zoom: number;
  readonly viewerRotation?: number;
  readonly offsetX?: number;
  readonly offsetY?: number;
}

export function makePageView(geometry: Pick<PageGeometry, "cropBox" | "rotation">, options: PageViewOptions): PageView {
  const { zoom, viewerRotation = 0, offsetX = 0, offsetY = 0 } = options;
  if (!(zoom > 0)) throw new RangeError(`zoom must be positive, got ${zoom}`);
  const { x1, y1, x2, y2 } = geometry.cropBox;
  return { box: [x1, y1, x2, y2], rotation: addRotations(geometry.rotation, viewerRotation), zoom, offsetX, offsetY };
}

/** The shown page's size in view pixels. */
export function viewSize(view: PageView): Size {
  const { width, height } = rotatedSize(boxSize(view), view.rotation);
  return { width: width * view.zoom, height: height * view.zoom };
}

function boxSize({ box: [x1, y1, x2, y2] }: PageView): Size {
  // `abs` here, like `min` and `max` in `pageToViewMatrix`, lets a view's box name its corners in
  // either order.
  return { width: Math.abs(x2 - x1), height: Math.abs(y2 - y1) };
}

/** From page space to view pixels, whose y runs downwards. */
export function pageToViewMatrix(view: PageView): Matrix {
  // The order matters: first y is flipped and the box's top left corner moved to the origin, then
  // the page is turned, then zoomed and shifted. Offsets come last, so zoom doesn't multiply them.
  // For the box 10, 20, 210, 120 turned by 90 at zoom 2 with offset (3, 7), (10, 120) goes to (0,
  // 0), (100, 0) and (203, 7).
  const [x1, y1, x2, y2] = view.box;
  return composeMatrices([1, 0, 0, -1, -Math.min(x1, x2), Math.max(y1, y2)], turnMatrix(view.rotation, boxSize(view)), [
    view.zoom,
    0,
    0,
    view.zoom,
    view.offsetX,
    view.offsetY,
  ]);
}

/** A clockwise turn on screen that keeps the turned page right of and below the origin. */
function turnMatrix(rotation: PageRotation, { width, height }: Size): Matrix {
  // `width` and `height` are those before the turn. At 90, (x, y) goes to (height - y, x), and
  // adding `height` keeps x from going negative.
  switch (rotation) {
    case 0:
      return [1, 0, 0, 1, 0, 0];
    case 90:
      return [0, 1, -1, 0, height, 0];
    case 180:
      return [-1, 0, 0, -1, width, height];
    case 270:
      return [0, -1, 1, 0, 0, width];
  }
}

export function viewToPageMatrix(view: PageView): Matrix {
  // The determinant is minus the zoom squared, so a view with zoom 0 would throw
  // `SingularMatrixError`.
  return invertMatrix(pageToViewMatrix(view));
}

export function pageToView(view: PageView, p: Point): Point {
  return transformPoint(pageToViewMatrix(view), p);
}

export function viewToPage(view: PageView, p: Point): Point {
  return transformPoint(viewToPageMatrix(view), p);
}

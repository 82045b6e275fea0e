/**
 * Page space is PDF user space: x to the right, y upwards, in points (1/72 inch) before the page's user unit.
 * Every record here is an immutable value: no function of this folder changes its arguments.
 */

export interface Point {
  readonly x: number;
  readonly y: number;
}

/** Always normalised: x1 <= x2 and y1 <= y2. */
export interface Rect {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

/** Corners in ring order: bottom left, bottom right, top right, top left. PDF's QuadPoints order differs: see `quadToQuadPoints`. */
export type Quad = readonly [Point, Point, Point, Point];

/** A PDF transformation [a, b, c, d, e, f]: a point maps to (a·x + c·y + e, b·x + d·y + f). */
export type Matrix = readonly [number, number, number, number, number, number];

/** Degrees clockwise, as in a page's Rotate entry. */
export type PageRotation = 0 | 90 | 180 | 270;

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** Channels are whole numbers from 0 to 255, alpha runs from 0 to 1. */
export interface Colour {
  readonly r: number;
  readonly g: number;
  readonly b: number;
  readonly a: number;
}

export interface PageGeometry {
  /** Counted from 0. */
  readonly index: number;
  readonly mediaBox: Rect;
  readonly cropBox: Rect;
  readonly rotation: PageRotation;
  readonly userUnit: number;
  readonly bleedBox?: Rect;
  readonly trimBox?: Rect;
  readonly artBox?: Rect;
}

/** How a page is shown: offsets are view pixels, `zoom` is view pixels per page unit. */
export interface PageView {
  /** The crop box as x1, y1, x2, y2. */
  readonly box: readonly [number, number, number, number];
  /** The page's own rotation plus the viewer's. */
  readonly rotation: PageRotation;
  readonly zoom: number;
  readonly offsetX: number;
  readonly offsetY: number;
}

export interface Modifiers {
  readonly shift: boolean;
  readonly ctrl: boolean;
  readonly alt: boolean;
  readonly meta: boolean;
}

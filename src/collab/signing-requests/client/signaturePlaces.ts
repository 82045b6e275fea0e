import { type Refusal, refuse } from "@app/model/refusal";
import type { PageGeometry, PageView, Rect } from "@quorvel/core/geometry/geometry";
import { makePageView, pageToViewMatrix, viewSize, viewToPageMatrix } from "@quorvel/core/geometry/page";
import { rectContainsRect, rectFromCoords, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { SignaturePlace } from "./signingRequests";

/** In points, as the sheet is seen. */
const GAP = 6;
const MARGIN = 36;
const USUAL_WIDTH = 180;
const USUAL_HEIGHT = 48;
const LEAST_WIDTH = 8;
const LEAST_HEIGHT = 4;

const hundredths = (value: number) => Math.round(value * 100) / 100;

function rounded({ x1, y1, x2, y2 }: Rect): Rect {
  return { x1: hundredths(x1), y1: hundredths(y1), x2: hundredths(x2), y2: hundredths(y2) };
}

const asSeen = (page: PageGeometry) => makePageView(page, { zoom: page.userUnit });

/** `userUnit` is how many points of paper a unit of the page has. */
export function isTooSmallToSign(rect: Rect, userUnit: number): boolean {
  return rectWidth(rect) * userUnit < LEAST_WIDTH || rectHeight(rect) * userUnit < LEAST_HEIGHT;
}

export function signaturePlaceText(place: SignaturePlace | null): string {
  if (!place) return "Last sheet, bottom right";
  const [x1, y1, x2, y2] = [place.rect.x1, place.rect.y1, place.rect.x2, place.rect.y2].map(
    (value) => Math.round(value * 10) / 10,
  );
  return `Page ${place.page + 1}, box ${x1}, ${y1} to ${x2}, ${y2} pt`;
}

/** The same place of another drawing: on the page of that number, or its last one, and as large in proportion. */
export function carryPlace(
  { page, rect }: SignaturePlace,
  from: readonly PageGeometry[],
  to: readonly PageGeometry[],
): SignaturePlace {
  const target = Math.min(page, to.length - 1);
  const [old, next] = [asSeen(from[page]!), asSeen(to[target]!)];
  const [oldSize, nextSize] = [viewSize(old), viewSize(next)];
  const [wider, higher] = [nextSize.width / oldSize.width, nextSize.height / oldSize.height];
  const { x1, y1, x2, y2 } = transformRect(pageToViewMatrix(old), rect);
  const seen = { x1: x1 * wider, y1: y1 * higher, x2: x2 * wider, y2: y2 * higher };
  return { page: target, rect: rounded(transformRect(viewToPageMatrix(next), seen)) };
}

/**
 * The boxes of so many signers: the first where the place says, or at the bottom right of the last sheet, and the others
 * beside it, column by column. A refusal when the sheet isn't there, or has no room for them.
 */
export function layOutPlaces(
  pages: readonly PageGeometry[],
  place: SignaturePlace | null,
  count: number,
): { readonly ok: true; readonly places: readonly SignaturePlace[] } | Refusal {
  if (pages.length === 0) return refuse("The file has no sheets");
  const page = place?.page ?? pages.length - 1;
  if (!pages[page]) return refuse(`The file has no sheet ${page + 1} (it has ${pages.length})`);
  const view = asSeen(pages[page]);
  const first = place ? transformRect(pageToViewMatrix(view), place.rect) : bottomRight(view);
  const boxes = [first, ...boxesBeside(first, view)].slice(0, count);
  if (boxes.length < count) return refuse(`Sheet ${page + 1} has no room for the boxes of ${count} signers`);
  const toPage = viewToPageMatrix(view);
  return { ok: true, places: boxes.map((box) => ({ page, rect: rounded(transformRect(toPage, box)) })) };
}

/** Smaller sheets get smaller margins and boxes. */
function bottomRight(view: PageView): Rect {
  const { width, height } = viewSize(view);
  const [marginX, marginY] = [Math.min(MARGIN, width / 6), Math.min(MARGIN, height / 6)];
  const [x2, y2] = [width - marginX, height - marginY];
  return { x1: Math.max(marginX, x2 - USUAL_WIDTH), y1: Math.max(marginY, y2 - USUAL_HEIGHT), x2, y2 };
}

/** Upwards from the first box, then below it; then the same in the columns on its left, and in those on its right. */
function* boxesBeside(first: Rect, view: PageView): Generator<Rect> {
  const { width, height } = viewSize(view);
  const room = {
    x1: Math.min(MARGIN, width / 6) - 0.01,
    y1: Math.min(MARGIN, height / 6) - 0.01,
    x2: width - Math.min(MARGIN, width / 6) + 0.01,
    y2: height - Math.min(MARGIN, height / 6) + 0.01,
  };
  const [stepX, stepY] = [rectWidth(first) + GAP, rectHeight(first) + GAP];
  const [columns, rows] = [Math.ceil(width / stepX), Math.ceil(height / stepY)];
  for (const column of outwards(columns)) {
    for (const row of outwards(rows)) {
      const [right, down] = [column * stepX, row * stepY];
      const box = { x1: first.x1 + right, y1: first.y1 + down, x2: first.x2 + right, y2: first.y2 + down };
      if ((column !== 0 || row !== 0) && rectContainsRect(room, box)) yield box;
    }
  }
}

/** 0, -1, -2 … and then 1, 2 … */
function outwards(most: number): readonly number[] {
  const steps = Array.from({ length: most }, (_, index) => index + 1);
  return [0, ...steps.map((step) => -step), ...steps];
}

/** A place as people type it. */
export interface TypedPlace {
  readonly page: string;
  readonly left: string;
  readonly bottom: string;
  readonly right: string;
  readonly top: string;
}

export function readTypedPlace(
  typed: TypedPlace,
  pageCount: number,
): { readonly ok: true; readonly place: SignaturePlace } | Refusal {
  const texts = [typed.page, typed.left, typed.bottom, typed.right, typed.top];
  const [page, left, bottom, right, top] = texts.map((text) => (text.trim() ? Number(text) : Number.NaN));
  if (![page, left, bottom, right, top].every(Number.isFinite)) {
    return refuse("Fill in the page and the four sides, as numbers.");
  }
  if (!Number.isInteger(page) || page! < 1) return refuse("The page must be a whole number from 1.");
  if (page! > pageCount) return refuse(`This file has ${pageCount} ${pageCount === 1 ? "sheet" : "sheets"}.`);
  if (right! - left! < LEAST_WIDTH || top! - bottom! < LEAST_HEIGHT) {
    return refuse("The box is too small: at least 8 by 4 pt.");
  }
  return { ok: true, place: { page: page! - 1, rect: rounded(rectFromCoords(left!, bottom!, right!, top!)) } };
}

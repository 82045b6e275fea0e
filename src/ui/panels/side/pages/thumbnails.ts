import { thumbVersion, useThumbVersion } from "@app/adapter/view/page-pictures/thumbMarks";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type RefObject, useEffect, useLayoutEffect } from "react";
import { LookOrderQueue } from "./lookOrderQueue";

/** What a picture was drawn from: the drawing as shown, by its number, its version, the width, and the markups' version. */
type Origin = readonly [shown: number, version: number, width: number, markups: number];

interface Thumbnail {
  readonly canvas: HTMLCanvasElement;
  readonly from: Origin;
}

/** Some 500 KB each, with the page that new markups are drawn over. */
const MAX_KEPT = 120;
/** A picture that is there already waits for changes to settle. */
const SETTLE_MS = 160;

const queue = new LookOrderQueue();

/**
 * By the page's own name, the one used last at the end. So a picture goes along when its page moves, is there at once when
 * one scrolls or comes back to the drawing, and never shows on another page.
 */
const kept = new Map<string, Thumbnail>();

function keep(pageId: string, thumbnail: Thumbnail): void {
  kept.delete(pageId);
  kept.set(pageId, thumbnail);
  for (const [id, { canvas }] of kept) {
    if (kept.size <= MAX_KEPT) break;
    if (!canvas.isConnected) kept.delete(id);
  }
}

/** The pictures outlive the drawings, which are too big to be held by them. */
const shownNumbers = new WeakMap<object, number>();
let shownCount = 0;

function numberOf(shown: object): number {
  const number = shownNumbers.get(shown) ?? ++shownCount;
  shownNumbers.set(shown, number);
  return number;
}

export interface ThumbnailRequest {
  readonly pageId: string;
  readonly page: PageNumber;
  /** Pixels of the picture to ask for. */
  readonly width: number;
  /** Near enough to be looked at soon. */
  readonly isNear: boolean;
  /** The drawing as it is shown now: another one after each change of its pages. Null while nothing can be drawn. */
  readonly shown: object | null;
  /** Grows with every change of a page that is shown in place. */
  readonly version: number;
}

/** Puts the page's picture into the element, and keeps it true. */
export function useThumbnail(
  place: RefObject<HTMLElement | null>,
  { pageId, page, width, isNear, shown, version }: ThumbnailRequest,
): void {
  const markupVersion = useThumbVersion(page);
  useLayoutEffect(() => {
    const thumbnail = kept.get(pageId);
    const element = place.current!;
    if (thumbnail) {
      keep(pageId, thumbnail);
      element.replaceChildren(thumbnail.canvas);
    }
    return () => element.replaceChildren();
  }, [place, pageId]);

  useEffect(() => {
    const element = place.current;
    if (!element || !shown || !isNear) return;
    const from: Origin = [numberOf(shown), version, width, markupVersion];
    const now = kept.get(pageId);
    if (now && isSameList(now.from, from)) return;
    const draw = () => inTurn(pageId, () => drawThumbnail(element, { pageId, page, width, from }));
    if (!now) return queue.add({ element, draw });
    let takeBack = () => {};
    const timer = setTimeout(() => {
      takeBack = queue.add({ element, draw });
    }, SETTLE_MS);
    return () => {
      clearTimeout(timer);
      takeBack();
    };
  }, [place, pageId, page, width, isNear, shown, version, markupVersion]);
}

/** Draws a page's picture before the page is shown, unless there is one that is still true. */
export async function drawThumbnailAhead({ pageId, page, width, shown, version }: Omit<ThumbnailRequest, "isNear">) {
  if (!shown || drawing.has(pageId)) return;
  const now = kept.get(pageId)?.from;
  const [, , shownWidth = width] = now ?? []; // the panel has shown it in its own width
  const from: Origin = [numberOf(shown), version, shownWidth, thumbVersion(page)];
  if (now && isSameList(now, from)) return;
  await inTurn(pageId, () => drawThumbnail(null, { pageId, page, width: shownWidth, from }));
}

const drawing = new Map<string, Promise<void>>();

/** An earlier picture of the same page must not be finished after a later one. */
async function inTurn(pageId: string, draw: () => Promise<void>): Promise<void> {
  const before = drawing.get(pageId);
  const work = (async () => {
    await before;
    await draw();
  })();
  drawing.set(pageId, work);
  await work;
  if (drawing.get(pageId) === work) drawing.delete(pageId);
}

async function drawThumbnail(
  element: HTMLElement | null,
  { pageId, page, width, from }: Pick<ThumbnailRequest, "pageId" | "page" | "width"> & Pick<Thumbnail, "from">,
): Promise<void> {
  const isThere = () => frontDrawing()?.pageIds[page - 1] === pageId;
  if (!isThere()) return;
  const before = kept.get(pageId);
  const canvas = before?.canvas ?? document.createElement("canvas");
  // The page itself is the same one while only its markups or nothing at all changed.
  const reusePage = before !== undefined && isSameList(before.from.slice(0, 3), from.slice(0, 3));
  try {
    await engineInFront().renderThumbnail(page, canvas, width, { markups: true, reusePage });
  } catch (error) {
    if (!isThere()) return; // the drawing was left meanwhile
    // The sheet stays blank: its name still leads to it, and the drawing itself tells what is wrong with the page.
    console.warn(`The thumbnail of page ${page} can't be drawn:`, error);
    kept.delete(pageId);
    canvas.remove();
    return;
  }
  keep(pageId, { canvas, from });
  if (element?.isConnected && element.dataset.pageId === pageId && canvas.parentElement !== element) {
    element.replaceChildren(canvas);
  }
}

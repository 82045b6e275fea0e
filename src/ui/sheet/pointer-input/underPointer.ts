import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { LinkRecord } from "@quorvel/core/links/linkRecord";
import { isOverText } from "@quorvel/text/page-text/text-selection/hitTesting";
import { pointerUnitsPerPixel } from "@quorvel/tools/drawing/defaults/pagePoints";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { linkAt } from "@quorvel/viewer/navigation/linkTargets";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { pageLinksOf } from "../links/frontLinks";
import { engineHandles, markupHandles } from "../menu-actions/selectedText";

/** How near is on it, in screen pixels. */
const MARKUP_REACH = 5;
const LINK_REACH = 2;
const TEXT_REACH = 4;

/** The topmost markup under the pointer. Links and what the model can't hold don't count. */
export function markupUnderPointer(pointer: ViewerPointer): Annotation | null {
  const { page, pdf, view } = pointer;
  const markup = markupHandles();
  if (!markup || page === null || !pdf) return null;
  const unitsPerPixel = pointerUnitsPerPixel(pointer);
  const hits = hitMarkups(markup.store.onPage(page), page, pdf, {
    tolerance: MARKUP_REACH * unitsPerPixel,
    selected: markup.selection,
    unitsPerPixel,
    viewRotation: view?.rotation,
  });
  return hits.find(({ type }) => type !== "unknown") ?? null;
}

export function linkUnderPointer(pointer: ViewerPointer): LinkRecord | null {
  const { page, pdf } = pointer;
  if (page === null || !pdf) return null;
  return linkAt(pageLinksOf(page), page, pdf, LINK_REACH * pointerUnitsPerPixel(pointer));
}

/** How near to text a point counts as on it, in page units. */
export function textReach(pointer: ViewerPointer): number {
  return Math.max(1, TEXT_REACH * pointerUnitsPerPixel(pointer));
}

/** False as long as the page's text isn't read. */
export function isTextUnderPointer(pointer: ViewerPointer): boolean {
  const { page, pdf } = pointer;
  const pageText = page === null ? null : engineHandles()?.seenText?.peek(page);
  return !!pageText && !!pdf && isOverText(pageText, pdf, textReach(pointer));
}

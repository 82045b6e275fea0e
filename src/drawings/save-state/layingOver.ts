import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { isSameList } from "@quorvel/core/isSameList";
import { isSameMarkup, type KeptWork } from "../drafts/draftTexts";
import { isSameBeside, mergedBeside, movedBeside, type PageWay, pageWay } from "../drafts/pageWays";

/**
 * The markups that a drawing has once what was kept is laid over them, from back to front. What the person has `touched`
 * since the drawing was opened stays as it is. Null when nothing would change.
 */
export function markupsWithWork(
  { store }: Drawing,
  { markups, gone, whole }: KeptWork,
  way: PageWay,
  touched: ReadonlySet<string>,
): readonly Annotation[] | null {
  const own = new Map(store.all().map((markup) => [markup.id, markup]));
  const kept = new Map<string, Annotation>();
  for (const [id, markup] of markups) {
    const moved = markupOnMovedPages(markup, way);
    const there = own.get(id);
    if (touched.has(id)) {
      if (there) kept.set(id, there);
    } else if (moved) kept.set(id, there && isSameMarkup(there, moved) ? there : moved); // the same one keeps its look in the file
  }
  for (const id of gone) if (!touched.has(id)) own.delete(id);
  const result = whole ? inOrderOf(kept, own, touched) : new Map([...own, ...kept]);
  const list = [...result.values()];
  return isSameList(list, store.all()) ? null : list;
}

/**
 * A whole draft tells the order too. What it doesn't know, as another window may have saved it, stays over what it was over;
 * what the person has just drawn lies on top.
 */
function inOrderOf(
  kept: ReadonlyMap<string, Annotation>,
  own: ReadonlyMap<string, Annotation>,
  touched: ReadonlySet<string>,
): Map<string, Annotation> {
  const order = [...kept.values()];
  const above: Annotation[] = [];
  let below: Annotation | undefined;
  for (const [id, markup] of own) {
    const known = kept.get(id);
    if (!known && touched.has(id)) {
      above.push(markup);
      continue;
    }
    if (!known) order.splice(below ? order.indexOf(below) + 1 : 0, 0, markup);
    below = known ?? markup;
  }
  return new Map([...order, ...above].map((markup) => [markup.id, markup]));
}

export function putMarkups({ store }: Drawing, markups: readonly Annotation[]): void {
  store.transaction(
    () => {
      store.clear();
      store.put(markups);
    },
    { origin: "import", source: "draft", keepDates: true },
  );
}

/** Page scales, viewports, matchlines and columns as they are now. */
export function besideOf(drawing: Drawing): readonly XmlElement[] {
  if (frontDrawing() !== drawing) return drawing.beside;
  try {
    return engineFor(drawing).elementsBesideMarkups();
  } catch {
    return drawing.beside; // drafts of the markups don't wait for an engine that has failed
  }
}

/** The same once what was kept is laid over it; null when that changes nothing. */
export function besideWithWork(
  drawing: Drawing,
  { whole }: KeptWork,
  { pageIds }: DraftPlace,
): readonly XmlElement[] | null {
  if (!whole) return null;
  const back = pageWay(drawing.pageIds, pageIds);
  const kept = movedBeside(whole.beside, pageWay(pageIds, drawing.pageIds));
  const now = besideOf(drawing);
  const merged = mergedBeside(now, kept, (page) => whole.withoutPages.has(back(page)));
  return isSameBeside(merged, now) ? null : merged;
}

export async function putBeside(drawing: Drawing, elements: readonly XmlElement[]): Promise<void> {
  if (frontDrawing() === drawing) {
    await engineFor(drawing).importXfdf(writeXfdf([], { other: elements }), { replaceElements: true });
  } else drawing.beside = elements;
}

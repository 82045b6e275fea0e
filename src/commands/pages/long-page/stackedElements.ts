/*
 * Works out the scales, viewports and other elements of the drawing in front as they should be
 * once pages are stacked. It reads the app's state and the engine, and changes neither of them
 * here. Pages outside the stack get their new index from `map`, while places on stacked pages go
 * through the `way` of their part.
 */
import { toEngineScale } from "@app/adapter/engine/engineScale";
import { movedBeside } from "@app/drawings/drafts/pageWays";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { newId } from "@quorvel/annotations/model/markupRecord";
import {
  parseViewport,
  type SavedViewport,
  savedViewport,
  type Viewport,
} from "@quorvel/annotations/model/quantities/viewports";
import { transformRect } from "@quorvel/core/geometry/rect";
import { makeJsonElement, textOf, type XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { StackedPages } from "./stackPages";

export const SCALES = "quorvel-page-scales";
export const VIEWPORTS = "quorvel-viewports";
/** Drafts hold this; the file has it in its fields. */
const TYPED_VALUES = "quorvel-typed-values";

/**
 * What the drawing in front holds beside its markups, as it is with the long page. `measures` are its scales: where the
 * stacked pages have different ones, each keeps its own as a viewport.
 */
export function stackedElements({ at, map, parts }: StackedPages): {
  readonly measures: readonly XmlElement[];
  readonly beside: readonly XmlElement[];
} {
  const { scales, doc } = appStore.get();
  const other = engineInFront().elementsBesideMarkups();
  // Stacked pages have null in the map, so they give -1 here, and the callers below drop what has
  // a negative place.
  const newPlace = (page: PageIndex) => map.oldToNew[page] ?? -1;

  // `scales` is keyed by page numbers from one, whereas `parts` has indexes from zero.
  const stacked = [...parts].map(([page, { box }]) => ({ page, box, scale: scales[page + 1] }));
  // Where no stacked page has a scale, there is one distinct value too, and `shared` is undefined.
  // Where only some have one, the values differ, and those pages get a viewport each.
  const shared = new Set(stacked.map(({ scale }) => JSON.stringify(scale))).size === 1 ? stacked[0].scale : undefined;
  // If the first two of three pages are stacked, the scale under number 3 has index 2, which
  // becomes index 1, and is stored for page 2.
  const pageScales = Object.entries(scales).flatMap(([number, scale]) => {
    const place = newPlace(Number(number) - 1);
    return place < 0 ? [] : [{ page: place + 1, ...scale }];
  });
  // `at` is right both before and after, because it is the lowest stacked index and no page in
  // front of it goes.
  if (shared) pageScales.push({ page: at + 1, ...shared });

  const sheets = stacked.flatMap(({ page, box, scale }): Viewport[] => {
    if (!scale || shared) return [];
    return [{ id: newId(), page: at, name: doc.pages[page].label, box, scale: toEngineScale(scale) }];
  });
  // A viewport on a stacked page moves to the long page along with its sheet. On another page just
  // the index changes, and the box stays.
  const viewports = viewportsIn(other, doc.pages.length).flatMap((viewport) => {
    const part = parts.get(viewport.page);
    if (part) return [{ ...viewport, page: at, box: transformRect(part.way, viewport.box) }];
    const page = newPlace(viewport.page);
    return page < 0 ? [] : [{ ...viewport, page }];
  });
  // Scales and viewports are built anew above, so passing the old elements on as well would give
  // them twice.
  const isOther = ({ name }: XmlElement) => ![SCALES, VIEWPORTS, TYPED_VALUES].includes(name);
  return {
    measures: [
      makeJsonElement(SCALES, pageScales),
      makeJsonElement(VIEWPORTS, [...viewports, ...sheets].map(savedViewport)),
    ],
    beside: movedBeside(other.filter(isOther), newPlace),
  };
}

export function viewportsIn(elements: readonly XmlElement[], pageCount: number): Viewport[] {
  const element = elements.find(({ name }) => name === VIEWPORTS);
  // Text that isn't JSON throws here, while a single entry that `parseViewport` gives nothing for
  // is just skipped.
  const saved: readonly SavedViewport[] = element ? JSON.parse(textOf(element)) : [];
  return saved.flatMap((entry) => parseViewport(entry, pageCount) ?? []);
}

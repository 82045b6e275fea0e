import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { goTo } from "@app/state/engine-access/engineCommands";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  mapOfPlan,
  type PageMap,
  type PagePlan,
  planDelete,
  planInsertBlank,
  planMove,
} from "@quorvel/editing/pages/sequence/pagePlan";
import { assertPagesUnlocked, editInWorker } from "./command-frame/drawingBytes";
import { op, pageCount } from "./command-frame/op";
import { reopenWith, toIndexes } from "./command-frame/reopening";
import { moveInPlace, turnInPlace } from "./in-place/inPlace";
import { appendEdits } from "./rangedEdits";

export function deletePages(pages: readonly PageNumber[]): Promise<boolean> {
  return op("Delete pages", async () => {
    const what = countText(pages.length, "page");
    const { note } = await changeOrder(`Delete ${what}`, planDelete(pageCount(), toIndexes(pages)));
    pagePanelStore.set({ selected: [], anchor: null });
    showToast(`Deleted ${what}${note}`);
  });
}

/** Whether these pages open the drawing already: there is nothing to move to the start then. */
export function arePagesFirst(pages: readonly PageNumber[]): boolean {
  return Math.max(...pages) === pages.length;
}

export function arePagesLast(pages: readonly PageNumber[], count: number): boolean {
  return Math.min(...pages) === count - pages.length + 1;
}

/** Moves pages, in their order, before page `to`; one more than there are pages stands for the end. */
export function movePages(pages: readonly PageNumber[], to: PageNumber): Promise<boolean> {
  return op("Move pages", async () => {
    const plan = planMove(pageCount(), toIndexes(pages), to - 1);
    const { newToOld, oldToNew } = mapOfPlan(plan);
    if (newToOld.every((old, index) => old === index)) return;
    await changeOrder(`Move ${countText(pages.length, "page")}`, plan);
    const place = oldToNew[Math.min(...pages) - 1];
    if (place !== null) goTo(place + 1);
  });
}

/** Puts blank pages, sized in points, before or after each of the given ones. */
export function insertBlank(
  pages: readonly PageNumber[],
  where: "before" | "after",
  count: number,
  size: Size,
): Promise<boolean> {
  return op("Insert pages", async () => {
    const positions = [...new Set(pages)].map((page) => (where === "before" ? page - 1 : page));
    const plan = planInsertBlank(pageCount(), positions, count, size);
    const { map } = await changeOrder(`Insert ${countText(count * positions.length, "page")}`, plan);
    const added = map.newToOld.flatMap((old, index) => (old === null ? [index + 1] : []));
    goTo(added[0]);
    pagePanelStore.set({ selected: added, anchor: added[0] });
  });
}

/** Turns the pages themselves, clockwise. */
export function rotatePages(pages: readonly PageNumber[], degrees: 90 | -90 | 180): Promise<boolean> {
  return op("Rotate pages", async () => {
    assertPagesUnlocked();
    const turned = toIndexes([...new Set(pages)]);
    const what = `Rotate ${countText(turned.length, "page")}`;
    const turn = new Map(turned.map((page) => [page, degrees]));
    if ((await appendEdits(what, [{ pageCount: pageCount(), turn }])) !== null) return;
    if (await turnInPlace(what, turned, degrees)) return;
    const { bytes } = await editInWorker({ kind: "rotate", pages: turned, by: degrees });
    await reopenWith(what, bytes);
  });
}

/** Shows the drawing with its pages as a plan says, as a step that can be undone. */
export async function changeOrder(what: string, plan: PagePlan): Promise<ChangedOrder> {
  assertPagesUnlocked();
  const map = mapOfPlan(plan);
  const { planToAppendEdit } = await import("./ranged/incremental-update/appendEdit");
  const note = await appendEdits(what, [planToAppendEdit(plan)], { map });
  if (note !== null) return { map, note };
  if (await moveInPlace(what, plan)) return { map, note: "" };
  const { bytes } = await editInWorker({ kind: "plan", plan });
  await reopenWith(what, bytes, map);
  return { map, note: "" };
}

interface ChangedOrder {
  readonly map: PageMap;
  /** The end of a sentence about what had to be left out. */
  readonly note: string;
}

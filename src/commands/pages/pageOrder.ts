import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store";
import { goTo } from "@app/state/engine-access";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Size } from "@quorvel/core/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import {
  mapOfPlan,
  type PageMap,
  type PagePlan,
  planDelete,
  planInsertBlank,
  planMove,
} from "@quorvel/editing/pages/sequence/pagePlan";
import { assertPagesUnlocked, bytesForEdit, op, pageCount, reopenWith, toIndexes } from "./command-frame";

export function deletePages(pages: readonly PageNumber[]): Promise<boolean> {
  return op("Delete pages", async () => {
    const what = countText(pages.length, "page");
    await changeOrder(`Delete ${what}`, planDelete(pageCount(), toIndexes(pages)));
    pagePanelStore.set({ selected: [], anchor: null });
    showToast(`Deleted ${what}`);
  });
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
    const { newToOld } = await changeOrder(`Insert ${countText(count * positions.length, "page")}`, plan);
    const added = newToOld.flatMap((old, index) => (old === null ? [index + 1] : []));
    goTo(added[0]);
    pagePanelStore.set({ selected: added, anchor: added[0] });
  });
}

/** Turns the pages themselves, clockwise. */
export function rotatePages(pages: readonly PageNumber[], degrees: 90 | -90 | 180): Promise<boolean> {
  return op("Rotate pages", async () => {
    assertPagesUnlocked();
    const turned = [...new Set(pages)];
    const { rotatePages: turnPages } = await import("@quorvel/editing/pages/sequence/pageGeometry");
    const bytes = await turnPages(await bytesForEdit(), toIndexes(turned), degrees);
    await reopenWith(`Rotate ${countText(turned.length, "page")}`, bytes);
  });
}

/** Shows the drawing with its pages as a plan says, as a step that can be undone. */
export async function changeOrder(what: string, plan: PagePlan): Promise<PageMap> {
  assertPagesUnlocked();
  const { applyPlan } = await import("@quorvel/editing/pages/sequence/apply-plan");
  const { bytes, map } = await applyPlan(await bytesForEdit(), plan);
  await reopenWith(what, bytes, map);
  return map;
}

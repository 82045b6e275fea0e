import { clamp } from "@quorvel/core/geometry/numbers";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { appStore } from "../app-store/appStore";
import { frontDrawing } from "../drawing/front";
import { callEngine } from "./adapterAccess";
import { toolEventHooks } from "./hooks/adapterHooks";
import { documentHooks } from "./hooks/commandHooks";
import type { MarkupAdapter } from "./markupAdapter";

/** Goes to a page; past the ends there may be another drawing of the set. */
export function goTo(pageNumber: PageNumber): void {
  const { length } = appStore.get().doc.pages;
  if (length === 0 || Number.isNaN(pageNumber)) return;
  if (pageNumber > length && documentHooks.pageBeyond?.(1)) return;
  if (pageNumber < 1 && documentHooks.pageBeyond?.(-1)) return;
  const page = clamp(Math.round(pageNumber), 1, length);
  appStore.set({ page });
  callEngine("Going to the page", (adapter) => adapter.goTo(page));
}

/**
 * Puts the current tool into the engine's hand, with its style and what new markups get. While another drawing comes to the
 * front there is none to take it: the drawing that is shown next gets it.
 */
export function applyToolToEngine(): void {
  if (appStore.get().doc.phase === "ready" && frontDrawing()) callEngine("Choosing a tool", handOverTool);
}

export function handOverTool(adapter: Pick<MarkupAdapter, "setTool">): void {
  const { tool, style, subject, layer, measure } = appStore.get();
  const { units, precision, unitsChosen } = measure;
  adapter.setTool(tool, style, { subject, layer, units, precision, unitsAuto: !unitsChosen });
  toolEventHooks.taken?.();
}

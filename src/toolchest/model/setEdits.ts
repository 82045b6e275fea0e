/*
 * Edits the tool sets on behalf of the panel. Most functions first work out the new lists from the
 * present ones, and then write them inside `asChestStep`, which keeps the chest from before and
 * after for undo. Text that is refused comes back as an Objection before a step begins, so nothing
 * is written. Folding alone goes past the history.
 */
import {
  addToolSet,
  deleteToolSet,
  moveToolSet,
  moveToolSetBefore,
  renameToolSet,
  type ToolSet,
  toggleToolSet,
} from "@app/adapter/tools/toolSets";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import { readBaselineScale } from "@app/model/saved-tools/toolScales";
import { appStore } from "@app/state/app-store/appStore";
import { forgetDeletedDefault } from "../defaults/sync";
import { asChestStep, shownName } from "./chestHistory";
import { chestLists, chestSets, setChestLists, setChestSets } from "./toolChest";

/** Why something was not done; null when it was. */
export type Objection = string | null;

export function addSet(typed: string): Objection {
  const added = addToolSet(chestSets(), typed);
  if (!added.ok) return added.reason;
  asChestStep(`New tool set "${shownName(typed.trim())}"`, () => setChestSets(added.sets));
  return null;
}

export function renameSet(name: string, typed: string): Objection {
  // Works on both lists, not just the sets: tools hold the name of their set, so they have to
  // change with it.
  const renamed = renameToolSet(chestLists(), name, typed);
  if (!renamed.ok) return renamed.reason;
  // Spaces around the old name make no step, but a change of case does.
  if (typed.trim() !== name) asChestStep(`Rename tool set "${shownName(name)}"`, () => setChestLists(renamed));
  return null;
}

export function deleteSet(name: string): void {
  // Read before the step: afterwards the set's id, and whether the active tool stood in it, could
  // no longer be found.
  const before = chestLists();
  const after = deleteToolSet(before, name);
  asChestStep(`Delete tool set "${shownName(name)}"`, () => setChestLists(after));
  forgetDeletedDefault(before.sets.find((set) => set.name === name)?.id);
  const { activeSavedTool } = appStore.get();
  const wasActive = before.tools.some(({ id, set }) => id === activeSavedTool && set === name);
  if (wasActive) chooseTool("select");
}

/** Past the next set that is shown: up for -1, down for 1. */
export function shiftSet(name: string, direction: -1 | 1): void {
  const sets = chestSets();
  const from = sets.findIndex((set) => set.name === name);
  let to = from + direction;
  // Ends at a shown set or past either end, where `sets[to]` is undefined and nothing moves. With
  // the set at 2 and a hidden one at 1, going up gives `to` 0 and a shift of -2.
  while (sets[to]?.hidden) to += direction;
  if (from >= 0 && sets[to]) moved(name, moveToolSet(sets, name, to - from));
}

export function putSetBefore(name: string, before: string): void {
  moved(name, moveToolSetBefore(chestSets(), name, before));
}

function moved(name: string, sets: readonly ToolSet[]): void {
  asChestStep(`Move tool set "${shownName(name)}"`, () => setChestSets(sets));
}

export function showToolSet(name: string, isShown: boolean): void {
  const sets = chestSets().map((set): ToolSet => {
    if (set.name !== name) return set;
    // A shown set has no `hidden` at all. With `false` there, showing a set that is shown already
    // would differ from undefined and be recorded as a step.
    const { hidden: _, ...shown } = set;
    return isShown ? shown : { ...shown, hidden: true };
  });
  asChestStep(`${isShown ? "Show" : "Hide"} tool set "${shownName(name)}"`, () => setChestSets(sets));
}

export function foldSet(name: string): void {
  setChestSets(toggleToolSet(chestSets(), name));
}

/** An empty text takes the scale away. */
export function setDrawingScale(name: string, typed: string, sizesCopies: boolean): Objection {
  const { error, ...scale } = readBaselineScale(typed, sizesCopies);
  if (error) return error;
  const sets = chestSets().map((set): ToolSet => {
    if (set.name !== name) return set;
    // Both old members go first, so that what `scale` does not bring is gone instead of left over.
    const { baselineScale: _scale, doScale: _sizes, ...plain } = set;
    return { ...plain, ...scale };
  });
  asChestStep(`Drawing scale of "${shownName(name)}"`, () => setChestSets(sets));
  return null;
}

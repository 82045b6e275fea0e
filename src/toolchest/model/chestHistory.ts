import type { ToolChestLists, ToolSet } from "@app/adapter/tools/toolSets";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { appStore } from "@app/state/app-store/appStore";
import { endOffer, showToast } from "@app/state/app-store/toasts";
import { Store } from "@app/state/store";
import { isSameList } from "@quorvel/core/isSameList";
import { chestLists, isSameSetName, setChestLists } from "./toolChest";

const MAX_STEPS = 30;
const MAX_LABEL = 80;
const MAX_SHOWN_NAME = 40;

/** An edit of the tool chest, with what the chest was before it and after. */
interface ChestStep {
  readonly label: string;
  readonly before: ToolChestLists;
  readonly after: ToolChestLists;
}

/** The last step of each list is the next one to go. */
export const chestHistory = new Store<{
  readonly done: readonly ChestStep[];
  readonly undone: readonly ChestStep[];
  /** Whether the chest was edited after the drawing was: what people take back is what they did last. */
  readonly isLatest: boolean;
}>({ done: [], undone: [], isLatest: false });

/** A name as the labels of steps tell it. */
export function shownName(name: string): string {
  return name.slice(0, MAX_SHOWN_NAME);
}

let isInStep = false;

/** Runs an edit of the chest as one step, or as a part of the step that is under way. */
export function asChestStep<Result>(label: string, change: () => Result): Result {
  if (isInStep) return change();
  const before = chestLists();
  isInStep = true;
  try {
    return change();
  } finally {
    isInStep = false;
    record({ label: label.slice(0, MAX_LABEL), before, after: chestLists() });
  }
}

function record(step: ChestStep): void {
  const { before, after } = step;
  if (isSameList(before.tools, after.tools) && haveSameSets(before.sets, after.sets)) return;
  chestHistory.set(({ done }) => ({ done: [...done, step].slice(-MAX_STEPS), undone: [], isLatest: true }));
}

/** Folding a set is no edit. */
const EDITED = ["name", "id", "baselineScale", "doScale", "hidden"] as const satisfies readonly (keyof ToolSet)[];

function haveSameSets(a: readonly ToolSet[], b: readonly ToolSet[]): boolean {
  return a.length === b.length && a.every((set, place) => EDITED.every((member) => set[member] === b[place]![member]));
}

export function undoChest(): void {
  const { done, undone } = chestHistory.get();
  const step = done.at(-1);
  if (!step) return;
  const now = chestLists();
  const isStored = putBack(crossStep(now, step.after, step.before));
  chestHistory.set({
    done: done.slice(0, -1),
    undone: [...undone, { ...step, after: upToDate(step, now) }],
    isLatest: true,
  });
  if (isStored) showToast(`Undone: ${step.label}.`);
}

/** Tells of the step that was just made, and offers to take it back until another one follows. */
export function offerUndoChest(text: string): void {
  const action = { label: "Undo", run: undoChest };
  showToast(text, "info", action);
  const { done } = chestHistory.get();
  const stop = chestHistory.subscribe(() => {
    if (chestHistory.get().done === done) return;
    stop();
    endOffer(action);
  });
}

export function redoChest(): void {
  const { done, undone } = chestHistory.get();
  const step = undone.at(-1);
  if (!step) return;
  const isStored = putBack(crossStep(chestLists(), step.before, step.after));
  chestHistory.set({ done: [...done, step], undone: undone.slice(0, -1), isLatest: true });
  if (isStored) showToast(`Redone: ${step.label}.`);
}

/** Tools that the step brought may have got a link or a numbering since, which redoing it brings back, too. */
function upToDate({ before, after }: ChestStep, now: ToolChestLists): ToolChestLists {
  const older = new Set(before.tools.map(({ id }) => id));
  const present = new Map(now.tools.map((tool) => [tool.id, tool]));
  return { ...after, tools: after.tools.map((tool) => (older.has(tool.id) ? tool : (present.get(tool.id) ?? tool))) };
}

/** False when the tools could not be stored, which the person is told. */
function putBack(lists: ToolChestLists): boolean {
  const isStored = setChestLists(lists);
  const { activeSavedTool } = appStore.get();
  if (activeSavedTool !== null && !lists.tools.some(({ id }) => id === activeSavedTool)) chooseTool("select");
  return isStored;
}

/**
 * Takes the chest as it is now from one side of a change to the other. Only what differs between them changes: much
 * comes and goes beside it, and none of that may be lost. Counters of tools go on as they are, unless they shall follow.
 */
export function crossStep(
  now: ToolChestLists,
  from: ToolChestLists,
  to: ToolChestLists,
  doCountersFollow = false,
): ToolChestLists {
  const renamed = renamedSets(now.sets, from.sets, to.sets);
  const crossed = cross(now.tools, from.tools, to.tools, {
    keyOf: ({ id }) => id,
    mustStay: () => false,
    ...(!doCountersFollow && { untouched: "counter" }),
  });
  // What came into a set after it was renamed goes along with it.
  const tools = crossed.map((tool) => (renamed.has(tool.set) ? { ...tool, set: renamed.get(tool.set)! } : tool));
  const stillHolds = ({ name }: ToolSet) =>
    tools.some(({ set }) => set === name) && !to.sets.some((set) => isSameSetName(set.name, name));
  return { tools, sets: cross(now.sets, from.sets, to.sets, { keyOf: keyOfSet, mustStay: stillHolds }) };
}

function keyOfSet({ id, name }: ToolSet): string {
  return id ?? `name ${name.toLowerCase()}`;
}

/** The names that sets have now, with those that they are about to get. */
function renamedSets(
  now: readonly ToolSet[],
  from: readonly ToolSet[],
  to: readonly ToolSet[],
): ReadonlyMap<string, string> {
  const before = new Map(from.map((set) => [keyOfSet(set), set.name]));
  const after = new Map(to.map((set) => [keyOfSet(set), set.name]));
  return new Map(
    now.flatMap((set) => {
      const name = after.get(keyOfSet(set));
      return name !== undefined && name !== before.get(keyOfSet(set)) ? [[set.name, name] as const] : [];
    }),
  );
}

interface CrossRules<Item> {
  readonly keyOf: (item: Item) => string;
  readonly mustStay: (item: Item) => boolean;
  /** A member that no change reaches. */
  readonly untouched?: keyof Item;
}

function cross<Item extends object>(
  now: readonly Item[],
  from: readonly Item[],
  to: readonly Item[],
  { keyOf, mustStay, untouched }: CrossRules<Item>,
): Item[] {
  const before = new Map(from.map((item) => [keyOf(item), item]));
  const after = new Map(to.map((item) => [keyOf(item), item]));
  const present = new Set(now.map(keyOf));
  const kept = now.flatMap((item) => {
    const was = before.get(keyOf(item));
    const becomes = after.get(keyOf(item));
    if (was && !becomes) return mustStay(item) ? [item] : [];
    return [was && becomes ? withChanges(item, was, becomes, untouched) : item];
  });
  const returning = to.filter((item) => !before.has(keyOf(item)) && !present.has(keyOf(item)));
  return inOrderOf([...kept, ...returning], to, keyOf);
}

/** The members that differ between the two sides of the step. */
function withChanges<Item extends object>(item: Item, was: Item, becomes: Item, untouched?: keyof Item): Item {
  const members = new Set([...Object.keys(was), ...Object.keys(becomes)]) as Set<keyof Item>;
  const changed = [...members].filter((member) => member !== untouched && was[member] !== becomes[member]);
  if (changed.length === 0) return item;
  const result = { ...item };
  for (const member of changed) {
    if (becomes[member] === undefined) delete result[member];
    else result[member] = becomes[member];
  }
  return result;
}

/** What the model doesn't hold stays behind its neighbour. */
function inOrderOf<Item>(items: readonly Item[], model: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const places = new Map(model.map((item, place) => [keyOf(item), place]));
  let place = -1;
  const placed = items.map((item) => {
    place = places.get(keyOf(item)) ?? place;
    return { item, place };
  });
  return placed.toSorted((a, b) => a.place - b.place).map(({ item }) => item);
}

/** For labels: the tool's name, or what stands for one that is gone. */
export function shownToolName(tools: readonly SavedTool[], id: string): string {
  return shownName(tools.find((tool) => tool.id === id)?.name ?? "tool");
}

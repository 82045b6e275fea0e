import { inputsOfSavedTool, inputsOfTool, type SavedInput, type SavedInputs } from "@app/model/saved-tools/savedInputs";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { type MeasureState, measureStore } from "@app/state/panel-stores/measureStore";

/** What the measuring tools were given before a saved tool brought its own, and what that brought. */
let lent: { readonly before: MeasureState; readonly given: Partial<MeasureState> } | null = null;

/** A saved tool measures with what it was saved with; the next tool again with what the person typed. */
export function lendInputs(saved: SavedTool | undefined): void {
  takeBackInputs();
  if (!saved) return;
  const before = measureStore.get();
  const { typedIn, ...own } = inputsOfSavedTool(saved);
  const given = { ...own, ...countStyleOfTool(saved, own.countStyle ?? before.countStyle) };
  const names = Object.keys(given) as SavedInput[];
  if (names.length === 0) return;
  const units = Object.fromEntries(names.map((name) => [name, typedIn?.[name]]));
  measureStore.set({ ...given, typedIn: { ...before.typedIn, ...units } });
  lent = { before, given };
}

/** The symbols of the take-off sets are told by their shape and code. */
function countStyleOfTool(
  { tool, countShape, countCode = "" }: SavedTool,
  style: MeasureState["countStyle"],
): Partial<MeasureState> {
  return tool === "count" && countShape ? { countStyle: { ...style, shape: countShape, label: countCode } } : {};
}

/** What the person typed meanwhile stays. */
function takeBackInputs(): void {
  if (!lent) return;
  const { before, given } = lent;
  lent = null;
  const now = measureStore.get();
  const unchanged = (Object.keys(given) as SavedInput[]).filter((name) => now[name] === given[name]);
  const pick = (record: object) => Object.fromEntries(unchanged.map((name) => [name, Reflect.get(record, name)]));
  measureStore.set({ ...pick(before), typedIn: { ...now.typedIn, ...pick(before.typedIn) } });
}

/** What a tool that is saved now keeps of the tool options. */
export function inputsInHand(tool: ToolKind): SavedInputs | undefined {
  const state = measureStore.get();
  const names = inputsOfTool[tool];
  if (!names) return undefined;
  const typedIn = Object.fromEntries(
    Object.entries(state.typedIn).filter(([name]) => names.some((own) => own === name)),
  );
  return { ...Object.fromEntries(names.map((name) => [name, state[name]])), typedIn };
}

import { endingField, savedToolKind } from "@app/adapter/tools/toolSets";
import { columnValueIn } from "@app/model/custom-columns/columnValues";
import type { MarkupRow } from "@app/model/markupRow";
import type { Refusal } from "@app/model/refusal";
import { newSavedToolId, type PresetColumn, readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { MAX_SAVED_TOOLS } from "@app/model/saved-tools/toolSetFile";
import { defaultToolStyle } from "@app/model/saved-tools/toolStyle";
import { isToolKind } from "@app/model/tool-registry/toolRegistry";
import { countText } from "@app/model/wording";
import type { ToastAction } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { closeWithDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";
import { showLeftPanel } from "@app/state/sidePanels";
import { asChestStep, shownName } from "../model/chestHistory";
import { addSet, type Objection } from "../model/setEdits";
import { chestLists, chestSets, chestStore, freeToolName, type NewSetRequest, setChestLists } from "../model/toolChest";
import { moveToolsToSet } from "./toolEdits";

const NAME_BASE = 74;
const MAX_NAME = 80;
const MAX_OFFERED_SETS = 30;

/** Keeps markups as tools of a set, each with its group. Gives how many. */
export function saveMarkupsAsTools(ids: readonly string[], set: string): number {
  const { markups } = appStore.get();
  const { sets, tools } = chestLists();
  const added: SavedTool[] = [];
  const refused: string[] = [];
  for (const id of new Set(ids)) {
    const row = markups.find((markup) => markup.id === id);
    if (!row) continue;
    const read = toolFromMarkup(row, shapeOf(id), set, namesIn([...tools, ...added], set));
    if (read.ok) added.push(read.tool);
    else refused.push(read.reason);
  }
  if (refused.length > 0) showToast(refused[0]!, "error");
  if (added.length === 0) return 0;
  if (tools.length + added.length > MAX_SAVED_TOOLS) {
    showToast(`At most ${MAX_SAVED_TOOLS} tools can be kept. Delete some first.`, "error");
    return 0;
  }
  const label = `Save to "${shownName(set)}"`;
  const isStored = asChestStep(label, () => setChestLists({ sets, tools: [...tools, ...added] }));
  if (isStored && refused.length === 0) tellSaved(added, set);
  return added.length;
}

function namesIn(tools: readonly SavedTool[], set: string): readonly string[] {
  return tools.filter((tool) => tool.set === set).map(({ name }) => name);
}

/** The markup and its group, without what a review said of them. */
function shapeOf(id: string): string | null {
  return callEngine("Saving the markup", (adapter) => adapter.withoutDataKeys(id, adapter.statusDataKeys())) ?? null;
}

/** The tool that draws or places markups like this one. */
function toolFromMarkup(
  row: MarkupRow,
  shape: string | null,
  set: string,
  taken: readonly string[],
): { readonly ok: true; readonly tool: SavedTool } | Refusal {
  const kind = savedToolKind(row);
  const name = (row.subject.trim() || kind).slice(0, MAX_NAME);
  const { subject, layer, measurement } = row;
  const columns = presetColumns(row);
  const read = readSavedTool(
    {
      ...{ id: newSavedToolId(), name: freeToolName(name, taken, NAME_BASE), set, tool: kind, subject, layer },
      style: isToolKind(kind) ? styleFrom(row, defaultToolStyle(kind)) : null,
      ...(measurement && !measurement.noScale && { scale: measurement.scale }),
      ...(columns.length > 0 && { columns }),
      ...(shape && { shape, mode: kind === "count" ? "properties" : "drawing" }),
    },
    0,
  );
  if (!read.ok) return { ok: false, reason: `"${name}" can't be kept as a tool.` };
  if (shape && !read.tool.shape) return { ok: false, reason: `"${name}" is too large to be kept as a tool.` };
  return read;
}

/** What stands in the markup's own columns: rates, trades and the like go along with the tool. */
function presetColumns({ columns: values }: MarkupRow): readonly PresetColumn[] {
  return currentColumnDefs().columns.flatMap(({ id, name, type }) => {
    const value = columnValueIn(values, id);
    if (value === undefined || type === "formula") return [];
    const isTyped = type === "number" || type === "checkmark" || type === "date";
    return [{ name, value: String(value), ...(isTyped && { type }) }];
  });
}

function styleFrom({ color, style, props = {} }: MarkupRow, defaults: ReturnType<typeof defaultToolStyle>): object {
  const { hatch, hatchSpacing, hatchWidth, hatchAngle, startEnding, endEnding, lineStyle } = props;
  return {
    ...style,
    color: /^#[\da-f]{6}$/i.test(color) ? color : defaults.color,
    fontFamily: style.fontFamily || defaults.fontFamily,
    ...(lineStyle !== "cloud" && lineStyle !== "solid" && { lineStyle }),
    ...endingField("startEnding", startEnding, defaults.startEnding),
    ...endingField("endEnding", endEnding, defaults.endEnding),
    ...{ cloudBorder: props.cloudBorder, bold: props.bold, italic: props.italic, underline: props.underline },
    ...{ strikeout: props.strikeout, textAlign: props.align, textVerticalAlign: props.verticalAlign },
    ...(style.fill && hatch && { hatch, hatchSpacing, hatchWidth, hatchAngle }),
  };
}

function tellSaved(tools: readonly SavedTool[], set: string): void {
  const [first] = tools;
  const what = tools.length === 1 ? `"${first!.name}"` : countText(tools.length, "markup");
  showToast(
    `Saved ${what} to ${set}.`,
    "info",
    moveOffer(
      tools.map(({ id }) => id),
      set,
    ),
  );
}

function moveOffer(ids: readonly string[], from: string): ToastAction {
  const others = chestSets().filter(({ name, hidden }) => name !== from && !hidden);
  return {
    label: "Move",
    items: [
      ...others.slice(0, MAX_OFFERED_SETS).map(({ name }) => ({ label: name, run: () => moveToolsToSet(ids, name) })),
      { label: "New tool set", run: () => requestNewSet({ kind: "move", ids }) },
    ],
  };
}

/** Asks in the tool chest for the name of a new set for these markups or tools. */
export function requestNewSet(request: NewSetRequest): void {
  chestStore.set({ newSet: request });
  if (request.kind === "save") {
    // Its markups can't be read any more once another drawing is in front.
    closeWithDrawing(() => chestStore.get().newSet === request && chestStore.set({ newSet: null }));
  }
  showLeftPanel("tools");
}

/** Makes the set, and puts into it what it was asked for. */
export function newSetFromRequest(typed: string): Objection {
  const { newSet } = chestStore.get();
  const objection = addSet(typed);
  if (objection !== null) return objection;
  chestStore.set({ newSet: null });
  const name = typed.trim();
  if (newSet?.kind === "save") saveMarkupsAsTools(newSet.ids, name);
  else if (newSet) moveToolsToSet(newSet.ids, name);
  return null;
}

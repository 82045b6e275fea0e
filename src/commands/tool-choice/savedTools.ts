import { downloadBlob } from "@app/drawings/exporting/downloads";
import { browserStorage } from "@app/model/keptSetting";
import { newSavedToolId, type SavedTool } from "@app/model/saved-tools/savedTool";
import { saveSavedTools } from "@app/model/saved-tools/savedToolStorage";
import {
  MAX_SAVED_TOOLS,
  mergeSavedTools,
  readToolSetFile,
  writeToolSetFile,
} from "@app/model/saved-tools/toolSetFile";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { lendUnits } from "@app/state/labelUnits";
import { messageOf } from "@quorvel/core/messageOf";
import { inputsInHand } from "./lentInputs";

/** These keep the units that they were saved with. */
const MEASURING: readonly ToolKind[] = ["length", "polylength", "area", "perimeter", "count"];

/** Keeps the current tool with all its settings in the tool chest. */
export function saveCurrentTool(name: string, set = ""): void {
  if (!name.trim()) return;
  const { tool, subject, layer, style, measure, savedTools, activeSavedTool } = appStore.get();
  const columns = savedTools.find(({ id }) => id === activeSavedTool)?.columns;
  const inputs = inputsInHand(tool);
  const saved: SavedTool = {
    ...{ id: newSavedToolId(), name: name.trim(), set: set.trim() || "My tools" },
    ...{ tool, subject, layer, style: { ...style } },
    ...(MEASURING.includes(tool) && { measure: { ...measure } }),
    ...(inputs && { inputs }),
    ...(columns && { columns }),
  };
  const isStored = setSavedTools(mergeSavedTools(savedTools, [saved]));
  if (saved.measure) lendUnits(measure); // from now on the tool has them, wherever it is used
  appStore.set({ activeSavedTool: saved.id });
  if (isStored) showToast(`Saved "${name}" to your tools.`);
}

/** False when they could not be stored, which the person is told: then they last until the page is closed. */
export function setSavedTools(savedTools: readonly SavedTool[]): boolean {
  const refusal = saveSavedTools(browserStorage(), savedTools);
  appStore.set({ savedTools, savedToolsError: refusal?.reason ?? null });
  if (refusal) showToast(refusal.reason, "error");
  return refusal === null;
}

/** All that makes a tool, but for its id, what it has counted and the number that it got beside another of its name. */
function contentOf({ id: _, counter: __, name, ...tool }: SavedTool): string {
  return JSON.stringify([name.replace(/ \(\d+\)$/, ""), tool]);
}

/** Downloads one tool set, or all of them. */
export function exportSavedTools(set?: string): void {
  const { savedTools } = appStore.get();
  const tools = set ? savedTools.filter((tool) => tool.set === set) : savedTools;
  const name = set ? `${set.replace(/[^\p{L}\p{N}_ .-]+/gu, "_")} tools.json` : "quorvel-tools.json";
  downloadBlob(writeToolSetFile(tools), name, "application/json", null);
}

export async function importToolsFile(file: Pick<File, "text">): Promise<void> {
  try {
    const read = readToolSetFile(await file.text());
    if (!read.ok) throw new Error(read.reason);
    const { savedTools } = appStore.get();
    if (savedTools.length + read.tools.length > MAX_SAVED_TOOLS) {
      throw new Error(`At most ${MAX_SAVED_TOOLS} tools can be kept. Delete some first.`);
    }
    // What a colleague's tool has counted, or the one here that it is a copy of, is none of its own markers.
    const incoming = read.tools.map(({ counter: _, ...tool }) => tool);
    // A set that comes again, changed in parts, would else stand here twice.
    const kept = new Set(savedTools.map(contentOf));
    const fresh = incoming.filter((tool) => !kept.has(contentOf(tool)));
    const known = incoming.length - fresh.length;
    const isStored = fresh.length === 0 || setSavedTools(mergeSavedTools(savedTools, fresh));
    const rest = known > 0 ? ` ${known} ${known === 1 ? "is" : "are"} here already.` : "";
    if (isStored) showToast(`Imported ${countText(fresh.length, "tool")}.${rest}`);
  } catch (error) {
    showToast(`Tools not imported: ${messageOf(error)}`, "error");
  }
}

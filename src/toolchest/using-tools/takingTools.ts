import { rememberToolScale, savedToolMode, toolScaleOf } from "@app/adapter/tools/toolSets";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { placementScale } from "@app/model/saved-tools/toolScales";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";
import { chestSets, chestStore } from "../model/toolChest";
import { finishPlacement } from "./placedMarkups";
import { afterPress } from "./pointerPress";

/** "single" ends after one placement, "reuse" goes on until the tool is clicked again. */
export type ToolUse = "off" | "single" | "reuse";

export function toolUse(id: string, active: string | null, placing: string | null): ToolUse {
  if (id !== active) return "off";
  return id === placing ? "reuse" : "single";
}

function placesItsShape(tool: SavedTool): tool is SavedTool & { readonly shape: string } {
  return Boolean(tool.shape) && savedToolMode(tool) === "drawing";
}

function activeTool(): SavedTool | undefined {
  const { savedTools, activeSavedTool } = appStore.get();
  return savedTools.find(({ id }) => id === activeSavedTool);
}

export function takeSavedTool(tool: SavedTool): void {
  const set = chestSets().find(({ name }) => name === tool.set);
  rememberToolScale(tool.id, toolScaleOf(tool.scale, set?.baselineScale)?.scale ?? null);
  // Taken up again, as in its other mode, it goes on as it was.
  if (appStore.get().activeSavedTool !== tool.id) chestStore.set({ placing: null });
  chooseTool(tool.tool, tool);
}

export function endSavedTool(): void {
  chestStore.set({ placing: null });
  chooseTool("select");
}

export function clickSavedTool(tool: SavedTool): void {
  const use = toolUse(tool.id, appStore.get().activeSavedTool, chestStore.get().placing);
  if (use === "off") takeSavedTool(tool);
  else if (use === "single" && placesItsShape(tool)) chestStore.set({ placing: tool.id });
  else endSavedTool();
}

/** How often a shape was placed since the page was loaded. */
let placements = 0;

/** Whenever a tool was put into the engine's hand: a saved one that places its shape begins with that. */
export function armSavedTool(): void {
  const tool = activeTool();
  if (!tool || !placesItsShape(tool)) return;
  if (!startPlacing(tool, tool.shape)) {
    showToast("This tool's markup could not be read; it draws with its style instead.", "error");
  } else if (tool.tool === "stamp" && /data:image\/jpe?g;base64,/i.test(tool.shape)) {
    void placeOriginalPicture(tool);
  }
}

/** Large pictures stand in the chest in a smaller form. */
async function placeOriginalPicture(tool: SavedTool & { readonly shape: string }): Promise<void> {
  const before = placements;
  const { restoreOriginalJpeg } = await import("../exchange/originals");
  const shape = await restoreOriginalJpeg(tool.shape);
  const isWaiting = placements === before && activeTool()?.id === tool.id && appStore.get().doc.phase === "ready";
  if (shape && isWaiting) startPlacing(tool, shape);
}

function startPlacing(tool: SavedTool, shape: string): boolean {
  const onPlaced = (page: PageIndex, ids: readonly string[]) => {
    placements++;
    finishPlacement(tool.id, { page, ids, isDrawn: false });
    afterPress(() => endAfterOne(tool.id));
  };
  const factor = (page: PageIndex, point: Point) => sizeAt(tool, page, point);
  const { layer } = appStore.get();
  return (
    callEngine("Placing the tool", (adapter) => adapter.startPlacingSavedTool(shape, layer, { onPlaced, factor })) ??
    false
  );
}

function sizeAt({ set: setName, sizeScale }: SavedTool, page: PageIndex, point: Point): number {
  const set = chestSets().find(({ name }) => name === setName);
  const { x, y } = point;
  // Asked at each move of the pointer, and most sets have no scale of their own.
  const scale = set?.doScale ? engineInFront().scaleIn(page, { x1: x, y1: y, x2: x + 1, y2: y }) : null;
  return placementScale({
    itemScale: sizeScale,
    doScale: set?.doScale,
    baselineScale: set?.baselineScale,
    pageScale: scale && customScale(1, "pt", worldMetresPerPoint(scale), "m"),
  });
}

function endAfterOne(id: string): void {
  if (appStore.get().activeSavedTool === id && chestStore.get().placing !== id) endSavedTool();
}

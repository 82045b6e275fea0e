import type { Adapter } from "@app/adapter/engine/adapter";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { layeredPlan } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setActionLists } from "../document-tools/action-lists/actionLists";
import { runActionOnOpenDrawing } from "../document-tools/batch-runner/runOnOpenDrawing";
import { newStep, toolByKind } from "../document-tools/steps/stepTools";
import { flattenDrawingLayers, mergeDrawingLayers } from "./drawingLayers";
import { openForCommands } from "./testCommands";

/** Two layers, each with a markup. */
const plan = layeredPlan("/Annots [10 0 R 11 0 R]", (file) => {
  file.object(10, "<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (wall) /F 4 /OC 20 0 R >>");
  file.object(11, "<< /Type /Annot /Subtype /Square /Rect [10 50 60 90] /NM (door) /F 4 /OC 21 0 R >>");
});

let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;
beforeEach(async () => {
  ({ adapter, drawing, end } = await openForCommands(plan.slice()));
  await vi.waitFor(() => expect(appStore.get().pdfLayers).toHaveLength(2));
});
afterEach(() => end());

const shown = () => appStore.get().markups.flatMap(({ id, hiddenByLayer }) => (hiddenByLayer ? [] : [id]));
const layerCalled = (name: string) => appStore.get().pdfLayers.find((layer) => layer.name === name)!.id;

test("markups follow the layer that theirs was merged into", async () => {
  expect(await mergeDrawingLayers([layerCalled("Doors")], layerCalled("Walls"))).toBe(true);
  await vi.waitFor(() => expect(appStore.get().pdfLayers).toHaveLength(1));
  await adapter.setPdfLayerVisible(layerCalled("Walls"), false);
  expect(shown()).toEqual([]);
  await undo();
  await vi.waitFor(() => expect(shown()).toEqual(["door"]));
});

test.each([
  ["the layers are flattened", flattenDrawingLayers, ["wall"]],
  ["a custom tool makes a file for presses that know no layers", () => runActionOnOpenDrawing("press"), []],
])("markups on hidden layers go with these when %s", async (_, flatten, left) => {
  const steps = [newStep(toolByKind("flatten")!), newStep(toolByKind("pdfx")!, { part: "x3" })];
  setActionLists([{ id: "press", name: "Press", steps }]);
  await adapter.setPdfLayerVisible(layerCalled("Doors"), false);
  expect(await flatten()).toBe(true);
  await vi.waitFor(() => expect(appStore.get().pdfLayers).toHaveLength(0));
  const { xfdf } = await readPdfAnnotations(await adapter.savePlainPdf());
  const saved = xfdf ? readXfdf(xfdf).annotations : [];
  expect([shown(), saved.map(({ id }) => id)]).toEqual([left, left]);
  await undo();
  expect(drawing.store.all().map(({ id }) => id)).toEqual(["wall", "door"]);
  setActionLists([]);
});

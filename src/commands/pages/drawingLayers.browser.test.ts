import type { Adapter } from "@app/adapter/engine/adapter";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setActionLists } from "../document-tools/action-lists/actionLists";
import { runActionOnOpenDrawing } from "../document-tools/batch-runner/runOnOpenDrawing";
import { newStep, toolByKind } from "../document-tools/steps/stepTools";
import { flattenDrawingLayers, mergeDrawingLayers } from "./drawingLayers";
import { openForCommands } from "./testCommands";

/** Two layers, each with a markup. */
function layeredPlan(): Uint8Array {
  const file = new TestFile();
  const layers = "<< /OCGs [20 0 R 21 0 R] /D << /Order [20 0 R 21 0 R] >> >>";
  file.object(1, `<< /Type /Catalog /Pages 2 0 R /OCProperties ${layers} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [10 0 R 11 0 R] >>");
  file.object(10, "<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (wall) /F 4 /OC 20 0 R >>");
  file.object(11, "<< /Type /Annot /Subtype /Square /Rect [10 50 60 90] /NM (door) /F 4 /OC 21 0 R >>");
  file.object(20, "<< /Type /OCG /Name (Walls) >>");
  file.object(21, "<< /Type /OCG /Name (Doors) >>");
  return file.table([...file.offsets.keys()], "/Size 22 /Root 1 0 R").bytes();
}

let adapter: Adapter;
let drawing: Drawing;
let end: () => Promise<void>;
beforeEach(async () => {
  ({ adapter, drawing, end } = await openForCommands(layeredPlan()));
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

import { importAsLayer } from "@app/commands/pages/drawingLayers";
import { openForCommands } from "@app/commands/pages/testCommands";
import { notePickedFile } from "@app/drawings/tabs/pickedFile";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { pageContentBytes } from "@quorvel/editing/content/stream/pageContents";
import { decodedStreamBytes } from "@quorvel/editing/pages/content/streams/storedStreams";
import { contentText } from "@quorvel/editing/pages/content/streams/streamTokens";
import { textEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { SANITISE_CATEGORIES } from "@quorvel/editing/pages/hidden-information/sanitise/sanitise";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { PDFDict, type PDFDocument, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { expect, test, vi } from "vitest";
import { setActionLists } from "../action-lists/actionLists";
import { runActionOnOpenDrawing } from "../batch-runner/runOnOpenDrawing";
import { encryptInWorker } from "../encryption";
import { newStep, toolByKind } from "../steps/stepTools";
import { pdfaOpenDrawing } from "./archiving";
import { openFileForCombine } from "./combining";
import { pdfxOpenDrawing } from "./pressing";
import { type SanitiseChoices, sanitiseOpenDrawing } from "./sanitising";

const onLayer = (name: string, text: string) => `/OC /${name} BDC BT /F 12 Tf 20 20 Td (${text}) Tj ET EMC`;
/** Two layers of one name, as joined drawings have them, and one that the file hides. */
const plan = testPdf(
  {
    3: testPage("/Contents 4 0 R /Resources << /Font << /F 5 0 R >> /Properties << /A 6 0 R /B 7 0 R /C 8 0 R >> >>"),
    4: testStream([onLayer("A", "OurPrice"), onLayer("B", "ListPrice"), onLayer("C", "Remark")].join("\n")),
    5: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    6: "<< /Type /OCG /Name (Prices) >>",
    7: "<< /Type /OCG /Name (Prices) >>",
    8: "<< /Type /OCG /Name (Notes) >>",
  },
  "/OCProperties << /OCGs [6 0 R 7 0 R 8 0 R] /D << /Order [6 0 R 7 0 R 8 0 R] /OFF [8 0 R] >> >>",
);
const everything = Object.fromEntries(SANITISE_CATEGORIES.map((category) => [category, true])) as SanitiseChoices;

const layers = () => appStore.get().pdfLayers.map(({ name, visible }) => `${name} ${visible ? "on" : "off"}`);

/** As somebody has it before them who hid a layer, and shows one that the file hides. */
async function openWithLayersSwitched() {
  const { adapter, drawing, end } = await openForCommands(plan.slice());
  await vi.waitFor(() => expect(layers()).toEqual(["Prices on", "Prices on", "Notes off"]));
  const [ourPrices, , notes] = appStore.get().pdfLayers;
  await adapter.setPdfLayerVisible(ourPrices.id, false);
  await adapter.setPdfLayerVisible(notes.id, true);
  return { drawing, end, saved: async () => loadPdf((await adapter.savePdfReport()).bytes) };
}

const hiddenIn = (document: PDFDocument) =>
  [...new LayerStates(document).hidden].map((layer) => textEntry(document.context.lookup(layer, PDFDict), "Name"));

const cleanTool = { id: "clean", name: "Clean", steps: [newStep(toolByKind("sanitise")!)] };

test.each([
  ["the command", () => sanitiseOpenDrawing(everything, false)],
  ["a custom tool", () => runActionOnOpenDrawing("clean")],
])("%s takes the layers that people have hidden, and leaves those that they see", async (_, clean) => {
  setActionLists([cleanTool]);
  const { end, saved } = await openWithLayersSwitched();
  expect(await clean()).toBeTruthy();
  const [page] = (await saved()).getPages();
  const content = new TextDecoder().decode(pageContentBytes(page.node));
  expect(["OurPrice", "ListPrice", "Remark"].filter((text) => content.includes(text))).toEqual(["ListPrice", "Remark"]);
  await vi.waitFor(() => expect(layers()).toEqual(["Prices on", "Notes on"]));
  await undo();
  await vi.waitFor(() => expect(layers()).toEqual(["Prices off", "Prices on", "Notes on"]));
  setActionLists([]);
  await end();
});

test.each([
  ["for keeping", () => pdfaOpenDrawing("2b", false)],
  ["for the press", () => pdfxOpenDrawing("x4", false)],
])("a file %s opens with the layers that people saw", async (_, convert) => {
  const { end, saved } = await openWithLayersSwitched();
  expect(await convert()).toMatchObject({ ok: true });
  expect(hiddenIn(await saved())).toEqual(["Prices"]);
  await end();
});

/** As if the drawing had been opened from this file. */
function openedFrom(drawing: Drawing, bytes: Uint8Array): File {
  const file = new File([bytes as BlobPart], "plan.pdf");
  notePickedFile(drawing, file);
  viewerStore.set({ tabs: { tabs: [{ id: drawing.id, name: file.name, dirty: true, drawing }], active: drawing.id } });
  return file;
}

test("a protected drawing joins others with the layers that people see", async () => {
  const { drawing, end } = await openWithLayersSwitched();
  const passwords = { openPassword: "", permissionsPassword: "key", permissions: DEFAULT_PERMISSIONS };
  const file = openedFrom(drawing, await encryptInWorker(plan.slice(), { kind: "passwords", ...passwords }));
  const { content } = await openFileForCombine(file, 1);
  viewerStore.set({ tabs: { tabs: [], active: null } });
  expect(hiddenIn(await loadPdf(content as Uint8Array))).toEqual(["Prices"]);
  await end();
});

test("what people hide in a drawing doesn't come to light where its page becomes a layer", async () => {
  const { drawing, end, saved } = await openWithLayersSwitched();
  const file = openedFrom(drawing, plan);
  const placing = { position: "origin", size: "same", copyLayers: false } as const;
  expect(await importAsLayer({ file, sourcePage: 1, name: "Copy", ...placing })).toBe(true);
  viewerStore.set({ tabs: { tabs: [], active: null } });
  const streams = (await saved()).context.enumerateIndirectObjects().map(([, object]) => object);
  const drawn = streams.map((object) =>
    object instanceof PDFRawStream ? contentText(decodedStreamBytes(object, 1e6)!) : "",
  );
  const count = (text: string) => drawn.join().split(text).length - 1;
  expect(["OurPrice", "ListPrice", "Remark"].map(count)).toEqual([1, 2, 2]);
  await end();
});

/*
 * Builds small PDFs, registers each as the picked file of an open tab, and checks what
 * `bytesForOthers` gives out. One test carries a layer's visibility from the tab into the file,
 * the other makes sure that text deleted by an appended update can't be found in the bytes.
 */
import { noteSwitched, switchAsBefore } from "@app/adapter/markups/switchedLayers";
import { tabOf } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { markupsAsUpdate } from "@quorvel/annotations/pdf/save-update/markupUpdate";
import { joinBytes } from "@quorvel/core/bytes";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import type { OptionalContentConfig } from "@quorvel/viewer/document/renderer/rendererLibrary";
import { expect, test } from "vitest";
import { notePickedFile } from "../tabs/pickedFile";
import { bytesForOthers } from "./presentFiles";

test("other people don't see the layers that are hidden in a file's tab", async () => {
  const layer = "<< /Type /OCG /Name (Prices) >>";
  // The empty /D hides nothing, so the count of hidden layers starts at 0 and can rise only
  // through what the tab notes.
  const bytes = testPdf({ 3: testPage(), 10: layer }, "/OCProperties << /OCGs [10 0 R] /D << >> >>");
  const file = new File([bytes as BlobPart], "plan.pdf");
  const drawing = makeDrawing({ name: file.name, bytes, pageIds: newPageIds(1) });
  // Without both the noted file and its tab in the store, `fileForOthers` finds no tab and returns
  // early, before it handles layers or deleted content.
  notePickedFile(drawing, file);
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: null } });
  const hiddenForOthers = async () => new LayerStates(await loadPdf(await bytesForOthers(file))).hidden.size;
  expect(await hiddenForOthers()).toBe(0);

  // The key "10R" has to match object 10 of the PDF above, or hiding it would reach no layer in
  // the file.
  const layers = new Map([["10R", { name: "Prices", visible: true }]]);
  const config = layers as unknown as OptionalContentConfig;
  switchAsBefore(drawing, config);
  layers.set("10R", { name: "Prices", visible: false });
  noteSwitched(drawing, config);
  expect(await hiddenForOthers()).toBe(1);
});

test("other people find nothing in a file that was deleted before it was saved", async () => {
  const note = "<< /Type /Annot /Subtype /Text /NM (note) /Rect [10 10 30 30] /F 4 /Contents (Too dear) >>";
  const before = testPdf({ 3: testPage("/Annots [5 0 R]"), 5: note });
  // An empty list of markups with "note" among the held ids deletes that note, but joined behind
  // the old bytes the update leaves its text in them.
  const update = await markupsAsUpdate(before, [], { heldIds: new Set(["note"]) });
  const bytes = joinBytes([before, update!]);
  const file = new File([bytes as BlobPart], "plan.pdf");
  const drawing = makeDrawing({ name: file.name, bytes, pageIds: newPageIds(1) });
  notePickedFile(drawing, file);
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: null } });
  // Finding the text in the input first shows that the search works, so its absence afterwards
  // means something.
  expect([bytes, await bytesForOthers(file)].map((sent) => latin1Text(sent).includes("Too dear"))).toEqual([
    true,
    false,
  ]);
});

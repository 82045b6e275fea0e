/*
 * Draws on a drawing, waits until its draft and a copy of its file are stored, then clears the
 * browser's storage from outside the page and expects both back without another change. In the
 * second case an older draft lies at the same key beforehand, and has to return together with the
 * new square.
 */
import { noteChange, tabOf } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { draftHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { draftStorage } from "../drafts/draftStorage";
import { readKeptWork } from "../drafts/draftTexts";
import { installSaveWatch } from "./saveWatch";

test.each([
  ["unsaved drawings are", null],
  ["an older draft that waits for an answer is, too,", "old"],
])("when the browser clears its storage, %s kept anew", async (_, older) => {
  setCurrentAdapter(fakeAdapter());
  installSaveWatch();
  const name = `${crypto.randomUUID()}.pdf`; // the drawing of the case before is kept anew, too
  const bytes = new TextEncoder().encode(`%PDF ${name}`);
  const square = (id: string) =>
    createAnnotation("square", { id, page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });
  // It has to lie there before `layOver` looks for drafts. Its `seq` of 1 is below whatever
  // `nextSeq` gives, which is at least the present time.
  if (older) await draftStorage().keep(name, { name, at: 5, seq: 1, xfdf: writeXfdf([square(older)]) });
  const drawing = makeDrawing({ name, bytes, pageIds: newPageIds(1) });
  drawing.disk = { bytes, plain: bytes, from: bytes };
  drawing.drafts = [{ key: name, pageIds: drawing.pageIds }];
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: drawing.id } });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  await draftHooks.layOver?.(drawing);
  drawing.store.add(square("a"));
  // `keepAnew` writes the drawing's own draft and file copy again only while it is unsaved.
  noteChange(drawing);

  // Gives the ids of the kept markups, older ones first, and how many file copies bear this name.
  const kept = async () => {
    const work = readKeptWork(await draftStorage().read(name));
    const files = await (await draftStorage().durable).listFiles();
    return [work && [...work.markups.keys()], files.filter((file) => file.name === name).length];
  };
  // Without this wait, the first write could land after the clearing and pass for one that was
  // made anew.
  await expect.poll(kept).toEqual([older ? [older, "a"] : ["a"], 1]);
  await cdp().send("Storage.clearDataForOrigin", { origin: location.origin, storageTypes: "indexeddb" });
  await expect.poll(kept).toEqual([older ? [older, "a"] : ["a"], 1]);
});

import { makeDrawing, newPageIds, noteChange, tabOf } from "@app/state/drawing";
import { draftHooks, setCurrentAdapter } from "@app/state/engine-access";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { viewerStore } from "@app/state/viewer-store";
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { draftStorage, readKeptWork } from "../drafts";
import { installSaveWatch } from ".";

test("when the browser clears its storage, unsaved drawings are kept anew", async () => {
  setCurrentAdapter(fakeAdapter());
  installSaveWatch();
  const bytes = new TextEncoder().encode("%PDF plan");
  const drawing = makeDrawing({ name: "plan.pdf", bytes, pageIds: newPageIds(1) });
  drawing.disk = { bytes, plain: bytes, from: bytes };
  drawing.drafts = [{ key: "plan.pdf", pageIds: drawing.pageIds }];
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: drawing.id } });
  await draftHooks.layOver?.(drawing);
  drawing.store.add(createAnnotation("square", { id: "a", page: 0, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 }));
  noteChange(drawing);

  const kept = async () => {
    const work = readKeptWork(await draftStorage().read("plan.pdf"));
    const files = await (await draftStorage().durable).listFiles();
    return [work?.markups.has("a"), files.length];
  };
  await expect.poll(kept).toEqual([true, 1]);
  await cdp().send("Storage.clearDataForOrigin", { origin: location.origin, storageTypes: "indexeddb" });
  await expect.poll(kept).toEqual([true, 1]);
});

/*
 * Tries random page edits, undo, redo, drawing and showing again on one small drawing. The works
 * of a round are started without waiting for each other, so that they can overlap; once all have
 * settled, the saved PDF, the markup store, the page list and the joins between pages have to
 * agree. Every choice follows from the number of the trial, so the same number gives the same
 * random numbers, though not the same timing.
 */
import type { Adapter } from "@app/adapter/engine/adapter";
import { redo, undo } from "@app/drawings/undo-timeline";
import { appStore } from "@app/state/app-store";
import { measureStore } from "@app/state/panel-stores";
import { type Drawing, frontDrawing, inTurn } from "@app/state/drawing";
import { createAnnotation } from "@quorvel/annotations/model/operations";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { customScale } from "@quorvel/measure/scales";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { bytesAsBlob } from "@quorvel/pdf/files/byteRangeSources";
import { joinBytes } from "@quorvel/pdf/security/standard-handler/bytes";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { deletePages, insertBlank, movePages, rotatePages } from "../pageOrder";
import { openForCommands } from "../testCommands";

let adapter: Adapter;
let drawing: Drawing;
let isRanged = false;
const FILE = testDrawing(["", "", "", ""]);
/**
 * Gives sorted text such as "m0@1 m1@3", with pages counted from 1, so that the order of the
 * markups doesn't matter when two lists are compared.
 */
const marks = (markups: readonly { readonly id: string; readonly page: number }[]) => markups.map(({ id, page }) => `${id}@${page + 1}`).sort().join(" ");
async function state() {
  let bytes: Uint8Array;
  if (isRanged) {
    const plan = (await adapter.savePdfAppend())!;
    // The plan holds only what is appended, so it is joined to the start of the original file to
    // get a whole PDF.
    bytes = joinBytes([FILE.subarray(0, plan.baseSize), plan.update]);
  } else bytes = await adapter.savePlainPdf();
  const sizes = (await loadPdfAsIs(bytes)).getPages().map((page) => `${page.getWidth()}x${page.getHeight()}r${page.getRotation().angle}`);
  const { xfdf } = await readPdfAnnotations(bytes);
  // Compares what a reader finds in the saved file with the store: the same ids, on the same
  // pages.
  expect(marks(xfdf ? readXfdf(xfdf).annotations : [])).toEqual(marks(drawing.store.all()));
  expect(appStore.get().doc.pages.length).toBe(sizes.length);
  expect(drawing.pageIds.length).toBe(sizes.length);
  return [marks(drawing.store.all()), sizes.join(" "), Object.keys(appStore.get().scales).join()].join(" | ");
}
const seeds = Array.from({ length: 14 }, (_, index) => index + 1);
test.each(seeds)("trial %s", { timeout: 120000 }, async (start) => {
  let seed = start * 7919;
  // Gives 0 to n - 1. Trial 1 starts with seed 7919; the first call makes it 626273788, which is
  // 2446381 after the shift, so n = 4 gives 1.
  const rnd = (n: number) => { seed = (seed * 1103515245 + 12345) & 0x7fffffff; return (seed >> 8) % n; };
  const opened = await openForCommands(FILE);
  ({ adapter, drawing } = opened);
  // Trials 3, 6, 9 and 12 have no bytes in memory; their drawing is read from a blob, and `state`
  // saves it by appending.
  isRanged = start % 3 === 0;
  if (isRanged) {
    Object.assign(drawing, { bytes: null, disk: null, file: bytesAsBlob(FILE), seen: { size: FILE.length, digest: "" } });
    await inTurn((turn) => adapter.showDrawing(drawing, turn));
  }
  adapter.setPageScale(2, customScale(1, "mm", 7, "mm"));
  const log: string[] = [];
  const states = [await state()];
  let next = 0;
  const flush = () => adapter.engineHandles()?.markup?.history.flush();
  try {
    measureStore.set({ joins: [{ id: "j-1", from: 1, to: 4, fromLine: [{ x: 0, y: 0 }, { x: 9, y: 0 }], toLine: [{ x: 0, y: 0 }, { x: 9, y: 0 }] }] });
    // Ids go with their pages while numbers change, so these two tell later which sheets the join
    // has to connect.
    const [one, , , four] = drawing.pageIds;
    for (let round = 0; round < 12; round++) {
      const works: Promise<unknown>[] = [];
      for (let step = 0; step < 3; step++) {
        // Earlier works of the round may still be under way, so the number can stand for another
        // page once the work runs.
        const count = drawing.pageIds.length;
        const page = 1 + rnd(count);
        // Kinds 7 to 9 draw a markup, and so do 0, 1 and 3 when the count of pages forbids their
        // edit.
        const kind = rnd(10);
        if (kind === 0 && count > 2) { log.push(`delete ${page}`); works.push(deletePages([page])); }
        else if (kind === 1 && count > 1) { const to = page === 1 ? count + 1 : 1; log.push(`move ${page} ${to}`); works.push(movePages([page], to)); }
        else if (kind === 2) { log.push(`turn ${page}`); works.push(rotatePages([page], 90)); }
        else if (kind === 3 && count < 8) { log.push(`blank ${page}`); works.push(insertBlank([page], "before", 1, { width: 300, height: 400 })); }
        else if (kind === 4) { log.push("undo"); works.push(undo()); }
        else if (kind === 5) { log.push("redo"); works.push(redo()); }
        else if (kind === 6) { log.push("tab"); works.push(inTurn(async (turn) => { await adapter.leaveDrawing(turn); await adapter.showDrawing(drawing, turn); })); }
        else { const id = `m${next++}`; log.push(`draw ${id} ${page}`); try { if (frontDrawing() === drawing) { drawing.store.add([createAnnotation("square", { page: page - 1, box: { x1: 0, y1: 0, x2: 50, y2: 50 }, rotation: 0 }, { idGenerator: () => id })]); flush(); } } catch {} }
        // About every other step waits up to 59 ms, so that works meet at different stages.
        if (rnd(2)) await new Promise((resolve) => setTimeout(resolve, rnd(60)));
      }
      await Promise.all(works);
      await adapter.settleBackgroundWork();
      log.push("|");
      await state();
      // A join that is left must still connect the same two sheets, wherever they are now.
      for (const { from, to } of measureStore.get().joins) expect([drawing.pageIds[from - 1], drawing.pageIds[to - 1]]).toEqual([one, four]);
      // It may be gone only if one of its pages is.
      if (drawing.pageIds.includes(one!) && drawing.pageIds.includes(four!)) expect(measureStore.get().joins).toHaveLength(1);
    }
  } catch (error) {
    // The log names the steps in the order they were started, with a bar after each round that
    // settled.
    throw new Error(`${isRanged} ${log.join(", ")}\n${(error as Error).message}`);
  } finally { await opened.end(); }
});

import type { Adapter } from "@app/adapter/engine/adapter";
import { redo, undo } from "@app/drawings/undo-timeline";
import { appStore } from "@app/state/app-store";
import { type Drawing, inTurn } from "@app/state/drawing";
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
const marks = (markups: readonly { readonly id: string; readonly page: number }[]) => markups.map(({ id, page }) => `${id}@${page + 1}`).sort().join(" ");
async function state() {
  let bytes: Uint8Array;
  if (isRanged) {
    const plan = (await adapter.savePdfAppend())!;
    bytes = joinBytes([FILE.subarray(0, plan.baseSize), plan.update]);
  } else bytes = await adapter.savePlainPdf();
  const sizes = (await loadPdfAsIs(bytes)).getPages().map((page) => `${page.getWidth()}x${page.getHeight()}r${page.getRotation().angle}`);
  const { xfdf } = await readPdfAnnotations(bytes);
  expect(marks(xfdf ? readXfdf(xfdf).annotations : [])).toEqual(marks(drawing.store.all()));
  expect(appStore.get().doc.pages.length).toBe(sizes.length);
  expect(drawing.pageIds.length).toBe(sizes.length);
  return [marks(drawing.store.all()), sizes.join(" "), Object.keys(appStore.get().scales).join()].join(" | ");
}
const seeds = Array.from({ length: 14 }, (_, index) => index + 1);
test.each(seeds)("trial %s", { timeout: 120000 }, async (start) => {
  let seed = start * 7919;
  const rnd = (n: number) => { seed = (seed * 1103515245 + 12345) & 0x7fffffff; return (seed >> 8) % n; };
  const opened = await openForCommands(FILE);
  ({ adapter, drawing } = opened);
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
    for (let step = 0; step < 11; step++) {
      const count = drawing.pageIds.length;
      const page = 1 + rnd(count);
      const kind = rnd(9);
      if (kind === 0 && count > 1) { log.push(`delete ${page}`); expect(await deletePages([page])).toBe(true); }
      else if (kind === 1 && count > 1) { const to = page === 1 ? count + 1 : 1; log.push(`move ${page} ${to}`); expect(await movePages([page], to)).toBe(true); }
      else if (kind === 2) { log.push(`turn ${page}`); expect(await rotatePages([page], rnd(2) ? 90 : 180)).toBe(true); }
      else if (kind === 3) { log.push(`blank ${page}`); expect(await insertBlank([page], "before", 1 + rnd(2), { width: 300, height: 400 })).toBe(true); }
      else if (kind === 4 && drawing.store.all().length) { const all = drawing.store.all(); const { id } = all[rnd(all.length)]!; log.push(`remove ${id}`); drawing.store.remove([id]); flush(); }
      else if (kind === 5) { log.push("tab"); await inTurn(async (turn) => { await adapter.leaveDrawing(turn); await adapter.showDrawing(drawing, turn); }); expect(await state()).toBe(states.at(-1)); continue; }
      else { const id = `m${next++}`; log.push(`draw ${id} ${page}`); drawing.store.add([createAnnotation("square", { page: page - 1, box: { x1: 0, y1: 0, x2: 50, y2: 50 }, rotation: 0 }, { idGenerator: () => id })]); flush(); }
      states.push(await state());
    }
    for (let round = 0; round < 2; round++) {
      for (let at = states.length - 2; at >= 0; at--) {
        log.push("undo"); expect(await undo()).toBe(true); expect(await state()).toBe(states[at]);
        if (rnd(4) === 0) { log.push("tab"); await inTurn(async (turn) => { await adapter.leaveDrawing(turn); await adapter.showDrawing(drawing, turn); }); expect(await state()).toBe(states[at]); }
      }
      for (let at = 1; at < states.length; at++) { log.push("redo"); expect(await redo()).toBe(true); expect(await state()).toBe(states[at]); }
    }
  } catch (error) {
    throw new Error(`${isRanged} ${log.join(", ")}\n${(error as Error).message}`);
  } finally { await opened.end(); }
});

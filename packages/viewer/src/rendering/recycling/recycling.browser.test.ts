/*
 * Draws one page three times and puts a new renderer worker in place after each round, then checks
 * that the pictures are identical. In a round, the recycler hands out a ticket, the transfer hooks
 * into the current worker's message handler, and the render sends its operator list, whose entries
 * are null afterwards. The ticket goes back after the page's cleanup, and that return starts the
 * swap which the next round builds on.
 */
import { expect, test } from "vitest";
import { workerBootstrap } from "../../document/opening/workerScript";
import { builtOperatorLists, pageProxyId, rendererWorkerOf, renderProgress } from "../../document/renderer/innerState";
import { loadRenderer, RENDERER_WORKER_SCRIPT } from "../../document/renderer/loadRenderer";
import { newWorkerLike, swapRendererWorker } from "../../document/renderer/workerSwap";
import { testDrawing } from "../../document/testDrawings";
import { OperatorListTransfer } from "./operatorListTransfer";
import { RendererRecycler } from "./rendererRecycler";

const HOUSE = `1 0 0 rg 20 20 60 40 re f 0 0 1 RG 4 w 10 60 m 50 90 l 90 60 l S
  BT /F1 30 Tf 100 30 Td (Site) Tj ET`;

test("a page is drawn the same by worker after worker, though the page gives its drawing list away", async () => {
  const library = await loadRenderer();
  library.GlobalWorkerOptions.rendererSrc = workerBootstrap(RENDERER_WORKER_SCRIPT);
  const drawing = await library.getDocument({ data: testDrawing([HOUSE]), standardFontDataUrl: "/standard_fonts/" })
    .promise;
  const transfer = new OperatorListTransfer(1);
  transfer.counting = true;
  const installOn = async (worker = rendererWorkerOf(drawing)!) => {
    await worker.promise;
    expect(transfer.install(worker.messageHandler)).toBe(true);
  };
  const recycler = new RendererRecycler(() => swapRendererWorker(drawing, newWorkerLike));
  const pictures = new Set<string>();
  const page = await drawing.getPage(1);

  for (let round = 1; round <= 3; round++) {
    const ticket = await recycler.enter();
    // Every swap brings another message handler, so the transfer must be installed anew each
    // round. Installing twice on one handler answers false, so the true expected here also shows
    // that the handler is new.
    await installOn();
    const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
    const task = page.render({ canvas, viewport: page.getViewport({ scale: 1 }) });
    const end = transfer.begin(pageProxyId(page)!, true, () => renderProgress(task)?.operatorList ?? null);
    await task.promise;
    const [list] = builtOperatorLists(page);
    expect(list.argsArray.every((operands) => operands === null)).toBe(true);
    expect(end()).toBe(true);
    page.cleanup();
    pictures.add(canvas.toDataURL());
    // A size of 0 still counts as a drawn page, and the default plan recycles after one page.
    recycler.leave(ticket, 0);
    await recycler.settled();
    expect(recycler).toMatchObject({ recycles: round, failures: 0 });
  }
  expect(pictures.size).toBe(1);
  expect(transfer.stats.movedBytes).toBeGreaterThan(0);
  recycler.destroy();
  await drawing.loadingTask.destroy();
});

/*
 * Drives the recycler, the operator list transfer and the render counts without a real worker. The
 * recycler gets a swap and timers that merely record what they are handed, so a test decides when
 * a swap ends and when the drain time is over. The transfer sends through a channel that detaches
 * buffers, so a test can compare what is left in the page's list with what arrived.
 */
import { expect, test, vi } from "vitest";
import type { OperatorList } from "../../document/renderer/rendererLibrary";
import { OperatorListTransfer } from "./operatorListTransfer";
import { type RecyclePlan, RendererRecycler } from "./rendererRecycler";
import { RenderStats } from "./renderStats";

/**
 * A timer runs after the microtasks already queued, so promise chains that can go on have done so
 * by then.
 */
const tick = () => new Promise<void>((resolve) => setTimeout(resolve));

/** A recycler whose swaps and drain time are ended by the test. */
function controlled(plan: Partial<RecyclePlan> = {}) {
  const swaps: ((done: boolean | Error) => void)[] = [];
  const timers: { action: () => void; ms: number }[] = [];
  const recycler = new RendererRecycler(
    () =>
      new Promise((resolve, reject) => {
        swaps.push((done) => (done instanceof Error ? reject(done) : resolve(done)));
      }),
    plan,
    { set: (action, ms) => timers.push({ action, ms }), clear: () => {} },
  );
  return { recycler, swaps, timers };
}

/** Whether a promise has settled by now. */
async function settledNow(promise: Promise<unknown>): Promise<boolean> {
  let settled = false;
  promise.then(() => {
    settled = true;
  });
  await tick();
  return settled;
}

test("recycles after each whole page that the worker drew, once running renders are done", async () => {
  const { recycler, swaps } = controlled();
  // Without a size, `leave` passes −1, which is not counted as a drawn page, so no recycle begins.
  recycler.leave(await recycler.enter());
  expect(recycler.busy).toBe(false);

  // Both tickets are taken before either is given back, because `enter` waits once a recycle is
  // pending.
  const [drawn, running] = [await recycler.enter(), await recycler.enter()];
  expect(recycler.leave(drawn, 0)).toBe(false);
  const waiting = recycler.enter();
  expect(swaps).toHaveLength(0);
  recycler.leave(running);
  // The swap is called synchronously within `leave`, up to its first await, so no tick is needed
  // before this check.
  expect(swaps).toHaveLength(1);
  expect(await settledNow(waiting)).toBe(false);
  swaps[0](true);
  await waiting;
  expect(recycler).toMatchObject({ recycles: 1, failures: 0, lastSwapInFlight: 0, count: { bytes: 0, pages: 0 } });
});

test.each([false, new Error("no worker")])("a swap that fails (%s) lets waiting renders in", async (outcome) => {
  const { recycler, swaps } = controlled();
  // No ticket is held, so the swap starts at once and `swaps[0]` exists before the outcome is
  // given.
  recycler.recycleSoon();
  const waiting = recycler.enter();
  swaps[0](outcome);
  await waiting;
  expect(recycler).toMatchObject({ recycles: 0, failures: 1, busy: false, inFlight: 1 });
});

test("a plan waits for its bytes or its pages; values that make no sense are left out", async () => {
  const { recycler } = controlled({ bytes: 100, pages: 3, drainMs: -1 });
  // A drain time of −1 is below the least allowed value, 0, so the default of 8000 stands in.
  expect(recycler.plan).toEqual({ bytes: 100, pages: 3, drainMs: 8000 });
  recycler.leave(await recycler.enter(), 60);
  expect(recycler.busy).toBe(false);
  // 60 + 40 reaches the limit of 100 bytes on the second page, before the limit of three pages.
  recycler.leave(await recycler.enter(), 40);
  expect(recycler.busy).toBe(true);
});

test("cuts what still runs after the drain time, even if its render begins only then", async () => {
  const { recycler, swaps, timers } = controlled();
  // The throw must not stop the recycler from cutting the other renders or from starting the swap.
  const cancel = vi.fn(() => {
    throw new Error("already over");
  });
  const slow = await recycler.enter(cancel);
  const notYetDrawing = await recycler.enter();
  recycler.recycleSoon();
  expect(timers[0].ms).toBe(8000);
  timers[0].action();
  expect(cancel).toHaveBeenCalledOnce();
  expect(swaps).toHaveLength(1);

  const cancelLate = vi.fn();
  // This ticket was cut while it still had the default action that does nothing, so the action
  // given now runs at once instead of being stored.
  recycler.onCut(notYetDrawing, cancelLate);
  expect(cancelLate).toHaveBeenCalledOnce();
  expect(recycler.wasCut(slow)).toBe(true);
  // `leave` forgets that a ticket was cut, so `wasCut` has to be asked first. The 50 bytes of a
  // cut render are not counted.
  expect([recycler.leave(slow, 50), recycler.leave(notYetDrawing)]).toEqual([true, true]);
  expect(recycler).toMatchObject({ cuts: 2, count: { bytes: 0, pages: 0 } });
  swaps[0](true);
  await recycler.settled();
});

test("a destroyed recycler never swaps again but lets renders in", async () => {
  const { recycler, swaps } = controlled();
  // This ticket is never given back, which keeps the recycle draining, so `destroy` meets it
  // before any swap has begun.
  await recycler.enter();
  recycler.recycleSoon();
  const waiting = recycler.enter();
  recycler.destroy();
  recycler.leave(await waiting, 1e9);
  recycler.recycleSoon();
  expect(swaps).toHaveLength(0);
  expect(recycler.busy).toBe(false);
});

/** A worker's channel that takes buffers away as a real one does. */
function channel() {
  const received: unknown[] = [];
  const send = (_name: string, data: unknown, transfers?: Transferable[]) => {
    // Transferring detaches the buffers on the sender's side, so arrays that were sent read as
    // length 0 afterwards.
    received.push(structuredClone(data, { transfer: transfers }));
  };
  return { received, send };
}

const path = (...numbers: number[]) => [91, [Float32Array.from(numbers)], new Float32Array(4)];

function listOf(...argsArray: OperatorList["argsArray"]): OperatorList {
  return { fnArray: argsArray.map(() => 91), argsArray };
}

test("what an allowing render has sent is dropped from the page's list, and told at its end", () => {
  const transfer = new OperatorListTransfer();
  const handler = channel();
  expect([transfer.install(handler), transfer.install(handler), transfer.install(null)]).toEqual([true, false, false]);
  const list = listOf(path(1, 2), path(3, 4), null);
  // Two renders share page 7, and the region render does not allow dropping. While it runs, the
  // list must keep its entries, so the first send drops nothing and the second does.
  const end = transfer.begin(7, true, () => list);
  const endRegion = transfer.begin(7, false, () => null);

  const sendRest = () => handler.send("AppendOperatorList", { pageProxyId: 7, argsArray: list.argsArray.slice(1) });
  sendRest();
  expect(list.argsArray[1]).not.toBeNull();
  expect(endRegion()).toBe(false);
  sendRest();
  expect(list.argsArray).toEqual([path(1, 2), null, null]);
  expect(handler.received).toEqual(new Array(2).fill({ pageProxyId: 7, argsArray: [path(3, 4), null] }));
  expect([end(), end(), transfer.allows(7)]).toEqual([true, false, false]);
});

test("moves big buffers, each once, and counts", () => {
  const transfer = new OperatorListTransfer(100);
  transfer.counting = true;
  const handler = channel();
  transfer.install(handler);
  const shared = new Float32Array(50);
  // This view starts 4 bytes into its own 200-byte buffer and so covers 196 bytes. It keeps that
  // length after the send, while `shared`, which covers its whole buffer, is emptied.
  const part = new Float32Array(shared.buffer.slice(0), 4);
  // `shared` stands in two entries, and a transfer list that names one buffer twice makes
  // `structuredClone` throw.
  const list = listOf([91, [shared], new Float32Array(4)], [91, [shared]], [91, [part]]);
  transfer.begin(1, true, () => list);
  handler.send("AppendOperatorList", { pageProxyId: 1, argsArray: [...list.argsArray] });
  expect(shared.byteLength).toBe(0);
  expect(part.byteLength).toBe(196);
  expect(handler.received).toHaveLength(1);
  expect(transfer.stats).toEqual({
    messages: 1,
    movedBytes: 400,
    copiedBytes: 0,
    clearedOps: 3,
    dedupeRetries: 1,
    handedBytes: 416,
  });
});

test("counts each render once", () => {
  const stats = new RenderStats();
  const [first, second] = [stats.start(), stats.start()];
  stats.coarseShown(first);
  stats.coarseShown(first);
  stats.finish(first, true);
  // The first render has already finished and is no longer active, so this adds nothing; the one
  // cancellation comes from the second.
  stats.cancel(first);
  stats.cancel(second);
  stats.culled(10, 90);
  expect(stats.counts).toEqual({
    worker: 1,
    main: 0,
    culled: 1,
    opsKept: 10,
    opsSkipped: 90,
    started: 2,
    cancelled: 1,
    coarse: 1,
  });
});

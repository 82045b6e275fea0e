/*
 * Tests the client that sends page edits and reads to a worker, with a fake worker that records
 * messages and replies on demand. Each test makes requests without awaiting them, inspects what
 * was sent, then plays the worker's part. Covered are the sharing of one sent file, the fallback
 * to the page, the end of an idle worker, and the release of held bytes.
 */
import "@quorvel/editing/pages/workers/page-edits/handlePageEdits"; // loaded late by the client, and slow to load
import { planMove } from "@quorvel/editing/pages/sequence/pagePlan";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import type { PageEditsReply } from "@quorvel/editing/pages/workers/page-edits/pageEditsMessages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PageEditsClient, WorkerBytesSender } from "./workerClient";

type Sent = { readonly id?: number; readonly bytes?: Uint8Array; hold?: number; ref?: number; release?: number };

/** Keeps what it is sent, and answers when the test says so. */
class FakeWorker {
  onmessage: ((event: { data: PageEditsReply }) => void) | null = null;
  onerror: (() => void) | null = null;
  readonly sent: Sent[] = [];
  readonly terminate = vi.fn();

  postMessage(message: Sent): void {
    this.sent.push(message);
  }

  reply(data: PageEditsReply): void {
    this.onmessage?.({ data });
  }
}

const asWorker = (fake: FakeWorker) => fake as unknown as Worker;
const drawing = testPdf({ 3: testPage(), 4: testPage("", "0 0 50 50") });

let workers: FakeWorker[];
let client: PageEditsClient;

beforeEach(() => {
  workers = [];
  // The client calls this when it first needs a worker, so the length of `workers` tells how often
  // one was started.
  client = new PageEditsClient(() => {
    workers.push(new FakeWorker());
    return asWorker(workers.at(-1)!);
  });
});

afterEach(() => {
  vi.useRealTimers();
});

test("a file is sent once while requests on it overlap, and the very bytes come back when nothing changed", async () => {
  const name = client.run(drawing, { kind: "name", name: true });
  const sounds = client.read(drawing, "sounds");
  const [worker] = workers;
  // The first request carries the file as hold 1; the second just refers to it, as the first is
  // still open.
  expect(worker.sent.map(({ hold, ref }) => [hold, ref])).toEqual([
    [1, undefined],
    [undefined, 1],
  ]);
  expect(drawing.length).toBeGreaterThan(0);
  worker.reply({ id: 1, kind: "bytes", same: true, clean: true });
  const { bytes, clean, facts } = await name;
  expect([bytes === drawing, clean]).toEqual([true, true]);
  // An edit gets two replies under one id: the bytes, which settle the result, and later the
  // facts. The request keeps its hold on the file until the second.
  worker.reply({ id: 1, kind: "facts", facts: null });
  expect(await facts).toBeNull();
  worker.reply({ id: 2, kind: "read", value: [] });
  expect(await sounds).toEqual([]);
  // One release for both requests, sent when the last of them is done.
  expect(worker.sent.slice(2)).toEqual([{ release: 1 }]);
});

test("the page does what the worker can't", async () => {
  const plan = { kind: "plan", plan: planMove(2, [0], 2) } as const;
  const refused = client.run(drawing, plan);
  // An error reply fails this request alone: the edit is made in the page, and the worker stays in
  // use for the next one.
  workers[0].reply({ id: 1, kind: "error", error: "the file's bytes are not held" });
  expect((await refused).bytes).not.toBe(drawing);
  const lost = client.run(drawing, plan);
  // A crash ends the worker for good. The waiting edit and the read further down are done in the
  // page, so the count of workers stays at 1.
  workers[0].onerror?.();
  expect((await lost).bytes).not.toBe(drawing);
  expect(workers[0].terminate).toHaveBeenCalled();
  expect(await client.read(drawing, "richMedia")).toEqual([]);
  expect(workers).toHaveLength(1);
  // An error from the page's own attempt reaches the caller. Index 7 counts from 0, hence "Page
  // 8".
  await expect(client.run(drawing, { kind: "rotate", pages: [7], by: 90 })).rejects.toThrow("Page 8 is not in");
});

test("a worker that held a big file ends when it is idle, and the next request starts another", async () => {
  vi.useFakeTimers();
  const big = new Uint8Array(128 * 1024 * 1024 + 1);
  const read = client.read(big, "sounds");
  workers[0].reply({ id: 1, kind: "read", value: [] });
  await read;
  // The idle time of 500 ms starts with the last reply: at 499 the worker still lives, one more
  // ends it.
  vi.advanceTimersByTime(499);
  expect(workers[0].terminate).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(workers[0].terminate).toHaveBeenCalled();
  void client.read(drawing, "sounds");
  expect(workers).toHaveLength(2);
});

test("a file that another one replaced is not released by number", () => {
  const sender = new WorkerBytesSender();
  const worker = new FakeWorker();
  // Both arrays hold the same byte, but files are told apart by identity, so the second is sent
  // anew as hold 2 and replaces the first.
  const releaseFirst = sender.post(asWorker(worker), {}, Uint8Array.of(1));
  const releaseSecond = sender.post(asWorker(worker), {}, Uint8Array.of(1));
  releaseFirst();
  releaseSecond();
  releaseSecond();
  // Sent were hold 1, hold 2 and release 2. Releasing the replaced file sends nothing, nor does a
  // second call of the same release.
  expect(worker.sent.map(({ hold, release }) => hold ?? release)).toEqual([1, 2, 2]);
});

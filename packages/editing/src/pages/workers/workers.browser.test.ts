/*
 * Posts PDFs built in memory to real page edits and page actions workers and checks their replies.
 * Messages that need an answer go through `exchange`, which also registers the worker to be
 * terminated after the test. The first test depends on the order of its messages: the bytes held
 * under 5 serve the later requests until they are released.
 */
import { afterEach, expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { planMove } from "../sequence/pagePlan";
import { testPage, testPdf } from "../testPdfs";
import { createPageActionsWorker, createPageEditsWorker } from "./createWorkers";
import type { PageEditsReply, PageEditsRequest, ReleaseMessage } from "./page-edits/pageEditsMessages";

const workers: Worker[] = [];

afterEach(() => {
  // `splice(0)` empties the list as it hands the workers over, so the next test starts with none.
  for (const worker of workers.splice(0)) worker.terminate();
});

/** Sends one message and waits for so many replies. */
function exchange<Reply>(worker: Worker, message: unknown, count = 1): Promise<Reply[]> {
  if (!workers.includes(worker)) workers.push(worker);
  // Handlers are replaced on each call and ids are not compared, so await one call before the next
  // on the same worker. With too few replies the promise stays pending until the test times out.
  return new Promise((resolve, reject) => {
    const replies: Reply[] = [];
    worker.onerror = ({ message: text }) => reject(new Error(text));
    worker.onmessage = ({ data }: MessageEvent<Reply>) => {
      if (replies.push(data) === count) resolve(replies);
    };
    worker.postMessage(message);
  });
}

const markup = "<< /Type /Annot /Subtype /Square /Rect [1 1 9 9] >>";
const drawing = testPdf({ 3: testPage(`/Annots [${markup}]`), 4: testPage("", "0 0 50 50") });

test("pages are edited and read in the worker, on a file that was sent once", async () => {
  const worker = createPageEditsWorker();
  const send = (message: PageEditsRequest, count?: number) => exchange<PageEditsReply>(worker, message, count);
  const plan = { kind: "plan", plan: planMove(2, [0], 2), name: true } as const;
  // The job is answered twice, bytes first and then facts; `hold: 5` lets later requests say `ref:
  // 5` instead of sending the file again.
  const [moved, facts] = await send({ id: 1, bytes: drawing, hold: 5, job: plan }, 2);
  expect(moved).toMatchObject({ id: 1, kind: "bytes", clean: true });
  expect(facts).toEqual({ id: 1, kind: "facts", facts: null });
  const pages = (await loadPdf((moved as { bytes: Uint8Array }).bytes)).getPages();
  expect(pages.map((page) => page.getWidth())).toEqual([50, 200]);

  expect(await send({ id: 2, ref: 5, read: "sounds" })).toEqual([{ id: 2, kind: "read", value: [] }]);
  const [read] = await send({ id: 6, ref: 5, read: "facts" });
  expect(read).toMatchObject({ kind: "read", value: { labels: ["1", "2"], outline: [], portfolio: null } });
  // Page indices count from 0, so index 9 is reported as page 10.
  const [failed] = await send({ id: 3, ref: 5, job: { kind: "rotate", pages: [9], by: 90 } });
  expect(failed).toEqual({ id: 3, kind: "error", error: "Page 10 is not in this document." });
  worker.postMessage({ release: 5 } satisfies ReleaseMessage);
  const [gone] = await send({ id: 4, ref: 5, read: "facts" });
  expect(gone).toEqual({ id: 4, kind: "read-error", error: "the file's bytes are not held" });
});

test("a file whose ids are all written comes back as the same", async () => {
  const worker = createPageEditsWorker();
  const bytes = testPdf({ 3: testPage() });
  const [named] = await exchange<PageEditsReply>(worker, { id: 1, bytes, job: { kind: "name", name: true } }, 2);
  expect(named).toEqual({ id: 1, kind: "bytes", same: true, clean: true });
});

test("page actions are read in the worker, and a file that can't be read has none", async () => {
  const action = "<< /S /URI /URI (https://example.com/) >>";
  const bytes = testPdf({ 3: testPage(`/AA << /O ${action} >>`) });
  expect(await exchange(createPageActionsWorker(), { bytes })).toEqual([
    { actions: [{ open: { kind: "uri", uri: "https://example.com/" }, close: null }] },
  ]);
  // Nine zero bytes are no PDF, and the second message has no bytes at all.
  for (const message of [{ bytes: new Uint8Array(9) }, {}]) {
    expect(await exchange(createPageActionsWorker(), message)).toEqual([{ actions: [] }]);
  }
});

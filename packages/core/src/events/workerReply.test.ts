/*
 * Drives `askOnce` through a mocked worker, whose handlers the tests call by hand in place of real
 * events. They are set by the time `ask` returns, since `askOnce` runs synchronously up to its
 * first `await`. Both tests check how the promise settles and that the worker is terminated
 * exactly once.
 */
import { expect, test, vi } from "vitest";
import { askOnce, type QuestionOptions } from "./workerReply";

function ask(options: QuestionOptions = {}) {
  const worker = { postMessage: vi.fn(), terminate: vi.fn() } as unknown as Worker & {
    onmessage(event: { readonly data: unknown }): void;
    onerror(event: { readonly message: string }): void;
    onmessageerror(): void;
  };
  const answer = askOnce(worker, "question", options);
  return { worker, answer };
}

test("a worker ends with its answer, which comes after the news of how far it is", async () => {
  const onPercent = vi.fn();
  const { worker, answer } = ask({ onPercent });
  worker.onmessage({ data: { percent: 40 } });
  expect(worker.terminate).not.toHaveBeenCalled();
  // `null` has no numeric `percent`, so it counts as the answer.
  worker.onmessage({ data: null });
  expect(await answer).toBeNull();
  expect(onPercent.mock.calls).toEqual([[40]]);
  expect(worker.terminate).toHaveBeenCalledOnce();
});

test("a worker ends when it fails, and when nobody waits for it any more", async () => {
  const lost = ask();
  lost.worker.onerror({ message: "" });
  // An empty message is falsy, so the fixed text takes its place.
  await expect(lost.answer).rejects.toThrow("The worker could not be started.");
  const unreadable = ask({ failure: "The file could not be read." });
  unreadable.worker.onmessageerror();
  await expect(unreadable.answer).rejects.toThrow("The file could not be read.");
  const stop = new AbortController();
  const stopped = ask({ signal: stop.signal });
  stop.abort(new Error("stopped"));
  await expect(stopped.answer).rejects.toThrow("stopped");
  // The signal has aborted already: `throwIfAborted` throws before the question is posted, and
  // `finally` still terminates the worker.
  const late = ask({ signal: stop.signal });
  await expect(late.answer).rejects.toThrow("stopped");
  expect(late.worker.postMessage).not.toHaveBeenCalled();
  for (const { worker } of [lost, unreadable, stopped, late]) expect(worker.terminate).toHaveBeenCalledOnce();
});

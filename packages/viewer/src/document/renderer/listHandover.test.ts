import { expect, test, vi } from "vitest";
import { handOverInSlices } from "./listHandover";

function fakeWorker() {
  const heard: string[] = [];
  const send = vi.fn((name: string, data?: unknown) => {
    const { fnArray } = data as { fnArray?: number[] };
    heard.push(fnArray ? `${fnArray[0]}+${fnArray.length}` : name);
    // Copying takes time.
    for (const end = performance.now() + 3; performance.now() < end; );
  });
  const sendWithPromise = vi.fn(async (name: string) => heard.push(name));
  const worker = {
    promise: Promise.resolve(),
    destroyed: false,
    messageHandler: { send, sendWithPromise, on() {} },
    destroy: vi.fn(() => {
      worker.destroyed = true;
    }),
  };
  handOverInSlices(worker);
  return { worker, heard, send };
}

function listOf(length: number, pageProxyId = 1) {
  const numbers = Array.from({ length }, (_, i) => i);
  return { pageProxyId, fnArray: numbers, argsArray: numbers.map(() => null) };
}

test("a long drawing list reaches the worker whole before it draws, and lets others work meanwhile", async () => {
  const { worker, heard } = fakeWorker();
  await worker.promise;
  const { messageHandler } = worker;
  messageHandler.send("AppendOperatorList", listOf(9500));
  const drawn = messageHandler.sendWithPromise("ExecuteOperatorList");
  expect(heard.length).toBeLessThan(6);
  await messageHandler.sendWithPromise("InitializeGraphics");
  await drawn;
  const slices = Array.from({ length: 10 }, (_, i) => `${i * 1000}+${i < 9 ? 1000 : 500}`);
  expect(heard.filter((name) => name !== "InitializeGraphics")).toEqual([...slices, "ExecuteOperatorList"]);
  expect(heard.indexOf("InitializeGraphics")).toBeLessThan(6);
});

test("a page that is let go of meanwhile isn't handed over any further", async () => {
  const { worker, heard } = fakeWorker();
  await worker.promise;
  const { messageHandler } = worker;
  messageHandler.send("AppendOperatorList", listOf(90_000));
  messageHandler.send("AppendOperatorList", listOf(7, 2));
  messageHandler.send("cleanupPage", { pageProxyId: 1 });
  await messageHandler.sendWithPromise("ExecuteOperatorList");
  expect(heard.slice(-3)).toEqual(["cleanupPage", "0+7", "ExecuteOperatorList"]);
});

test("a worker that can't be given a list whole draws no more", async () => {
  const { worker, send } = fakeWorker();
  await worker.promise;
  send.mockImplementation(() => {
    throw new DOMException("", "DataCloneError");
  });
  worker.messageHandler.send("AppendOperatorList", listOf(1));
  expect(worker.destroy).toHaveBeenCalledOnce();
});

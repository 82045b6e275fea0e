import { expect, test, vi } from "vitest";
import { handOverInSlices } from "./listHandover";

function fakeWorker() {
  const heard: string[] = [];
  const send = vi.fn((name: string, data?: unknown, _transfers?: Transferable[]) => {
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

test("each slice moves the buffers that are its own operands", async () => {
  const { worker, send } = fakeWorker();
  await worker.promise;
  const [moved, copied, inner] = [new Float32Array(2), new Float32Array(2), new Float32Array(2)];
  const argsArray = new Array<unknown>(1500).fill(null);
  Object.assign(argsArray, { 3: [inner], 1200: moved, 1201: copied });
  const list = { ...listOf(1500), argsArray };
  worker.messageHandler.send("AppendOperatorList", list, [moved.buffer, inner.buffer]);
  await worker.messageHandler.sendWithPromise("ExecuteOperatorList");
  expect(send.mock.calls.map(([, , transfers]) => transfers)).toEqual([[], [moved.buffer]]);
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

import { expect, test, vi } from "vitest";
import type { RendererDocument } from "./rendererLibrary";
import { newWorkerLike, swapRendererWorker } from "./workerSwap";
import type { RendererWorker } from "./workers";

class FakeWorker implements RendererWorker {
  destroyed = false;
  readonly handlers = new Map<string, (data: unknown) => unknown>();
  readonly messageHandler = {
    send: vi.fn(),
    sendWithPromise: vi.fn(async (_name: string, data: unknown) => ["answer to", data]),
    on: (name: string, handler: (data: unknown) => unknown) => void this.handlers.set(name, handler),
  };
  constructor(readonly promise: Promise<void> = Promise.resolve()) {}
  destroy() {
    this.destroyed = true;
  }
}

function fakeDocument(cleanup: () => Promise<void> = async () => {}) {
  const worker: RendererWorker = new FakeWorker();
  const transport = { destroyed: false, rendererWorker: worker, messageHandler: new FakeWorker().messageHandler };
  const loadingTask = { _rendererWorker: worker };
  const document = { _transport: transport, loadingTask, cleanup } as unknown as RendererDocument;
  return { document, worker, transport, loadingTask };
}

test("the new worker's font requests go to the parsing worker and back", async () => {
  const { document, worker, transport, loadingTask } = fakeDocument();
  expect(await swapRendererWorker(document, newWorkerLike)).toBe(true);
  expect(worker.destroyed).toBe(true);
  const newWorker = transport.rendererWorker as FakeWorker;
  expect(newWorker).not.toBe(worker);
  expect(loadingTask._rendererWorker).toBe(newWorker);

  const askForFont = newWorker.handlers.get("FontFallback")!;
  expect(await askForFont({ id: "f1" })).toEqual(["answer to", { id: "f1" }]);
  expect(transport.messageHandler.sendWithPromise).toHaveBeenCalledWith("FontFallback", { id: "f1" });
  transport.destroyed = true;
  expect(await askForFont({ id: "f1" })).toBeNull();
});

test("a worker that fails to start is destroyed, and the pages are drawn without it", async () => {
  const { document } = fakeDocument();
  const newWorker = new FakeWorker(Promise.reject(new Error("no script")));
  expect(await swapRendererWorker(document, () => newWorker)).toBe(true);
  await vi.waitFor(() => expect(newWorker.destroyed).toBe(true), 20_000);
});

test("a refused swap destroys nothing", async () => {
  const closing = fakeDocument();
  closing.transport.destroyed = true;
  const closedMeanwhile = fakeDocument(async () => {
    closedMeanwhile.transport.destroyed = true;
  });
  const drawing = fakeDocument(() => Promise.reject(new Error("currently rendering")));
  for (const { document, worker } of [closing, closedMeanwhile, drawing]) {
    expect(await swapRendererWorker(document, newWorkerLike)).toBe(false);
    expect(worker.destroyed).toBe(false);
  }
  const unmade = fakeDocument();
  const fail = () => {
    throw new Error("no worker");
  };
  for (const make of [() => null, fail]) {
    expect(await swapRendererWorker(unmade.document, make)).toBe(false);
  }
  expect(unmade.worker.destroyed).toBe(false);
});

import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { OpenDrawing } from "@app/adapter/engine/openDrawing";
import { afterEach, expect, test, vi } from "vitest";
import { thumbnailPage } from "./pageRenders";

afterEach(() => vi.unstubAllGlobals());

class FakeCanvas {
  getContext = () => ({ canvas: this, drawImage() {} });
}

function openDrawing(): OpenDrawing {
  const box = { x1: 0, y1: 0, x2: 100, y2: 50 };
  // Pixels without `data` send the copy through `drawImage`.
  const render = async () => ({ pixels: { width: 10 }, width: 10, height: 5 });
  const backend = { geometry: () => ({ cropBox: box, rotation: 0 }), render, optionalContentConfig: null };
  return { backend, drawing: { pageIds: ["a"] } } as unknown as OpenDrawing;
}

test("a thumbnail keeps its page's picture, but not the drawing that was closed", async () => {
  vi.stubGlobal("OffscreenCanvas", FakeCanvas);
  const canvas = {} as HTMLCanvasElement;
  const use = { keep: true, reuse: true };
  let open: OpenDrawing | null = openDrawing();
  const picture = await thumbnailPage(open, 0, canvas, 10, use);
  expect(await thumbnailPage(open, 0, canvas, 10, use)).toBe(picture);
  expect(await thumbnailPage(openDrawing(), 0, {} as HTMLCanvasElement, 10, use)).not.toBe(picture);

  const held = new WeakRef(open);
  open = null;
  setFlagsFromString("--expose_gc");
  // A new WeakRef keeps its target alive until the running job ends, so the collection has to wait
  // for a later task.
  await new Promise((done) => setTimeout(done));
  runInNewContext("gc")();
  expect(held.deref()).toBeUndefined();
  // Keeps the canvas reachable during the collection; otherwise its WeakMap entry could go as well
  // and prove nothing.
  expect(canvas).toBeDefined();
});

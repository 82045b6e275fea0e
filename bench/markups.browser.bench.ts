import { makeAdapter } from "@app/adapter/engine";
import type { Adapter } from "@app/adapter/engine/adapter";
import { startEngine } from "@app/adapter/engine/startUp";
import { inTurn } from "@app/state/drawing";
import { loadRenderer, RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer";
import { sheetWithMarkups } from "./manyMarkups";
import type { Result } from "./timing";

const MARKUPS = 10_000;
const MOST_BLOCKED_MS = 100;
const FRAMES_A_SECOND = 30;
const PAN_MS = 3000;

/** A sheet with thousands of markups by another program, from its opening until it is panned. */
export async function run(argument = String(MARKUPS)): Promise<Result[]> {
  const count = Number(argument);
  const bytes = sheetWithMarkups(count);
  const bare = await drawBarely(bytes);
  const blocks = blocksFromNow();
  const started = performance.now();
  const { adapter, close } = await open(bytes);
  const opened = performance.now() - started;
  await adapter.settleBackgroundWork();
  const read = performance.now() - started;
  const just = await frames(adapter);
  await pause(2000);
  const later = await frames(adapter);
  const block = blocks();
  const found = adapter.state.doc?.drawing.store.size;
  await close();
  if (found !== count) throw new Error(`${found} markups were read`);
  const sheet = `a sheet with ${count.toLocaleString("en")} markups`;
  return [
    { name: `Open ${sheet}`, ours: opened, reference: bare },
    { name: `Read the markups of ${sheet}`, ours: read, reference: bare },
    { name: `Longest block with ${sheet}`, ours: block, reference: MOST_BLOCKED_MS },
    { name: `Pan ${sheet}, just opened`, ours: just, reference: FRAMES_A_SECOND, unit: "frames a second" },
    { name: `Pan ${sheet}`, ours: later, reference: FRAMES_A_SECOND, unit: "frames a second" },
  ];
}

async function open(bytes: Uint8Array) {
  const host = document.createElement("div");
  host.style.cssText = "position:fixed;inset:0;width:1440px;height:900px";
  document.body.append(host);
  const adapter = makeAdapter();
  await startEngine(adapter);
  adapter.mount(host);
  await inTurn((turn) => adapter.open(bytes, "markups.pdf", turn));
  const close = async () => {
    await inTurn((turn) => adapter.close(turn));
    host.remove();
  };
  return { adapter, close };
}

async function drawBarely(bytes: Uint8Array): Promise<number> {
  const library = await loadRenderer();
  library.GlobalWorkerOptions.rendererSrc = RENDERER_WORKER_SCRIPT;
  const started = performance.now();
  const task = library.getDocument({ data: bytes.slice() });
  const page = await (await task.promise).getPage(1);
  const viewport = page.getViewport({ scale: 0.6 });
  const canvas = document.createElement("canvas");
  canvas.width = viewport.width;
  canvas.height = viewport.height;
  await page.render({ canvas, viewport, annotationMode: 1 }).promise;
  const time = performance.now() - started;
  await task.destroy();
  return time;
}

/** The longest time that the page didn't answer, from the call on. */
function blocksFromNow(): () => number {
  const blocks = [0];
  const observer = new PerformanceObserver((list) => blocks.push(...list.getEntries().map((task) => task.duration)));
  observer.observe({ type: "longtask" });
  return () => {
    observer.disconnect();
    return Math.max(...blocks);
  };
}

/** Frames a second while the sheet is moved under the pointer, at twice the size that fits. */
async function frames({ state }: Adapter): Promise<number> {
  state.viewer?.setZoom(1.2);
  let shown = 0;
  const started = performance.now();
  while (performance.now() - started < PAN_MS) {
    await new Promise(requestAnimationFrame);
    state.viewer?.scrollBy(shown % 200 < 100 ? 12 : -12, shown % 120 < 60 ? 8 : -8);
    shown++;
  }
  return (1000 * shown) / (performance.now() - started);
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

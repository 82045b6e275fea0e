import { openBytes } from "@app/drawings/opening/openBytes";
import { close, tabsInstalled } from "@app/drawings/tabs/drawingTabs";
import type { Drawing } from "@app/state/drawing/drawing";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { startApp } from "@app/ui/shell/start/startPage";

let started: Promise<void> | null = null;

/** The whole application, in this page. */
function startFrame(): Promise<void> {
  started ??= (async () => {
    document.body.append(Object.assign(document.createElement("div"), { id: "root" }));
    startApp();
    await tabsInstalled;
    await pause(3000); // what comes after the first picture is there, too
  })();
  return started;
}

/** A drawing in the window of the application, from the command to its sharp picture. */
export async function openInFrame(bytes: Uint8Array, name: string) {
  await startFrame();
  const begun = performance.now();
  const drawing = await openBytes(bytes.slice(), name);
  if (!drawing) throw new Error(`${name} could not be opened`);
  const adapter = engineFor(drawing);
  const { viewer } = adapter.engineHandles()!;
  await viewer.whenFirstPainted;
  return { adapter, viewer, drawing, time: performance.now() - begun, close: () => close((drawing as Drawing).id) };
}

/** The longest time that the page didn't answer, from the call on. Blocks of less than 50 ms count as none. */
export function blocksFromNow(): () => number {
  const blocks = [0];
  const observer = new PerformanceObserver((list) => blocks.push(...list.getEntries().map((task) => task.duration)));
  observer.observe({ type: "longtask" });
  return () => {
    blocks.push(...observer.takeRecords().map((task) => task.duration));
    observer.disconnect();
    return Math.max(...blocks);
  };
}

/** Frames a second while something moves a little with each of them. */
export async function framesWhile(move: (dx: number, dy: number) => void, during = 3000): Promise<number> {
  let shown = 0;
  const begun = performance.now();
  while (performance.now() - begun < during) {
    await new Promise(requestAnimationFrame);
    move(shown % 200 < 100 ? 12 : -12, shown % 120 < 60 ? 8 : -8);
    shown++;
  }
  return (1000 * shown) / (performance.now() - begun);
}

/** Until the frame after a piece of work is on the screen. */
export async function timeToFrame(work: () => void): Promise<number> {
  await new Promise(requestAnimationFrame);
  const begun = performance.now();
  work();
  await new Promise(requestAnimationFrame);
  await new Promise((resolve) => setTimeout(resolve));
  return performance.now() - begun;
}

export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

import { loadRenderer, RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";
import { heavySheets, SEGMENTS, show } from "./heavySheets";
import { medianOf, type Result } from "./timing";

const ROUNDS = 3;

/** Sheets passed on the way to another, each looked at for a moment. */
const PASSED = 12;
const GLANCE_MS = 350;

/** A page that stands still for longer is felt. */
const MOST_BLOCKED_MS = 50;

/**
 * A heavy sheet in a viewer of a usual size against the bare renderer drawing as many pixels in its own worker, by
 * turns. Whatever else the machine does only adds time, so the quickest round counts.
 */
export async function run(): Promise<Result[]> {
  const bytes = heavySheets();
  const block = await longestBlock(bytes); // before the bare renderer leaves its garbage to collect
  const first: number[] = [];
  const sharp: number[] = [];
  const bare: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const started = performance.now();
    const sheet = await showFirst(bytes);
    first.push(performance.now() - started);
    await sheet.viewer.whenFirstPainted;
    sharp.push(performance.now() - started);
    const { zoom } = sheet.viewer;
    await sheet.close();
    bare.push(await drawBarely(bytes, zoom));
  }
  const passed = await passSheets();
  const sheet = `an A0 sheet of ${SEGMENTS.toLocaleString("en")} segments`;
  const reference = Math.min(...bare);
  return [
    { name: `First picture of ${sheet}`, ours: Math.min(...first), reference },
    { name: `Sharp picture of ${sheet}`, ours: Math.min(...sharp), reference },
    {
      name: `First picture after ${PASSED} others were passed, against opening it`,
      ours: passed.first,
      reference: Math.min(...first),
    },
    {
      name: `Sharp picture after ${PASSED} others were passed, against opening it`,
      ours: passed.sharp,
      reference: Math.min(...sharp),
    },
    { name: "Longest block while it is zoomed", ours: block, reference: MOST_BLOCKED_MS },
  ];
}

/** Opens the sheet and waits for the first picture of it; the renderer draws on. */
async function showFirst(bytes: Uint8Array) {
  const shown = await show(bytes);
  await new Promise<unknown>((resolve) => {
    shown.viewer.scheduler!.events.on("progress", resolve);
    shown.viewer.scheduler!.events.on("rendered", resolve);
  });
  return shown;
}

/** Leafs through sheets, and gives how long the one where that ends takes to its first and to its sharp picture. */
async function passSheets(): Promise<{ readonly first: number; readonly sharp: number }> {
  const { viewer, close } = await show(heavySheets(PASSED + 2));
  await viewer.whenFirstPainted;
  for (let page = 1; page <= PASSED; page++) {
    viewer.goToPage(page);
    await pause(GLANCE_MS);
  }
  const last = PASSED + 1;
  const { events } = viewer.scheduler!;
  const started = performance.now();
  const timeTo = (event: "progress" | "rendered") =>
    new Promise<number>((resolve) => {
      events.on(event, ({ request }) => request.page === last && resolve(performance.now() - started));
    });
  const [early, sharp] = [timeTo("progress"), timeTo("rendered")];
  viewer.goToPage(last);
  const times = { first: await Promise.race([early, sharp]), sharp: await sharp };
  await close();
  return times;
}

async function drawBarely(bytes: Uint8Array, zoom: number): Promise<number> {
  const library = await loadRenderer();
  library.GlobalWorkerOptions.rendererSrc = RENDERER_WORKER_SCRIPT;
  const started = performance.now();
  const task = library.getDocument({ data: bytes.slice() });
  const page = await (await task.promise).getPage(1);
  const viewport = page.getViewport({ scale: zoom });
  const canvas = document.createElement("canvas");
  canvas.width = viewport.width;
  canvas.height = viewport.height;
  await page.render({ canvas, viewport }).promise;
  const time = performance.now() - started;
  await task.destroy();
  return time;
}

/**
 * Zooms and scrolls while the sheet is drawn, and some time after. In milliseconds: the middle one of the longest blocks
 * of each round, 0 when there was none of 50.
 */
async function longestBlock(bytes: Uint8Array): Promise<number> {
  const { viewer, close } = await showFirst(bytes);
  const { zoom } = viewer;
  const longest: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const blocks = [0];
    const observer = new PerformanceObserver((list) => blocks.push(...list.getEntries().map((task) => task.duration)));
    observer.observe({ type: "longtask" });
    for (let step = 0; step < 12; step++) {
      viewer.setZoom(viewer.zoom * (1.25 + round / 100)); // no zoom twice, since its picture would be there already
      await pause(60);
    }
    for (let step = 0; step < 60; step++) {
      viewer.scrollBy(20, 40);
      await pause(30);
    }
    await pause(2000);
    observer.disconnect();
    longest.push(Math.max(...blocks));
    viewer.setZoom(zoom);
  }
  await close();
  return medianOf(longest);
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

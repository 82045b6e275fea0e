/*
 * Measures opening, panning, memory and saving on one sheet in both viewers, then moving and
 * changing a large selection in the application alone. The plain viewer goes first and is closed
 * again, since its figures are the references for the application's rows. Both parts use the same
 * page, so they run strictly one after the other. Between them stand checks on how many markups
 * were read, moved or left, and these throw, so that no time is reported for work that wasn't
 * done.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { blocksFromNow, framesWhile, openInFrame, pause, timeToFrame } from "./frame";
import { sheetWithMarkups } from "./manyMarkups";
import { openInPlainViewer, savePlainly } from "./plainViewer";
import type { Result } from "./timing";

const MARKUPS = 10_000;
const SELECTED = 5000;
const MOST_BLOCKED_MS = 100;
/**
 * About 16.7 ms, one frame at 60 a second.
 */
const FRAME_MS = 1000 / 60;
const STEPS = 20;

type Shown = Awaited<ReturnType<typeof openInFrame>>;

/** Sheets with thousands of markups by another program, in the application's window and in the plain viewer. */
export async function run(argument = String(MARKUPS)): Promise<Result[]> {
  const count = Number(argument);
  const bytes = sheetWithMarkups(count);
  const plain = await inPlainViewer(bytes);
  return [...(await openingRows(bytes, count, plain)), ...(await selectionRows())];
}

interface Plain {
  readonly open: number;
  readonly block: number;
  /**
   * Frames a second while panning: here more is better, unlike the other figures.
   */
  readonly frames: number;
  readonly save: number;
  /** In MB. */
  readonly held: number;
}

async function inPlainViewer(bytes: Uint8Array): Promise<Plain> {
  const before = await pageMemory();
  // Read again after the scrolling, so opening, zooming and panning count, but not the memory
  // reading or the save.
  const blocks = blocksFromNow();
  const plain = await openInPlainViewer(bytes);
  // The application is zoomed to double as well, so both pan over the same enlargement.
  plain.viewer.currentScale *= 2;
  const frames = await framesWhile((dx, dy) => plain.container.scrollBy(dx, dy));
  const block = blocks();
  // Taken while the document is still open, as what it holds would otherwise be partly given back.
  const held = (await pageMemory()).held - before.held;
  const save = await savePlainly(plain);
  await plain.close();
  return { open: plain.time, block, frames, save, held };
}

async function openingRows(bytes: Uint8Array, count: number, plain: Plain): Promise<Result[]> {
  await openInFrame(sheetWithMarkups(1), "first.pdf");
  await pause(2000); // the worker for the next drawing is there, as the plain viewer's is
  const before = await pageMemory();
  const blocks = blocksFromNow();
  // Begins before the sheet is opened, so the time for reading the markups includes the opening
  // and the background work after it.
  const begun = performance.now();
  const shown = await openInFrame(bytes, "markups.pdf");
  const { viewer, adapter, drawing } = shown;
  await adapter.settleBackgroundWork();
  const read = performance.now() - begun;
  if (drawing.store.size !== count) throw new Error(`${drawing.store.size} markups were read`);
  viewer.setZoom(2 * viewer.zoom);
  const pan = (dx: number, dy: number) => viewer.scrollBy(dx, dy);
  // Panned twice: at once, and again after two seconds of rest. The blocks of both count in the
  // same figure.
  const just = await framesWhile(pan);
  await pause(2000);
  const later = await framesWhile(pan);
  const block = blocks();
  const held = (await pageMemory()).held - before.held;
  viewer.fit("page");
  const saved = await saveOne(shown);
  const sheet = `a sheet with ${count.toLocaleString("en")} markups`;
  return [
    { name: `Open ${sheet}`, ours: shown.time, reference: plain.open },
    { name: `Read the markups of ${sheet}`, ours: read, reference: plain.open },
    { name: `Longest block with ${sheet}`, ours: block, reference: MOST_BLOCKED_MS },
    { name: `Longest block with ${sheet}, against the plain viewer's`, ours: block, reference: plain.block },
    { name: `Memory that scripts hold for ${sheet}`, ours: held, reference: plain.held, unit: "MB" },
    { name: `Pan ${sheet}, just opened`, ours: just, reference: plain.frames, unit: "frames a second" },
    { name: `Pan ${sheet}`, ours: later, reference: plain.frames, unit: "frames a second" },
    { name: `Save one changed markup of ${sheet}`, ours: saved, reference: plain.save },
  ];
}

/** All that the page does for a save, up to the bytes that are put behind the file. */
async function saveOne({ adapter, drawing }: Shown): Promise<number> {
  const [{ id }] = drawing.store.all();
  drawing.store.update(id, (markup) => ({ ...markup, contents: "Changed" }));
  await pause(3000); // the draft is written, too
  const begun = performance.now();
  const plan = await adapter.savePdfAppend({ picture: await adapter.takeSavePicture() });
  const time = performance.now() - begun;
  // A save puts only the change behind the file. More than 4096 bytes for one markup means that
  // more was written than that, and no plan at all is an error too.
  if (!plan || plan.update.length > 4096) throw new Error(`${plan?.update.length} bytes would be added`);
  return time;
}

/** Moves thousands of selected markups with the pointer. */
async function selectionRows(): Promise<Result[]> {
  const shown = await openInFrame(sheetWithMarkups(SELECTED), "selected.pdf");
  const { adapter, viewer, drawing } = shown;
  await adapter.settleBackgroundWork();
  await pause(3000);
  const markups = drawing.store.all();
  adapter.select(markups.map(({ id }) => id));
  await pause(2000);
  // 5000 >> 1 is 2500. Where the store keeps the order of the file that is a square, as
  // sheetWithMarkups draws one at every fourth index.
  const start = placeOn(markups[markups.length >> 1], adapter);
  // Returns a function, so that timeToFrame can start its clock before the event is sent. A move
  // has button -1, meaning that no button changed, while buttons 1 says that the left one is held.
  // Step 20 lies 60 to the right and 40 below the start.
  const point = (type: string, step: number, buttons: number) => () => {
    const [clientX, clientY] = [start.x + 3 * step, start.y + 2 * step];
    const button = type === "pointermove" ? -1 : 0;
    const event = { clientX, clientY, button, buttons, pointerId: 1, pointerType: "mouse", isPrimary: true };
    viewer.element.dispatchEvent(new PointerEvent(type, { ...event, bubbles: true, cancelable: true }));
  };
  // The pointer comes to the place first, with no button held, so what hovering costs doesn't
  // count towards the press.
  await timeToFrame(point("pointermove", 0, 0));
  const press = await timeToFrame(point("pointerdown", 0, 1));
  const steps: number[] = [];
  for (let step = 1; step <= STEPS; step++) steps.push(await timeToFrame(point("pointermove", step, 1)));
  // Let go where the last move ended, so the release adds no distance.
  const release = await timeToFrame(point("pointerup", STEPS, 0));
  // Compares by position with the records taken before the press, so it relies on the store
  // keeping its order and replacing moved records instead of altering them.
  const moved = drawing.store.all().filter((markup, index) => markup.rect.x1 !== markups[index].rect.x1);
  if (moved.length !== SELECTED) throw new Error(`${moved.length} markups were moved`);
  const name = `${SELECTED.toLocaleString("en")} selected markups`;
  return [
    { name: `Press on ${name}`, ours: press, reference: FRAME_MS },
    { name: `Longest step of moving ${name}`, ours: Math.max(...steps), reference: FRAME_MS },
    { name: `Let go of ${name}`, ours: release, reference: FRAME_MS },
    ...(await changeRows(shown, name)),
  ];
}

/** Changes all selected markups at once, in other ways. */
async function changeRows({ adapter, drawing }: Shown, name: string): Promise<Result[]> {
  const ids = drawing.store.all().map(({ id }) => id);
  // The order matters: paste needs the copy, and undo takes back the deletion. 5000 markups become
  // 10,000 with the paste, and the deletion and its undo cancel out, which gives the count checked
  // at the end.
  const changes = {
    Recolour: () => adapter.updateMarkups(ids, { color: "#0000ff" }),
    Copy: () => adapter.copySelected(),
    Paste: () => adapter.paste(),
    Delete: () => adapter.deleteSelected(),
    "Bring back": () => adapter.undo(),
  };
  const results: Result[] = [];
  for (const [what, change] of Object.entries(changes)) {
    // Lets the work after the previous change end before the next is timed.
    await pause(2000);
    results.push({ name: `${what} ${name}`, ours: await timeToFrame(change), reference: FRAME_MS });
  }
  if (drawing.store.size !== 2 * SELECTED) throw new Error(`${drawing.store.size} markups are left`);
  return results;
}

/** In the middle of what is drawn of a markup. */
function placeOn({ page, rect }: Annotation, adapter: Shown["adapter"]): Point {
  // At half height, 1 in from the left edge, which is where sheetWithMarkups draws the left side
  // of a square. The middle of the rectangle could miss a shape that is only an outline.
  const place = adapter.pdfToClient(page, rect.x1 + 1, (rect.y1 + rect.y2) / 2);
  if (!place) throw new Error("the markup isn't on the screen");
  return place;
}

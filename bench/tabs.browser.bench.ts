/*
 * Times changing between two open drawings of 5,000 markups each, then saving 10,000 new markups
 * in a third drawing. The markups of the first tab serve as samples for the save, so both tabs
 * must be open before anything else runs. Each row sets the measured milliseconds beside a fixed
 * limit.
 */
import { activate } from "@app/drawings/tabs/drawingTabs";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { blocksFromNow, openInFrame, pause } from "./frame";
import { sheetWithMarkups } from "./manyMarkups";
import type { Result } from "./timing";

const MARKUPS = 5000;
const DRAWN = 10_000;
const ROUNDS = 4;
const MOST_CHANGE_MS = 500;
const MOST_BLOCKED_MS = 100;

/** Changes the tab between two sheets full of markups, then saves thousands of new ones. */
export async function run(): Promise<Result[]> {
  const tabs = [await openFull("first.pdf"), await openFull("second.pdf")];
  await pause(3000);
  // Begun after the pause, so that blocks while the two files open are left out.
  const blocks = blocksFromNow();
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Rounds 0 and 2 take the first tab, 1 and 3 the second, so no two rounds in a row ask for the
    // same one.
    const { drawing, viewer } = tabs[round % 2];
    const begun = performance.now();
    if (!(await activate(drawing.id))) throw new Error(`${drawing.name} could not be shown`);
    await viewer.whenFirstPainted;
    times.push(performance.now() - begun);
    await pause(1500);
  }
  const change = `Change to a tab with ${MARKUPS.toLocaleString("en")} markups`;
  // The slowest round counts. Items are evaluated in order, so `blocks()` is read before `saveRow`
  // starts and the save adds nothing to it.
  return [
    { name: change, ours: Math.max(...times), reference: MOST_CHANGE_MS },
    { name: `${change}: longest block`, ours: blocks(), reference: MOST_BLOCKED_MS },
    await saveRow(tabs[0].drawing.store.all()),
  ];
}

async function openFull(name: string) {
  const shown = await openInFrame(sheetWithMarkups(MARKUPS), name);
  await shown.adapter.settleBackgroundWork();
  if (shown.drawing.store.size !== MARKUPS) throw new Error(`${shown.drawing.store.size} markups were read`);
  return shown;
}

async function saveRow(samples: readonly Annotation[]): Promise<Result> {
  const { adapter, drawing } = await openInFrame(sheetWithMarkups(1), "drawn.pdf");
  await adapter.settleBackgroundWork();
  const drawn = Array.from({ length: DRAWN }, (_, index) => {
    // With 5,000 samples for 10,000 markups each sample is used twice; the new id keeps the copies
    // apart.
    return { ...samples[index % samples.length], id: `drawn-${index}`, data: {} };
  });
  drawing.store.add(drawn);
  await pause(5000); // the draft is written, too
  const blocks = blocksFromNow();
  const plan = await adapter.savePdfAppend({ picture: await adapter.takeSavePicture() });
  if (!plan || plan.update.length < DRAWN) throw new Error("the markups were not written");
  await adapter.exportXfdfInSlices();
  const name = `Save ${DRAWN.toLocaleString("en")} new markups: longest block`;
  return { name, ours: blocks(), reference: MOST_BLOCKED_MS };
}

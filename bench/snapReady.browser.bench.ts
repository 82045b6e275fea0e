/*
 * Measures how long the snapping index of a page is still waited for once the page has been at
 * rest for `REST_MS`. It does so on a generated sheet of many lines and on the sample plan, each
 * against its own limit in milliseconds. Every round shows the bytes anew with a new drawing and
 * snapper, so no round can use the index of an earlier one.
 */
import { createOpenDrawing } from "@app/adapter/engine/openDrawingRecord";
import { pageSnapperOf } from "@app/adapter/markup-engine/pageSnapping";
import { REST_MS, snapAtRest } from "@app/adapter/markup-engine/restingPage";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { pause } from "./frame";
import { heavySheets, show } from "./heavySheets";
import { medianOf, type Result } from "./timing";

const ROUNDS = 3;
const LINES = 250_000;
const MOST_MS = { lines: 600, plan: 100 };

/** From the moment that a sheet has come to rest until its lines can be snapped to. */
export async function run(): Promise<Result[]> {
  const plan = new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
  const sheet = `a sheet of ${LINES.toLocaleString("en")} lines`;
  return [
    { name: `Snapping ready on ${sheet}`, ours: await timeOn(heavySheets(1, LINES), LINES), reference: MOST_MS.lines },
    { name: "Snapping ready on the sample plan", ours: await timeOn(plan, 1000), reference: MOST_MS.plan },
  ];
}

async function timeOn(bytes: Uint8Array, lines: number): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const { viewer, close } = await show(bytes);
    const drawing = makeDrawing({ name: "lines.pdf", bytes, pageIds: newPageIds(1) });
    const snapper = pageSnapperOf(createOpenDrawing(drawing, viewer.document!));
    const stop = snapAtRest({ anySnap: () => true }, viewer, snapper);
    await viewer.whenFirstPainted;
    await pause(REST_MS);
    // The clock starts only after the first painting and the pause, so neither is part of the
    // result.
    const started = performance.now();
    const index = await snapper.index(0);
    times.push(performance.now() - started);
    // An index that lacks lines would be ready sooner and make the time worthless. At least 99 %
    // must be there: 247,500 of 250,000 lines, or 990 for the plan.
    if (!index || index.stats.segments < 0.99 * lines) throw new Error(`${index?.stats.segments} lines were found`);
    stop();
    await close();
  }
  return medianOf(times);
}

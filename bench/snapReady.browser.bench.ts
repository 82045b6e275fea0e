import { createOpenDrawing } from "@app/adapter/engine/openDrawingRecord";
import { pageSnapperOf } from "@app/adapter/markup-engine/pageSnapping";
import { makeDrawing, newPageIds } from "@app/state/drawing";
import { heavySheets, show } from "./heavySheets";
import { medianOf, type Result } from "./timing";

const ROUNDS = 3;
const LINES = 250_000;
const MOST_MS = 600;

/** From the moment that a heavy sheet has come to rest until its lines can be snapped to. */
export async function run(): Promise<Result> {
  const bytes = heavySheets(1, LINES);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const { viewer, close } = await show(bytes);
    await viewer.whenFirstPainted;
    await new Promise((resolve) => setTimeout(resolve, 500));
    const drawing = makeDrawing({ name: "lines.pdf", bytes, pageIds: newPageIds(1) });
    const started = performance.now();
    const index = await pageSnapperOf(createOpenDrawing(drawing, viewer.document!)).index(0);
    times.push(performance.now() - started);
    if (!index || index.stats.segments < 0.99 * LINES) throw new Error(`${index?.stats.segments} lines were found`);
    await close();
  }
  return {
    name: `Snapping ready on a sheet of ${LINES.toLocaleString("en")} lines`,
    ours: medianOf(times),
    reference: MOST_MS,
  };
}

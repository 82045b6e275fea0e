import { readFileSync } from "node:fs";
import { findFilling } from "@app/adapter/measuring/dynamic-fill/filling";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { sheetLines } from "./openSheet";
import { medianOf, type Result } from "./timing";

const PLACES = 6;
const GAP = 2;
/** At a scale of 1:50. */
const UNITS_PER_METRE = 56.69;
const NO_MARKUP = { ok: false, problem: "none" } as const;
/** As in the application, on sheets so busy. */
const BUDGET = { room: 5000, outline: 1000 };

/**
 * A click with the dynamic fill at places all over a sheet, against reading the lines of that sheet once. The argument
 * names another drawing and the number of its page: "plan.pdf 3".
 */
export async function run(argument = "samples/sample-plan.pdf"): Promise<Result[]> {
  const [path = "", page = "1"] = argument.split(" ");
  const bytes = new Uint8Array(readFileSync(path));
  const begun = performance.now();
  const lines = await sheetLines(bytes, Number(page));
  const reference = performance.now() - begun;

  const sheet = rectFromPoints(lines.map(([from]) => from));
  const times: number[] = [];
  for (let place = 0; place < PLACES ** 2; place++) {
    const x = sheet.x1 + (rectWidth(sheet) * ((place % PLACES) + 0.5)) / PLACES;
    const y = sheet.y1 + (rectHeight(sheet) * (Math.floor(place / PLACES) + 0.5)) / PLACES;
    const started = performance.now();
    findFilling(
      { point: { x, y }, lines, rings: [], shape: NO_MARKUP, gap: GAP, unitsPerMetre: UNITS_PER_METRE },
      BUDGET,
    );
    times.push(performance.now() - started);
  }
  const name = `Fill an area among ${lines.length.toLocaleString("en")} lines`;
  return [
    { name, ours: medianOf(times), reference },
    { name: `${name}, at the slowest place`, ours: Math.max(...times), reference },
  ];
}

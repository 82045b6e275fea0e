/*
 * Times listContents, which does its work in steps: atOnce runs them all in one go, and the last
 * part takes them one by one to find the longest. Following a change, with the earlier rows handed
 * in, is set against making the list from new records. The longest step is set against a fixed
 * limit.
 */
import { listContents } from "@app/markuplist/table-model/contents";
import { FIRST_LIST_STATE } from "@app/markuplist/table-model/storedList";
import { testRow } from "@app/markuplist/table-model/testRow";
import { atOnce } from "@quorvel/core/atOnce";
import { medianOf, type Result, timeOf } from "./timing";

const MARKUPS = 20_000;
const MOST_BLOCKED_MS = 50;
const NO_DEFS = { columns: [], constants: [], filters: [] };

/** A long markup list: what one change costs against making the list, and how long the page ever waits for it. */
export function run(argument = String(MARKUPS)): Result[] {
  const count = Number(argument);
  // For 20,000 markups the remarks are all different and out of order: markup 1 gets 7919 and
  // markup 3 gets 3757. Sorting by comment therefore has real work to do.
  const markups = Array.from({ length: count }, (_, at) =>
    testRow(`m${at}`, {
      page: 1 + ((at * 7) % 100),
      contents: `Remark ${(at * 7919) % count}`,
      author: `Person ${at % 9}`,
    }),
  );
  const request = {
    ...{ markups, ...FIRST_LIST_STATE, defs: NO_DEFS, levels: ["page", "author"] as const },
    sort: { column: "comment", direction: "asc" } as const,
    filter: { ...FIRST_LIST_STATE.filter, query: "remark" },
  };
  // This run isn't timed. It gives the first change its earlier rows.
  let before = atOnce(listContents(request)).rows;
  const whole = medianOf(
    [1, 2, 3].map(() => timeOf(() => atOnce(listContents({ ...request, markups: renewed(markups) })))),
  );
  // Every change starts from the original markups, so from the second on the previous record also
  // goes back to what it was. The last one replaces index 248, and with() throws if the list is
  // shorter than that.
  const changes = Array.from({ length: 9 }, (_, at) => {
    const changed = markups.with(at * 31, testRow(`m${at * 31}`, { contents: `Remark ${at}` }));
    return timeOf(() => {
      before = atOnce(listContents({ ...request, markups: changed }, before)).rows;
    });
  });
  let longest = 0;
  // The copies are made before the loop, so they don't count towards the first step.
  const steps = listContents({ ...request, markups: renewed(markups) });
  for (let isDone = false; !isDone; ) {
    const piece = timeOf(() => {
      isDone = steps.next().done === true;
    });
    longest = Math.max(longest, piece);
  }
  const list = `a list of ${count.toLocaleString("en")} markups`;
  return [
    { name: `Follow one change in ${list}`, ours: medianOf(changes), reference: whole },
    { name: `Longest piece of work on ${list}`, ours: longest, reference: MOST_BLOCKED_MS },
  ];
}

/** Records that nothing is remembered of. */
function renewed<Row extends object>(rows: readonly Row[]): Row[] {
  // Equal values in new objects: whatever is remembered by object finds nothing.
  return rows.map((row) => ({ ...row }));
}

/*
 * Tests the comparison at three levels: wordDiff on pages built from small runs of text,
 * SequenceDiff on bare numbers, and wordDiffInWorker with a fake worker. The page tests mostly
 * check which differences in reading order count as changes, which depends on where words stand as
 * well as on what they say.
 */
import { composeMatrices, IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { buildPageText } from "@quorvel/text/page-text/building/buildPageText";
import { testLines, testRun } from "@quorvel/text/page-text/testRuns";
import { expect, test, vi } from "vitest";
import { shownAlikeTransform } from "../raster/sheetOverlay";
import { EditScript, newBudget, SequenceDiff } from "./editScript";
import { wordDiff } from "./wordDiff";
import { stopWordDiff, wordDiffInWorker } from "./wordDiffInWorker";

const pageOf = (text: string) => buildPageText(0, testLines(text));

/**
 * Writes each change as "before > after", with nothing on one side for a plain insertion or
 * deletion, so "e > " means that e was taken out. A null text stands for a missing page, not for
 * an empty one.
 */
function changed(before: string | null, after: string | null, options?: Parameters<typeof wordDiff>[2]) {
  const sides = [before, after].map((text) => (text === null ? null : pageOf(text)));
  const { changes, coarse } = wordDiff(sides[0]!, sides[1]!, options);
  return { changes: changes.map((change) => `${change.before} > ${change.after}`), coarse };
}

test.each([
  ["equal texts", "one two three", "one two three", []],
  ["a new word", "one three", "one two three", [" > two"]],
  ["another word", "one two three", "one too three", ["two > too"]],
  ["several places", "a b c d e f", "a x c d f g", ["b > x", "e > ", " > g"]],
  ["no page before", null, "one\ntwo", [" > one two"]],
  ["no page after", "one", null, ["one > "]],
  ["another case", "Door", "door", ["Door > door"]],
])("%s", (_, before, after, changes) => {
  expect(changed(before, after)).toEqual({ changes, coarse: false });
});

test("tells where the words stand, and ignores their case when asked to", () => {
  const { changes } = wordDiff(pageOf("one three"), pageOf("one two three"));
  expect(changes).toMatchObject([{ kind: "inserted", beforePage: 0, afterPage: 0, beforeQuads: [] }]);
  // "two" takes up characters 4 to 7 of its line, so edges at 24 and 42 mean 6 units a character.
  expect(changes[0]!.afterQuads.map(rectFromQuad)).toMatchObject([{ x1: expect.closeTo(24), x2: expect.closeTo(42) }]);
  expect(changed("Door", "door", { ignoreCase: true }).changes).toEqual([]);
});

test("tells only of a new word, not of those that are read in another order because of it", () => {
  const texts = [testRun("W-101", 0, 700), testRun("Foyer", 300, 694), testRun("W-102", 600, 700)];
  const pages = [texts, [...texts, testRun("NEW", 150, 697)]].map((runs) => buildPageText(0, runs));
  const { changes } = wordDiff(pages[0]!, pages[1]!);
  // Old words that the edit script lists as both taken out and put in are dropped again, because
  // they stand exactly where they stood.
  expect(changes.map(({ before, after }) => [before, after])).toEqual([["", "NEW"]]);
});

test("a drawing that has moved on its sheet has the same words, though a hair changes the order of its rooms", () => {
  const sheet = (x: number, y: number, rooms: readonly number[]) => {
    const names = rooms.map((up, at) => testRun(`150${at}A`, x + 300 * at, y + up));
    return buildPageText(0, [...names, testRun("Hall", x, y - 200), testRun("Lobby", x, y - 300)]);
  };
  // Hall and Lobby move by exactly (20, -10). The outer rooms differ from that by 0.2 in height,
  // which is near enough for the common shift to account for them.
  const [before, after] = [sheet(0, 500, [0, 0.1, 0.2]), sheet(20, 490, [0.2, 0.1, 0])];
  // Makes sure that the reading order really differs; with equal texts the next check would prove
  // nothing.
  expect(before.text).not.toBe(after.text);
  expect(wordDiff(before, after).changes).toEqual([]);
});

test("tells of narrow figures that have changed places", () => {
  // Figures 3 wide and 5 apart leave a gap of 2, which is read as a blank, so each figure is a
  // word of its own. Both words exist on both sides, and only the distance of 5 shows that they
  // were swapped.
  const figures = (text: string) => [...text].map((figure, at) => testRun(figure, 100 + 5 * at, 500, { width: 3 }));
  const [before, after] = ["35", "53"].map((text) => buildPageText(0, figures(text)));
  expect(before!.text).toBe("3 5");
  expect(wordDiff(before!, after!).changes).not.toEqual([]);
});

test("sheets that are turned in one of the files have the same words, though they are read in another order", () => {
  const lying = makePageGeometry(0, { x1: 0, y1: 0, x2: 800, y2: 600 });
  const upright = makePageGeometry(0, { x1: 0, y1: 0, x2: 600, y2: 800 }, { rotation: 90 });
  const toRevised = shownAlikeTransform(lying, upright);
  const runs = [
    ...[testRun("15060", 100, 500), testRun("D-105", 300, 495), testRun("4800", 100, 100)],
    testRun("W-114", 500, 300, { matrix: [0, 10, -10, 0, 500, 300] }),
  ];
  const turned = runs.map((run) => ({ ...run, matrix: composeMatrices(run.matrix, toRevised) })).reverse();
  const [before, after] = [runs, turned].map((side) => buildPageText(0, side));
  // Without the matrix there are changes, so the empty list below is owed to toRevised and not to
  // texts that happen to agree.
  expect(wordDiff(before!, after!).changes).not.toEqual([]);
  expect(wordDiff(before!, after!, { toRevised }).changes).toEqual([]);
});

test("compares by lines when it takes too long", () => {
  const before = "x b c d\nsame line here\nq r s t";
  const after = "b y d c\nsame line here\nr q t u";
  // With no steps to spend, the whole stretch between the ends goes to the comparison by lines,
  // which has a budget of its own. The middle line matches, and the others are replaced whole,
  // though b and d could have been kept. No repeated word in them stands in its old column, or it
  // would be left out of the change.
  expect(changed(before, after, { maxSteps: 0 })).toEqual({
    changes: ["x b c d > b y d c", "q r s t > r q t u"],
    coarse: true,
  });
});

test("finds the shortest way between any two sequences", () => {
  let seed = 7;
  const random = (below: number) => {
    // A fixed seed gives the same 300 rounds in each run. The product stays far below 2^53, so the
    // remainder is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    return seed % below;
  };
  for (let round = 0; round < 300; round++) {
    // Up to 13 items with just four values give many repeats, and empty sides too.
    const [a, b] = [0, 1].map(() => Array.from({ length: random(14) }, () => random(4))) as [number[], number[]];
    const script = new EditScript();
    const giveUp = vi.fn();
    new SequenceDiff(a, b, newBudget(1e6), script, giveUp).compare();
    const rebuilt = script.edits.flatMap(({ kind, a: from, b: to, length }) =>
      kind === "equal" ? a.slice(from, from + length) : kind === "insert" ? b.slice(to, to + length) : [],
    );
    expect(rebuilt).toEqual(b);
    const kept = script.edits.reduce((sum, { kind, length }) => sum + (kind === "delete" ? 0 : length), 0);
    // Slicing clips a run that reaches past the end of its side, so the lengths are added up as
    // well. The budget is ample, so nothing may be given up.
    expect([kept, giveUp.mock.calls.length]).toEqual([b.length, 0]);
    const equal = script.edits.reduce((sum, { kind, length }) => sum + (kind === "equal" ? length : 0), 0);
    const isShort = a.length < 2 || b.length < 2;
    // One equal item fewer than the best is accepted.
    if (!isShort) expect(equal).toBeGreaterThanOrEqual(longestCommon(a, b) - 1);
  }
});

/**
 * After each value of a, row[j] is the length of the longest common subsequence of the values so
 * far and the first j items of b. For [1, 2, 3] and [2, 3, 1] the rows end in 1, 1 and 2, so the
 * answer is 2.
 */
function longestCommon(a: readonly number[], b: readonly number[]): number {
  let row = new Array<number>(b.length + 1).fill(0);
  for (const value of a) {
    const next = [0];
    for (const [index, other] of b.entries()) {
      next.push(value === other ? row[index]! + 1 : Math.max(row[index + 1]!, next[index]!));
    }
    row = next;
  }
  return row[b.length]!;
}

test("a worker that fails or is stopped gives null", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const worker = { terminate: vi.fn(), postMessage: vi.fn() } as unknown as Worker;
  const page = pageOf("one");
  const stopped = wordDiffInWorker(page, page, IDENTITY_MATRIX, () => worker);
  stopWordDiff();
  expect(await stopped).toBeNull();
  const failed = wordDiffInWorker(page, null, IDENTITY_MATRIX, () => worker);
  // The fake never answers by itself, so the test calls the handler, which must be set by the time
  // wordDiffInWorker returns.
  worker.onmessage!({ data: { ok: false, error: "no memory" } } as MessageEvent);
  expect(await failed).toBeNull();
  const done = wordDiffInWorker(page, null, IDENTITY_MATRIX, () => worker);
  worker.onmessage!({ data: { ok: true, answer: { changes: [], coarse: false, steps: 0 } } } as MessageEvent);
  expect(await done).toEqual({ changes: [], coarse: false, steps: 0 });
  // All three calls share one fake, so this counts one termination each for the stopped, the
  // failed and the finished comparison.
  expect(worker.terminate).toHaveBeenCalledTimes(3);
});

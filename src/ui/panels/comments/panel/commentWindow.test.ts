/*
 * Checks which rows of a long comment list are drawn, how measured sizes are cleaned and where a
 * selected row is scrolled to. Round sizes let the expected pixels be added up by hand.
 */
import { expect, test } from "vitest";
import { cleanSizes, commentWindow, scrollTopFor } from "./commentWindow";

const group = (name: string, count: number) => ({
  rows: Array.from({ length: count }, (_, index) => ({ id: `${name}${index}` })),
});
const GROUPS = [group("a", 100), group("b", 1000), group("c", 10)];
const SIZES = { row: 50, header: 30, expanded: 250 };

test("only rows near the view are drawn, and blanks keep the height of all", () => {
  // Group a takes 30 + 100 * 50 = 5030 pixels, so the rows of b start at 5060 and the view begins
  // near row 498. Row b500 is expanded and adds 250 - 50 = 200 to the height.
  const parts = commentWindow(GROUPS, SIZES, "b500", 30_000, 800);
  expect([parts[0]!.drawn, parts[2]!.drawn]).toEqual([null, null]);
  const { from, to, before, after } = parts[1]!.drawn!;
  expect([from < 490, to > 515, to - from < 60]).toEqual([true, true, true]);
  const drawnHeight = (to - from) * 50 + 200;
  expect(30 + before + drawnHeight + after).toBe(parts[1]!.height);
  expect(parts[1]!.height).toBe(30 + 1000 * 50 + 200);
});

test("every row is drawn at some place of the scroll bar", () => {
  const drawn = new Set<string>();
  for (let top = 0; top < 60_000; top += 200) {
    commentWindow(GROUPS, SIZES, "a3", top, 800).forEach((part, index) => {
      if (part.drawn) for (const { id } of GROUPS[index]!.rows.slice(part.drawn.from, part.drawn.to)) drawn.add(id);
    });
  }
  expect(drawn.size).toBe(1110);
});

test("sizes that can't be true are not used", () => {
  expect(cleanSizes({ row: 0, header: Number.NaN, expanded: 3 }, true)).toEqual({ row: 72, header: 0, expanded: 260 });
  expect(cleanSizes(SIZES, false).header).toBe(0);
});

test("a selected row comes to the middle", () => {
  // 5030 for group a, 30 for the header of b and 500 for ten rows, less the header and half the
  // room: (800 - 30 - 250) / 2 = 260.
  expect(scrollTopFor(GROUPS, SIZES, "b10", 800)).toBe(30 + 5000 + 30 + 500 - 30 - 260);
  expect([scrollTopFor(GROUPS, SIZES, "a0", 800), scrollTopFor(GROUPS, SIZES, "z", 800)]).toEqual([0, null]);
});

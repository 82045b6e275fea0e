import { expect, test } from "vitest";
import {
  composeMaps,
  identityPlan,
  mapOfPlan,
  type PagePlan,
  planDelete,
  planInsertBlank,
  planInsertFrom,
  planMove,
  planReplace,
  planSubset,
  remapCurrent,
} from "./pagePlan";

const A4 = { width: 595, height: 842 };

/** Old pages by their index, "-" for a blank page, "x5" for page 5 of another file and "x5(1)" when it carries page 1. */
function shown({ slots }: PagePlan): string {
  const texts = slots.map((slot) => {
    if (slot.kind === "keep") return `${slot.index}`;
    if (slot.kind === "blank") return "-";
    return `x${slot.index}${slot.carries === undefined ? "" : `(${slot.carries})`}`;
  });
  return texts.join(" ");
}

test.each([
  [identityPlan(2), "0 1"],
  [planInsertBlank(3, [0, 3], 2, A4), "- - 0 1 2 - -"],
  [planInsertBlank(3, [1.4, 1], 1, A4), "0 - 1 2"],
  [planInsertFrom(2, 1, 0, [7, 7]), "0 x7 x7 1"],
  [planInsertFrom(2, 99, 0, [7]), "0 1 x7"],
  [planReplace(4, [2, 1], 0, [5, 6], true), "0 x5(1) x6(2) 3"],
  [planReplace(5, [1, 3], 0, [5, 6], false), "0 x5 2 x6 4"],
  [planReplace(5, [3, 1], 0, [7], true), "0 x7(1) 2 4"],
  [planReplace(3, [1], 0, [7, 8], true), "0 x7(1) x8 2"],
  [planReplace(4, [0, 1, 2], 0, [7, 8], [0, 2]), "x7(0) x8(2) 3"],
  [planDelete(3, [1, 1]), "0 2"],
  [planMove(5, [1, 0], 3), "2 0 1 3 4"],
  [planMove(5, [3], 3), "0 1 2 3 4"],
  [planMove(5, [1], 0), "1 0 2 3 4"],
  [planMove(5, [0], 99), "1 2 3 4 0"],
  [planSubset(3, [2, 2, 0]), "2 2 0"],
])("plan %#", (plan, text) => expect(shown(plan)).toBe(text));

test.each([
  ["size", /between 3 points/, () => planInsertBlank(3, [0], 1, { width: 14_401, height: 100 })],
  ["range", /between 1 and 500/, () => planInsertBlank(3, [0], 501, A4)],
  ["range", /where to insert/, () => planInsertBlank(3, [], 1, A4)],
  ["range", /^Page 6 is not in this document \(it has 3\)\.$/, () => planDelete(3, [5])],
  ["range", /^Page 0 /, () => planSubset(3, [-1])],
  ["range", /to replace/, () => planReplace(3, [], 0, [1], false)],
  ["range", /at least one page\./, () => planMove(3, [], 0)],
  ["all-pages", /every page/, () => planDelete(3, [0, 1, 2])],
])("%s: %s", (code, message, plan) => {
  expect(plan).toThrow(expect.objectContaining({ code, message: expect.stringMatching(message) }));
});

test("a map tells where pages went", () => {
  const repeated = mapOfPlan(planSubset(3, [2, 2, 0]));
  expect(repeated).toEqual({ oldCount: 3, newCount: 3, oldToNew: [2, null, 0], newToOld: [2, 2, 0] });
  expect(remapCurrent(2, mapOfPlan(planDelete(5, [2])))).toBe(1);
  expect(remapCurrent(1, mapOfPlan(planDelete(5, [0, 1, 2, 3])))).toBe(0);
});

test("two changes make one map", () => {
  const both = composeMaps(mapOfPlan(planDelete(4, [1])), mapOfPlan(planMove(3, [2], 0)));
  expect(both).toEqual(mapOfPlan(planSubset(4, [3, 0, 2])));
});

/*
 * Pins down how stored review data is read and how a decision told by a file is merged into it.
 * Unusable input has to give a default or be dropped, not throw. In the merge cases `toBe` demands
 * the very same data object back, so an ignored decision makes no copy.
 */
import { expect, test } from "vitest";
import { MARKUP_DATA_KEYS } from "./dataKeys";
import {
  cleanReviewText,
  readComment,
  readFlag,
  readLayerName,
  readPrecision,
  readReviewStatus,
  readStatusHistory,
  statusHistoryKey,
  withDecision,
} from "./reviewData";

// The 61 characters of the long layer name are cut to 60, which leaves a space at the end;
// trimming after the cut gives 59.
test.each<[(value: unknown) => unknown, unknown, unknown]>([
  [readReviewStatus, "accepted", "accepted"],
  [readReviewStatus, "Accepted", "open"],
  [readLayerName, " \u0007\u007f ", "Markups"],
  [readLayerName, 5, "Markups"],
  [readLayerName, `${"a".repeat(59)} b`, "a".repeat(59)],
  [readComment, "a\tb\r\nc\u007f", "a\tb\nc"],
  [readComment, "a".repeat(9000), "a".repeat(9000)],
  [readComment, null, ""],
  [readPrecision, 64, 64],
  [readPrecision, 0.5, 2],
  [readPrecision, "3", 2],
  [readFlag, true, true],
  [readFlag, "true", false],
])("%o reads %j", (read, value, result) => expect(read(value)).toBe(result));

// Cut first, only the line break and tab would be left, and the result would be empty.
test("cuts a text after cleaning it", () => expect(cleanReviewText("\n\ta\nbc", 2)).toBe("ab"));

test("reads a status history, telling own changes from imported ones", () => {
  const own = { status: "accepted", author: "b\n", date: "c" };
  // The key has "b" without the line break, since `isOwn` is given the change after cleaning.
  const key = statusHistoryKey("a", { status: "accepted", author: "b", date: "c" });
  expect(key).toBe("a\u0000accepted\u0000b\u0000c");

  const stored = [{ ...own, status: "done" }, null, { status: "open", author: "b" }, own, { ...own, date: "d" }];
  expect(readStatusHistory(stored, (change) => statusHistoryKey("a", change) === key)).toEqual([
    { status: "accepted", author: "b", date: "c" },
    { status: "accepted", author: "b", date: "d", imported: true },
  ]);
  expect(readStatusHistory(Array(250).fill(own))).toHaveLength(200);
  expect(readStatusHistory({ length: 1, 0: own })).toEqual([]);
});

test("the newer of two decisions counts: the one in the file, or the one here", () => {
  const { status, history } = MARKUP_DATA_KEYS;
  const at = (second: number) => Date.UTC(2027, 0, 1, 12, 0, second);
  // At 5.3 s this rounds up to 6 s, so a file's decision at second 6 isn't newer, but one at 9 is.
  const here = { status: "accepted", author: "Ann", date: new Date(at(5) + 300).toISOString() };
  const decided = { [status]: "accepted", [history]: [here] };
  const told = (date: number | null) => ({ status: "rejected", author: "Otto", date }) as const;
  // Without a date the status changes but no history entry is written.
  expect(withDecision({ [status]: "open" }, told(null))).toEqual({ [status]: "rejected" });
  expect(withDecision(decided, told(at(6)))).toBe(decided); // files round their seconds
  expect(withDecision(decided, told(null))).toBe(decided);
  const otto = { status: "rejected", author: "Otto", date: new Date(at(9)).toISOString() };
  expect(withDecision(decided, told(at(9)))).toEqual({ [status]: "rejected", [history]: [here, otto] });
  expect(withDecision(decided, { ...told(at(9)), status: "accepted" })).toBe(decided);
  // Otto's clock is ahead of Ann's, who decided after him.
  const answered = { [status]: "accepted", [history]: [otto, here] };
  // Second 9 is later than the last change, yet Otto's decision already stands in the history, so
  // Ann's answer holds.
  expect(withDecision(answered, told(at(9)))).toBe(answered);
});

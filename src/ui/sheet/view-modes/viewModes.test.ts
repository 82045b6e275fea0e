/*
 * Checks the rules behind three view aids: which visited pages become spots to go back to, which
 * keys read mode holds back, and how far one frame scrolls. Times are handed in as numbers, so no
 * test waits.
 */
import { expect, test } from "vitest";
import { autoScrollStep } from "./autoScroll";
import { NO_PLACES, recordPlace } from "./placeHistory";
import { readModeBlocksKey } from "./readMode";

/** "1@0 2@300": page 1, and 300 ms later page 2. */
function visit(pages: string, from = NO_PLACES) {
  const visits = pages.split(" ").map((visit) => visit.split("@").map(Number));
  return visits.reduce((history, [page, time]) => recordPlace(history, page!, time!), from);
}

test.each([
  ["pages that are only passed leave one spot", "1@0 2@300 3@600 4@900", [1, 4]],
  ["pages that were looked at stay", "1@0 2@1000 3@2000", [1, 2, 3]],
  ["the same page again is no new spot", "1@0 1@1000 2@2000 2@3000", [1, 2]],
])("%s", (_, pages, spots) => expect(visit(pages)).toMatchObject({ spots, at: spots.length - 1 }));

test("a step back is no visit, and going elsewhere from there forgets the way forward", () => {
  // Stands on page 2 after a step back. Page 3 at 3600 comes before quietUntil and changes
  // nothing; page 5 at 3800 comes after it, and replaces page 3.
  const back = { ...visit("1@0 2@1000 3@2000"), at: 1, lastMs: 3000, quietUntil: 3700 };
  expect(recordPlace(back, 3, 3600)).toBe(back);
  expect(visit("5@3800", back)).toMatchObject({ spots: [1, 2, 5], at: 2 });
  // Of 150 spots the last 100 stay, pages 51 to 150.
  const long = visit(Array.from({ length: 150 }, (_, index) => `${index + 1}@${index * 1000}`).join(" "));
  expect([long.spots.length, long.spots[0], long.at]).toEqual([100, 51, 99]);
});

test("read mode takes the keys that could change something", () => {
  const isBlocked = (keys: string) => {
    const parts = keys.split("+");
    // "+" splits into two empty texts, so an empty last part stands for the plus key.
    return readModeBlocksKey({
      key: parts.at(-1) || "+",
      ctrlKey: parts.includes("Ctrl"),
      altKey: parts.includes("Alt"),
      metaKey: false,
    });
  };
  const keys = [
    "l",
    "Delete",
    "Ctrl+z",
    "Ctrl+V",
    "Ctrl+c",
    "Ctrl+f",
    "Alt+l",
    "ArrowDown",
    " ",
    "+",
    "0",
    "F5",
    "Tab",
  ];
  expect(keys.filter(isBlocked)).toEqual(["l", "Delete", "Ctrl+z", "Ctrl+V"]);
});

test("scrolling loses no part of a pixel, and doesn't jump after a pause", () => {
  let carried = 0;
  let way = 0;
  // Sixty frames make one second, with a third of a pixel due in each.
  for (let frame = 0; frame < 60; frame++) {
    const step = autoScrollStep(carried, 20, 1000 / 60);
    carried = step.carried;
    way += step.pixels;
  }
  expect(way + carried).toBeCloseTo(20);
  // A minute at 640 would be 38400 pixels; one step gives 160, a quarter of a second's worth.
  expect(autoScrollStep(0, 640, 60_000).pixels).toBe(160);
  expect(autoScrollStep(0.5, 640, -5)).toEqual({ pixels: 0, carried: 0.5 });
});

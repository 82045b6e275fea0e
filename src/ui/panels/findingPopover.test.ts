/*
 * Checks where a popover goes around its anchor, and how the fixes of several findings are merged.
 * The placing tests use a popover of 100 by 40 in a window of 1000 by 800.
 */
import { expect, test } from "vitest";
import { isEmptyFixBatch, mergeFindingFixes, placeNearAnchor } from "./findingPopover";

const bounds = { x1: 0, y1: 0, x2: 1000, y2: 800 };
const box = (x1: number, y1: number, width: number, height: number) => ({ x1, y1, x2: x1 + width, y2: y1 + height });
const row = (y: number) => box(0, y, 1000, 20);

// Above the anchor is 300 - 40 - 6 = 254, below it 320 + 6 = 326, and one step further up 254 - 46
// = 208. In the case that covers least, the first obstacle ends half a pixel above 326 and still
// counts as touched, so the place isn't free.
test.each([
  ["above", box(300, 300, 80, 20), [], { left: 300, top: 254, free: true }],
  ["below, at the top of the window", box(300, 10, 80, 20), [], { left: 300, top: 36, free: true }],
  ["below, where something is above", box(300, 300, 80, 20), [row(270)], { left: 300, top: 326, free: true }],
  ["further off, between two lines", box(300, 300, 80, 20), [row(270), row(330)], { left: 300, top: 208, free: true }],
  [
    "where it covers least",
    box(300, 300, 80, 20),
    [box(0, 0, 1000, 325.5), box(320, 340, 20, 200)],
    { left: 300, top: 326, free: false },
  ],
  ["inside the window", box(960, 300, 80, 20), [], { left: 892, top: 254, free: true }],
])("goes %s", (_, anchor, obstacles, place) => {
  expect(placeNearAnchor(anchor, { w: 100, h: 40 }, obstacles, bounds)).toEqual(place);
});

test("of many obstacles only the nearest count", () => {
  // These boxes lie in the place above the anchor, which spans 254 to 294, so the popover goes
  // below.
  const far = Array.from({ length: 500 }, () => box(330, 270, 9, 9));
  const anchor = box(300, 300, 80, 20);
  const place = placeNearAnchor(anchor, { w: 100, h: 40 }, [...far, box(380, 254, 600, 9)], bounds);
  expect(place).toEqual({ left: 300, top: 326, free: true });
});

test("applies each fix once", () => {
  const area = { page: 2, ...box(1, 2, 3, 4) };
  // An area with equal page and corners is dropped, while the same corners on page 3 stay. Markup
  // "a" is named on pages 2 and 5 and keeps the first. A finding without a fix adds nothing.
  const merged = mergeFindingFixes([
    { page: 1 },
    { page: 1, fix: { kind: "sanitise", cats: ["metadata", "layers"] } },
    { page: 1, fix: { kind: "sanitise", cats: ["layers", "scripts"] } },
    { page: 2, fix: { kind: "reapply", areas: [area, { ...area, page: 3 }, { ...area }] } },
    { page: 2, fix: { kind: "markup", id: "a", terms: ["Ann", "Lee"] } },
    { page: 5, fix: { kind: "markup", id: "a", terms: ["Lee", "Oslo"] } },
    { page: 5, fix: { kind: "scrub", obj: "7 0 R", terms: ["Ann"] } },
    { page: 5, fix: { kind: "scrub", obj: "7 0 R", terms: ["Ann", "Lee"] } },
  ]);
  expect(merged).toEqual({
    cats: ["metadata", "layers", "scripts"],
    areas: [area, { ...area, page: 3 }],
    markups: [{ id: "a", page: 2, terms: ["Ann", "Lee", "Oslo"] }],
    scrubs: [{ obj: "7 0 R", terms: ["Ann", "Lee"] }],
  });
  expect([isEmptyFixBatch(merged), isEmptyFixBatch(mergeFindingFixes([{ page: 1 }]))]).toEqual([false, true]);
});

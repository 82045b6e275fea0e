/*
 * Checks with plain numbers which side of its anchor a list opens on, how its height is capped,
 * and that popups keep their margin to the window.
 */
import { expect, test } from "vitest";
import { chooseListSide, placeAtAnchor } from "./placeAtAnchor";

test.each([
  [100, 200, 250, { side: "down" }],
  [220, 200, 250, { side: "up" }],
  [300, 200, 250, { side: "up", maxHeight: 250 }],
  [300, 250, 250, { side: "down", maxHeight: 250 }],
  [300, 20, 10, { side: "down", maxHeight: 28 }],
])("a list of %i with %i below and %i above", (needed, below, above, expected) => {
  const anchor = { top: 500, bottom: 520 };
  // The extra 2 is the default gap, so exactly `above` and `below` remain as room.
  const bounds = { top: 500 - above - 2, bottom: 520 + below + 2 };
  expect(chooseListSide(anchor, bounds, needed)).toEqual(expected);
});

test("a popup stays inside the window", () => {
  const room = { width: 800, height: 600 };
  const size = { width: 200, height: 100 };
  const at = (left: number, top: number) =>
    placeAtAnchor({ left, right: left + 28, top, bottom: top + 28 }, size, room);
  expect(at(50, 40)).toEqual({ left: 50, top: 72 });
  // Left stops at 800 - 8 - 200 = 592. Nothing is free below, so it opens above: 560 - 4 - 100 =
  // 456.
  expect(at(700, 560)).toEqual({ left: 592, top: 456 });
});

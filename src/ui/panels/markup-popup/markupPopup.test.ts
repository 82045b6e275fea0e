/*
 * Checks `placeMarkupPopup` with plain numbers, one row for each way the popup can go.
 */
import { expect, test } from "vitest";
import { placeMarkupPopup } from "./popupPlace";

/**
 * Spans 100 to 900 across and 50 to 650 down. A selection that starts at 627 shows only 23, one
 * short of the 24 needed, so its place is null.
 */
const host = { x: 100, y: 50, width: 800, height: 600 };
const size = { width: 200, height: 36 };
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });
const still = { x: 0, y: 0 };

test.each([
  ["below", box(400, 300, 100, 50), [], still, { x: 350, y: 360 }],
  ["clear of the handles", box(400, 300, 100, 50), [box(440, 360, 20, 20)], still, { x: 350, y: 390 }],
  ["past handles without a place", box(400, 300, 100, 50), [box(Number.NaN, 0, 9, 9)], still, { x: 350, y: 360 }],
  ["above, at the lower edge", box(400, 580, 100, 50), [], still, { x: 350, y: 534 }],
  ["beside what fills the height", box(200, 60, 100, 580), [], still, { x: 310, y: 332 }],
  ["nowhere, with too little in view", box(400, 627, 100, 50), [], still, null],
  ["beside a thin line", box(400, 300, 100, 0), [], still, { x: 350, y: 310 }],
  ["aside, and never out of the sheet's room", box(400, 300, 100, 50), [], { x: 900, y: -40 }, { x: 700, y: 320 }],
])("the popup goes %s", (_, selection, handles, moved, place) => {
  // Below means 300 + 50 + 10 = 360, or 390 when a handle reaches down to 380. In the dragged row
  // 350 + 900 is held at 900 - 200 = 700.
  expect(placeMarkupPopup(host, { selection, handles }, size, moved)).toEqual(place);
});

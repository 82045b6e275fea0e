/*
 * Checks with plain numbers where the bar and its lists land. The placement tests start from one
 * free setting and change just the obstacle, the area or the remembered side.
 */
import { expect, test } from "vitest";
import { listPlace, placeTextPopup } from "./placePopup";

const around = {
  area: { x: 0, y: 0, width: 800, height: 600 },
  frame: { x: 100, y: 100, width: 200, height: 50 },
  size: { width: 300, height: 40 },
  ...{ others: [], own: [], ownWidth: 1, keep: null, gap: 10, margin: 8, ink: () => false },
};

test("a popup stands below its frame, and elsewhere where something is in the way", () => {
  // The frame ends at 150, and the gap of 10 gives 160.
  expect(placeTextPopup(around)).toMatchObject({ side: "below", x: 100, y: 160, covers: false });
  // The wall spans the full width, so no shift along the lower side gets past it. Above, 100 less
  // the gap and the height of 40 gives 50.
  const wall = { x: 0, y: 155, width: 800, height: 60 };
  expect(placeTextPopup({ ...around, others: [wall] })).toMatchObject({ side: "above", y: 50 });
  const leader = [{ start: { x: 200, y: 150 }, end: { x: 200, y: 400 } }];
  const besideLeader = placeTextPopup({ ...around, own: leader });
  expect([besideLeader.covers, besideLeader.x > 200 || besideLeader.x + 300 < 200 || besideLeader.y < 150]).toEqual([
    false,
    true,
  ]);
});

test("it keeps its side while that is free, and keeps off what is drawn where it can", () => {
  const keep = { side: "above", shift: 0 } as const;
  expect(placeTextPopup({ ...around, keep }).side).toBe("above");
  // Above the moved frame the bar would start at -30, outside the area.
  expect(placeTextPopup({ ...around, keep, frame: { ...around.frame, y: 20 } }).side).toBe("below");
  expect(placeTextPopup({ ...around, ink: ({ y }) => y > 100 }).side).toBe("above");
  expect(placeTextPopup({ ...around, ink: () => true }).side).toBe("below");
});

test("without a free place it covers least", () => {
  // The frame fills the area, so each place overlaps it and the bar is only pushed inside the
  // margin.
  const small = { ...around.area, width: 320, height: 110 };
  const place = placeTextPopup({ ...around, area: small, frame: { x: 0, y: 0, width: 320, height: 110 } });
  expect(place.covers).toBe(true);
  expect([place.x >= 8, place.y >= 8]).toEqual([true, true]);
});

test.each([
  ["below", 100, 900, { opens: "down", room: 260 }],
  ["above", 500, 900, { opens: "up", room: 260 }],
  ["below", 300, 400, { opens: "up", room: 260 }],
  ["above", 60, 300, { opens: "down", room: 184 }],
] as const)("lists of a bar %s its text at %i of %i open where there is room", (side, y, height, place) => {
  // In the last row 60 less two gaps leaves 40 above, under the least of 120, and 300 - 96 - 20
  // leaves 184 below.
  expect(listPlace({ side, y, height: 36 }, { x: 0, y: 0, width: 900, height }, 10, 260)).toEqual(place);
});

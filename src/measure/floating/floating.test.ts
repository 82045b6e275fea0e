/*
 * Checks where boxes, a line's length and cards are put, using plain numbers instead of laid-out
 * elements. The tests share one view of 400 by 300 pixels. The last one also reads remembered
 * places back from a faked storage, which must exist before the first read.
 */
import { fakeStorage } from "@app/model/testStorage";
import { expect, test } from "vitest";
import { placeBesideLine } from "./placeBesideLine";
import { placeFloating } from "./placeFloating";
import { intoContainer, keptCardPlace, placeFromShares } from "./rememberedPlace";

const room = { x: 0, y: 0, width: 400, height: 300 };
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height });

test("a box stands beside its anchor, or covers as little of it as it can", () => {
  expect(placeFloating(room, box(180, 100, 40, 20), { width: 100, height: 40 })).toMatchObject({
    ...{ side: "above", x: 150, y: 52, clear: true },
  });
  expect(placeFloating(room, box(180, 20, 40, 20), { width: 100, height: 40 })).toMatchObject({ side: "below", y: 48 });
  expect(placeFloating(room, box(0, 0, 400, 300), { width: 500, height: 40 }).clear).toBe(false);
});

test("the length stands on white paper beside its line", () => {
  const line = box(100, 100, 200, 0);
  const size = { width: 80, height: 30 };
  expect(placeBesideLine(room, line, size, [])).toMatchObject({ x: 160, y: 116 });
  expect(placeBesideLine(room, line, size, [box(100, 110, 200, 60)])).toMatchObject({ y: 54 });
  // Ink ends 40 pixels under the line.
  const inkAt = ({ y }: { readonly y: number }) => (y < 140 ? 1 : 0);
  // Ink is read from the box grown by 9 pixels: at y = 148 that still starts at 139, so the next
  // step, 152, is the first clear one.
  expect(placeBesideLine(room, line, size, [], { inkAt })).toMatchObject({ y: 152 });
});

test("beside a line across the whole view there is still room", () => {
  const ends = [
    { x: 0, y: 0 },
    { x: 400, y: 300 },
  ] as const;
  // Below the view there is no room, so the box is pushed back to 300 - 8 - 30 = 262, still clear
  // of the diagonal.
  expect(placeBesideLine(room, room, { width: 80, height: 30 }, [], { ends })).toMatchObject({ x: 160, y: 262 });
});

test("a card stays in the corner that it was put in, whatever size the window gets", () => {
  const sized = (offsetWidth: number, offsetHeight: number) => ({ offsetWidth, offsetHeight });
  // A share of 1 means the far edge: 400 - 100 - 8 = 292.
  expect(placeFromShares(sized(400, 300), sized(100, 50), { fx: 1, fy: 0 })).toEqual({ x: 292, y: 8 });
  expect(placeFromShares(sized(900, 300), sized(100, 50), { fx: 1, fy: 0 })).toEqual({ x: 792, y: 8 });
  expect(intoContainer(sized(400, 300), sized(100, 50), { x: 999, y: -5 })).toEqual({ x: 292, y: 8 });
  const kept = fakeStorage();
  const stored = (text: string) => kept.set("quorvel-markup.float.page-nav", text) && keptCardPlace("page-nav").get();
  // A share above 1 is cut to 1; a missing share or broken JSON counts as nothing kept.
  expect(['{"fx":2,"fy":0.5}', '{"fx":1}', "{"].map(stored)).toEqual([{ fx: 1, fy: 0.5 }, null, null]);
});

/*
 * Checks the box and handle geometry of the content tools on one sheet of 600 by 400 units. A
 * picture and a text that partly overlap serve as the objects to hit. Turned sheets and turned
 * text get their own cases, because there width and height change places.
 */
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { expect, test } from "vitest";
import type { ContentObject } from "../redaction-marks/pageEditStore";
import { boxAfterHandle, boxFromDrag, boxOnSheet, handleAtPoint, lineRoom, topObjectAt } from "./draggedBoxes";

const SHEET = makePageGeometry(0, { x1: 0, y1: 0, x2: 600, y2: 400 });
const size = { width: 200, height: 40 };
/**
 * The casts let these objects carry just the fields that the helpers read: kind, bounds and, for a
 * text, its angle.
 */
const picture = { kind: "image", id: "under", bounds: { x1: 0, y1: 0, x2: 100, y2: 50 } } as ContentObject;
const text = { kind: "text", id: "over", angle: 0, bounds: { x1: 50, y1: 0, x2: 150, y2: 20 } } as ContentObject;

// A side under 4 counts as no drag: 80 by 3 still hangs the box of the given size, while 6 by 10
// is kept.
test.each([
  ["a click hangs a box from the point", { x: 11, y: 98 }, { x1: 10, y1: 60, x2: 210, y2: 100 }],
  ["so does a drag that is too flat", { x: 90, y: 97 }, { x1: 10, y1: 60, x2: 210, y2: 100 }],
  ["a drag gives its own box", { x: 4, y: 110 }, { x1: 4, y1: 100, x2: 10, y2: 110 }],
])("%s", (_, to, box) => expect(boxFromDrag(readerSpace(SHEET), { x: 10, y: 100 }, to, size)).toEqual(box));

test("on a sheet that is shown turned, a click hangs a box of the same size from the point as it is seen", () => {
  const sheet = readerSpace({ ...SHEET, rotation: 90, userUnit: 2 });
  const at = { x: 10, y: 100 };
  // At a user unit of 2, 200 by 40 becomes 100 by 20 page units, and the quarter turn makes that
  // 20 wide and 100 high.
  expect(boxFromDrag(sheet, at, at, size)).toEqual({ x1: 10, y1: 100, x2: 30, y2: 200 });
});

test("a picture that is put close to the sheet's edge isn't cut there", () => {
  const sheet = readerSpace({ ...SHEET, rotation: 90 });
  const inside = { x1: 10, y1: 20, x2: 50, y2: 60 };
  expect(boxOnSheet(sheet, inside)).toEqual(inside);
  // The box keeps its 150 by 100 and is moved back by 50 each way.
  expect(boxOnSheet(sheet, { x1: 500, y1: 350, x2: 650, y2: 450 })).toEqual({ x1: 450, y1: 300, x2: 600, y2: 400 });
});

test("the handle of a text that runs up the page is at its upper end, and changes the length of its lines", () => {
  const up = { ...text, angle: 90, bounds: { x1: 0, y1: 0, x2: 20, y2: 100 } } as ContentObject;
  expect(handleAtPoint(up, { x: 10, y: 100 }, 1)).toBe("e");
  // Turned back by 90 degrees, the move is 50 along the line and 7 across it; "e" takes the 50
  // alone, so 100 becomes 150.
  const box = boxAfterHandle(up, "e", { x: 7, y: 50 }, false);
  expect(box).toEqual({ x1: 0, y1: 0, x2: 20, y2: 150 });
  expect(lineRoom(up, box)).toBe(150);
});

test("what lies on top is taken first, by its own handles", () => {
  expect(topObjectAt([picture, text], { x: 60, y: 10 })?.id).toBe("over");
  // The point is 2 past the text's right edge, so it hits with a tolerance of 3 and misses with
  // none.
  expect(topObjectAt([picture, text], { x: 152, y: 10 }, 3)?.id).toBe("over");
  expect(topObjectAt([picture, text], { x: 152, y: 10 })).toBeNull();
  expect([handleAtPoint(picture, { x: 98, y: 51 }, 3), handleAtPoint(picture, { x: 50, y: 0 }, 3)]).toEqual([
    "ne",
    null,
  ]);
  expect([handleAtPoint(text, { x: 150, y: 10 }, 3), handleAtPoint(text, { x: 150, y: 20 }, 3)]).toEqual(["e", null]);
});

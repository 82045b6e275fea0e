import { expect, test } from "vitest";
import type { ContentObject } from "../redaction-marks/pageEditStore";
import { boxFromDrag, handleAtPoint, topObjectAt } from "./draggedBoxes";

const size = { width: 200, height: 40 };
const picture = { kind: "image", id: "under", bounds: { x1: 0, y1: 0, x2: 100, y2: 50 } } as ContentObject;
const text = { kind: "text", id: "over", bounds: { x1: 50, y1: 0, x2: 150, y2: 20 } } as ContentObject;

test.each([
  ["a click hangs a box from the point", { x: 11, y: 98 }, { x1: 10, y1: 60, x2: 210, y2: 100 }],
  ["so does a drag that is too flat", { x: 90, y: 97 }, { x1: 10, y1: 60, x2: 210, y2: 100 }],
  ["a drag gives its own box", { x: 4, y: 110 }, { x1: 4, y1: 100, x2: 10, y2: 110 }],
])("%s", (_, to, box) => expect(boxFromDrag({ x: 10, y: 100 }, to, size)).toEqual(box));

test("what lies on top is taken first, by its own handles", () => {
  expect(topObjectAt([picture, text], { x: 60, y: 10 })?.id).toBe("over");
  expect(topObjectAt([picture, text], { x: 152, y: 10 }, 3)?.id).toBe("over");
  expect(topObjectAt([picture, text], { x: 152, y: 10 })).toBeNull();
  expect([handleAtPoint(picture, { x: 98, y: 51 }, 3), handleAtPoint(picture, { x: 50, y: 0 }, 3)]).toEqual([
    "ne",
    null,
  ]);
  expect([handleAtPoint(text, { x: 150, y: 10 }, 3), handleAtPoint(text, { x: 150, y: 20 }, 3)]).toEqual(["e", null]);
});

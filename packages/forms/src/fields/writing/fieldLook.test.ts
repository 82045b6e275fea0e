/*
 * Draws the same content for a field on sheets turned by 90, 180 and 270 degrees and checks that a
 * reader sees it where it stands on an unturned one. The helper turns the page positions back by
 * the rest of the full circle, so a result at 90 degrees is turned by 270 before it is compared.
 */
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { turnPoint } from "@quorvel/core/geometry/page";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { type FieldContent, fieldLook } from "./fieldLook";

const FONT = { family: "Helvetica", size: 10, colour: BLACK, bold: false, italic: false } as const;
const UPRIGHT: Rect = { x1: -60, y1: -20, x2: 60, y2: 20 };
const LYING: Rect = { x1: -20, y1: -60, x2: 20, y2: 60 };

/** Where things stand for a reader before whom the page lies upright. */
function seen(rotation: PageRotation, content: FieldContent): (string | number)[] {
  // At 90 and 270 degrees the box on the page is 40 by 120, which the reader sees as 120 by 40
  // again.
  const rect = rotation % 180 === 0 ? UPRIGHT : LYING;
  const style = { rect, rotation, background: null, border: null, borderWidth: 1, font: FONT, align: "left" as const };
  const back = (point: Point) => {
    const { x, y } = turnPoint(point, ((360 - rotation) % 360) as PageRotation);
    // Adding 0 makes a plain 0 of -0, which toEqual would tell apart.
    return [x, y].map((value) => Math.round(value * 100) / 100 + 0);
  };
  const placeOf = (item: DrawingItem) => {
    if (item.kind === "text") return [item.text, ...back(rectCentre(item.box))];
    const points = item.kind === "path" ? item.path.flatMap((step) => ("x" in step ? [back(step)] : [])) : [];
    // The corners of a turned box may start at another corner, so their order must not count.
    return points.map(String).sort();
  };
  return fieldLook(style, content).flatMap(placeOf);
}

test.each<FieldContent>([
  { kind: "mark", mark: "check", isOn: true },
  { kind: "comb", text: "AB", cells: 4 },
  { kind: "list", options: ["Steel", "Oak"].map((text) => ({ text, isChosen: text === "Oak" })) },
])("what a field shows is upright on turned sheets: $kind", (content) => {
  const upright = seen(0, content);
  // Two empty lists would be equal as well, so something has to be drawn first.
  expect(upright.length).toBeGreaterThan(2);
  for (const rotation of [90, 180, 270] as const) expect(seen(rotation, content)).toEqual(upright);
});

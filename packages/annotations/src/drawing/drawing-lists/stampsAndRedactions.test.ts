/*
 * Tests the drawing items that redactions and dynamic stamps are turned into. The redactions start
 * from an annotation record, the stamps from a box, a turn in degrees and a filled record passed
 * straight to the drawing function. Heights count upwards, so the first line of a stamp has the
 * larger y values.
 */
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { describe, expect, test } from "vitest";
import type { FilledStamp } from "../../model/data-records/filledStamp";
import { REDACT_KEYS } from "../../model/dataKeys";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import type { TextItem } from "./drawingList";
import { dynamicStampDrawing } from "./dynamicStamps";
import { redactionDrawing } from "./redactionMarks";

const RECT: Rect = { x1: 10, y1: 20, x2: 110, y2: 40 };
const UPRIGHT = quadFromRect(RECT);
const TURNED = UPRIGHT.map((point) => rotatePoint(point, 0.5, rectCentre(RECT))) as unknown as Quad;
const BLUE = parseHexColour("#0000ff")!;

test("redaction marks are drawn as tinted areas with the text over the first", () => {
  // The overlay text asks for size 90 but gets 20, the height of RECT, and it takes its box from
  // the first quad rather than the turned one.
  const items = redactionDrawing(
    createAnnotation("redact", {
      page: 0,
      quads: [UPRIGHT, TURNED],
      fillColour: BLUE,
      data: { [REDACT_KEYS.overlayText]: "X", [REDACT_KEYS.fontSize]: 90 },
    }),
  );
  expect(items.map(({ kind }) => kind)).toEqual(["path", "path", "text"]);
  expect(items[0]).toMatchObject({ fill: { ...BLUE, a: 0.18 }, stroke: { width: 1 } });
  expect(items[2]).toMatchObject({ box: RECT, font: { size: 20 }, opacity: 0.85 });
});

describe("dynamic stamps", () => {
  const stamp = { template: "", status: "", lines: ["Approved", "1 May"], values: {} };
  const texts = (box: Rect, rotation: number, frame: FilledStamp["frame"]) =>
    dynamicStampDrawing(box, rotation, { ...stamp, frame }, BLUE, 1, 1).filter((item) => item.kind === "text");

  test("stack their lines from the top, also when turned", () => {
    const box = { x1: 0, y1: 0, x2: 200, y2: 48 };
    const [first, second] = texts(box, 0, "none");
    // Two lines of 20 with 4 left above and below them fill the height of 48.
    expect(first).toMatchObject({ box: { x1: 0, y1: 24, x2: 200, y2: 44 }, font: { size: 16, bold: true } });
    expect(second.box).toEqual({ x1: 0, y1: 4, x2: 200, y2: 24 });
    // Unturned, this box has its centre at (100, 34), 10 above the stamp's centre. A quarter turn
    // anticlockwise takes it 10 to the left of that centre, to (90, 24).
    const turned = rectCentre(texts(box, 90, "none")[0].box);
    expect([turned.x, turned.y]).toEqual([expect.closeTo(90), expect.closeTo(24)]);
  });

  test("look the same on a sheet that counts in another unit", () => {
    const filled = { ...stamp, frame: "double" } as const;
    const [large, small] = [1, 0.5].map((point) =>
      dynamicStampDrawing({ x1: 0, y1: 0, x2: 200 * point, y2: 48 * point }, 0, filled, BLUE, point, 1, point),
    );
    // Font sizes and line widths must halve with the box and the point; other kinds of item count
    // as 0.
    const sizes = (items: typeof large) =>
      items.map((item) => (item.kind === "text" ? item.font.size : item.kind === "path" ? item.stroke!.width : 0));
    expect(sizes(small)).toEqual(sizes(large).map((size) => expect.closeTo(size / 2)));
  });

  test("keep upright text boxes in order where the frame leaves no room", () => {
    // The frame and two lines compete for a height of 6, so a plain subtraction of margins could
    // put y1 above y2.
    const [first, second]: readonly TextItem[] = texts({ x1: 0, y1: 0, x2: 6, y2: 6 }, 0, "double");
    expect(first.box.y2).toBeGreaterThan(first.box.y1);
    expect(first.box.y1).toBeGreaterThanOrEqual(second.box.y2);
    expect(first.font.size).toBe(3);
  });
});

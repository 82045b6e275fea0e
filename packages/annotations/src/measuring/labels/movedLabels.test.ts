/*
 * Checks how the labels of measured markups are found under the pointer, snapped, moved, stored
 * and drawn. Many cases work out a label's place in one function and hold it against the label
 * that the measure overlay really lays out, so the two can't drift apart unnoticed. Lines keep
 * their shift in the caption, while other markups keep it in their data, and the two blocks in the
 * middle follow that split.
 */
import { BLACK, makeColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectFromPoints } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { captionEndOffset } from "../../drawing/captions/captionPosition";
import { inlineBoxSize } from "../../drawing/captions/labelSizes";
import type { Annotation, LineMarkup, MarkupData, PolygonMarkup } from "../../model/markupRecord";
import { createAnnotation, type MarkupPatch, updateAnnotation } from "../../model/operations/createAndUpdate";
import { measureOverlayItems } from "../takeoff/measureOverlay";
import {
  alignLabelWith,
  hideMeasureCaption,
  labelAtPoint,
  labelDrawingItems,
  labelEndPoints,
  labelOffsetPatch,
  lineLabelCorners,
  snapLabelToEnd,
} from "./movedLabels";
import type { PlacedLabel } from "./placement/labelRequest";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * The middle of a line of 100 along the x axis, from which the offsets in the tables below are
 * counted.
 */
const HOME = at(50, 0);
const VIEW = { unitsPerPixel: 1 };
/**
 * One point stands for one point, so a line of 200 units measures 200 pt.
 */
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 2 } } as const;

/**
 * Starts at the origin and runs along the x axis, with its middle at half the length. The fields
 * are spread last: one that sets another end overrules the length, and one that sets the measure
 * to null makes a plain line.
 */
function line(length: number, caption: LineMarkup["caption"] = null, fields: MarkupPatch = {}): LineMarkup {
  return createAnnotation("line", {
    page: 0,
    start: at(0, 0),
    end: at(length, 0),
    startEnding: "None",
    endEnding: "None",
    leader: null,
    caption,
    measure: { kind: "distance", settings, label: "" },
    ...(fields as Partial<LineMarkup>),
  });
}

const captionAt = (x: number, position: "top" | "inline" = "inline") => ({ show: true, position, offset: at(x, 0) });

/**
 * The home is the centre of the box, and the anchor is its corner at the origin.
 */
function placed(id: string, fields: Partial<PlacedLabel> = {}): PlacedLabel {
  const box = { x1: 0, y1: 0, x2: 40, y2: 40 };
  const rest = { home: at(20, 20), anchor: at(0, 0), leader: null, colour: BLACK, opacity: 1, fontSize: 10 };
  return { id, text: "12.5 m", box, ...rest, ...fields };
}

describe("labels under the pointer", () => {
  test("are found from the topmost down", () => {
    const labels = [placed("under"), placed("over"), placed("dot", { collapsed: true })];
    // A reach of 2 pixels at 0.5 units each is 1 unit, so the box edge at 40 is hit up to 41 and
    // missed at 41.1. The collapsed label is the topmost, yet it isn't hit here.
    expect(labelAtPoint(labels, at(41, 20), 2, 0.5)?.id).toBe("over");
    expect(labelAtPoint(labels, at(41.1, 20), 2, 0.5)).toBeNull();
  });

  test("are hit on their turned text only", () => {
    // Both points lie inside the upright box, 10 across and 10 up or down from its centre at (20,
    // 20). Only the first lies along text turned by 45 degrees, so a test of the box alone would
    // fail here.
    const turned = [placed("turned", { angle: 45 })];
    expect(labelAtPoint(turned, at(30, 30), 2, 1)?.id).toBe("turned");
    expect(labelAtPoint(turned, at(30, 10), 2, 1)).toBeNull();
  });
});

describe("line labels", () => {
  test("snap to the places past the ends, the end first", () => {
    const short = line(10);
    const ends = labelEndPoints(short)!;
    // Offsets are counted from the middle of the line, which is at x = 5.
    expect(ends.end.x - 5).toBeCloseTo(captionEndOffset(short, "end"), 9);
    expect(snapLabelToEnd(short, at(ends.end.x, 5), 12, VIEW)).toMatchObject({ stored: ends.end });
    // A reach of 500 from the middle takes in the places past both ends, and the end wins. With a
    // reach of 1 nothing is near enough, and the point comes back unchanged both to store and to
    // draw.
    expect(snapLabelToEnd(short, at(5, 0), 500, VIEW).stored).toEqual(ends.end);
    expect(snapLabelToEnd(short, at(5, 0), 1, VIEW)).toEqual({ stored: at(5, 0), drawn: at(5, 0) });
  });

  test("have corners where their caption was moved", () => {
    const moved = line(200, captionAt(20));
    const corners = lineLabelCorners(moved, VIEW)!;
    // Corners 0 and 2 lie opposite each other, so their mean is the centre: the middle at 100 plus
    // the offset of 20. From corner 0 to corner 1 is the width of the text. A line without a
    // caption has no corners.
    expect((corners[0].x + corners[2].x) / 2).toBeCloseTo(120, 9);
    expect(corners[1].x - corners[0].x).toBeCloseTo(inlineBoxSize("200.0 pt", 12.14).width, 1);
    expect(lineLabelCorners(line(200), VIEW)).toBeNull();
  });

  test.each([
    ["in a steep line", 300, captionAt(30)],
    ["above a steep line", 300, captionAt(30, "top")],
    ["past the end of a steep line", 40, captionAt(60)],
  ])("%s have corners where they are drawn", (_, length, caption) => {
    // The direction (0.6, 0.8) has length 1, so the line is exactly as long as the table says: 300
    // ends at (180, 240). This end replaces the one that the 100 would give.
    const steep = line(100, caption, { end: at(0.6 * length, 0.8 * length) });
    const { labels } = measureOverlayItems([steep], { ...VIEW, labelCache: null });
    // The corners belong to a turned rectangle, so they are compared by the upright box around
    // them.
    const corners = rectFromPoints(lineLabelCorners(steep, VIEW)!);
    for (const side of ["x1", "y1", "x2", "y2"] as const) expect(corners[side]).toBeCloseTo(labels[0].box[side], 6);
  });

  test("are held past the end of a steep line where they are drawn then", () => {
    const steep = line(100, null, { end: at(24, 32) });
    const { end } = labelEndPoints(steep)!;
    // Goes the whole way of a drag: the snapped place becomes a patch, the patch a new line, and
    // the overlay lays out its label. The centre of that label must be the drawn point of the
    // snap, not the stored one, to the nearest unit.
    const moved = updateAnnotation(steep, labelOffsetPatch(steep, end, HOME));
    const [{ box }] = measureOverlayItems([moved], { ...VIEW, labelCache: null }).labels;
    const { drawn } = snapLabelToEnd(steep, end, 12, VIEW);
    expect([drawn.x - rectCentre(box).x, drawn.y - rectCentre(box).y].map(Math.round)).toEqual([0, 0]);
  });

  test.each([
    ["in a line", 60, undefined],
    ["past the end of a shorter one", 40, true],
  ])("stand %s on paper, whatever the unit of its sheet", (_, points, caption) => {
    const shown = (userUnit: number) => {
      const measure = { kind: "distance", settings: { ...settings, userUnit }, label: "12.5 m" } as const;
      // Length, stroke and pixel size shrink as the unit grows, and the font size is multiplied
      // back. At a unit of 2, a line of 60 points is 30 units long and must still give the same
      // caption and size in points.
      const measured = line(points / userUnit, null, { measure, strokeWidth: 1 / userUnit });
      const [label] = measureOverlayItems([measured], { unitsPerPixel: 1 / userUnit, labelCache: null }).labels;
      return { caption: label.caption, size: label.fontSize * userUnit };
    };
    expect(shown(1).caption).toBe(caption);
    expect(shown(2)).toEqual(shown(1));
  });

  test("line up with those of the line before its change", () => {
    // The caption starts 3 units beyond its place past the end. The longer label moves that place,
    // and the offset has to follow so that the gap of 3 remains.
    const before = line(10, captionAt(captionEndOffset(line(10), "end") + 3));
    const after = updateAnnotation(before, { measure: { ...before.measure!, label: "10.0 pt, checked" } });
    const offset = alignLabelWith(after, before)?.caption.offset.x;
    expect(offset).toBeCloseTo(captionEndOffset(after, "end") + 3, 3);
    // There is nothing to align when the line hasn't changed or has no caption.
    expect([alignLabelWith(before, before), alignLabelWith(line(10), before)]).toEqual([null, null]);
  });

  // The offset is the point less HOME: (70, 5) gives (20, 5). A top caption stays on top when
  // dropped past the end at 120, but goes inline when dropped along the line at 60. A null point
  // puts the caption back at offset 0 and keeps its position.
  test.each<[string, LineMarkup, Point | null, MarkupPatch]>([
    ["nothing but the old offset", line(100), null, { data: {} }],
    ["a new caption", line(100), at(70, 5), { data: {}, caption: { ...captionAt(20), offset: at(20, 5) } }],
    ["a top caption past the end", line(100, captionAt(0, "top")), at(120, 0), { caption: captionAt(70, "top") }],
    ["a top caption along the line", line(100, captionAt(0, "top")), at(60, 0), { caption: captionAt(10) }],
    ["a top caption put back", line(100, captionAt(70, "top")), null, { caption: captionAt(0, "top") }],
  ])("store %s", (_name, markup, point, patch) => {
    // The old offset in the data is there to be dropped: left in place, it would be a second
    // record of where the label stands.
    const moved = { ...markup, data: { "takeoff.labelOffset": [1, 1] } };
    expect(labelOffsetPatch(moved, point, HOME)).toEqual({ data: {}, ...patch });
  });
});

describe("other measured markups", () => {
  function region(data: MarkupData, fillColour = makeColour(255, 0, 0)): PolygonMarkup {
    const points = [at(0, 0), at(10, 0), at(10, 10)];
    const measure = { kind: "area" as const, settings, label: "" };
    const shape = { shape: "free", cloudArcs: "equal" } as const;
    return createAnnotation("polygon", { page: 0, points, ...shape, measure, data, fillColour });
  }
  const holes = { "takeoff.cutouts": [[1, 1, 2, 1, 2, 2]] };

  test("store how far their label was moved from its place", () => {
    // The shift of 1.00004 is stored rounded, as 1, and the other data is kept.
    expect(labelOffsetPatch(region({ a: 1 }), at(51.00004, -2), HOME)).toEqual({
      data: { a: 1, "takeoff.labelOffset": [1, -2] },
    });
    // Putting a region's label back writes null under the key instead of leaving the key out.
    expect(labelOffsetPatch(region({}), null, HOME)).toEqual({ data: { "takeoff.labelOffset": null } });
  });

  test("have their label where the handle of its caption was dragged, until it is put back", () => {
    const room = region({});
    // This offset lives in the measure, not in the data. Putting the label back has to undo it as
    // well, or the last comparison with the untouched room would fail.
    const dragged = updateAnnotation(room, { measure: { ...room.measure!, captionOffset: at(30, 9) } });
    const labelOf = (markup: Annotation) => measureOverlayItems([markup], { ...VIEW, labelCache: null }).labels[0];
    const { home, box } = labelOf(dragged);
    expect(rectCentre(box)).toEqual(at(expect.closeTo(home.x + 30), expect.closeTo(home.y + 9)));
    const putBack = updateAnnotation(dragged, labelOffsetPatch(dragged, null, home));
    expect(labelOf(putBack)).toEqual(labelOf(room));
  });

  test("are drawn without what the overlay draws", () => {
    expect(hideMeasureCaption(region(holes))).toMatchObject({
      fillColour: TRANSPARENT,
      measure: { showCaption: false },
    });
    // The fill is already transparent but has a red of its own. It must come through as the same
    // object, not be exchanged for the shared constant.
    const clear = region({ ...holes, "takeoff.kind": "volume" }, { ...TRANSPARENT, r: 9 });
    expect(hideMeasureCaption(clear)?.fillColour).toBe(clear.fillColour);
    expect(hideMeasureCaption(line(9, captionAt(0)))).toMatchObject({ caption: { show: false } });
    const plain = line(9, captionAt(0), { measure: null });
    // Without a measure the overlay draws no label for the line, so the very same object comes
    // back with its caption still shown.
    expect(hideMeasureCaption(plain)).toBe(plain);
  });
});

test("labels are drawn with a halo, unless their line opens for them", () => {
  const draw = (fields: Partial<PlacedLabel>) => labelDrawingItems([placed("a", fields)], 1);
  // One label gives nine texts, the halo included, while a backed one gives a single text.
  expect(draw({}).map(({ kind }) => kind)).toEqual(Array(9).fill("text"));
  expect(draw({ backed: true, angle: 30, caption: true })).toMatchObject([{ rotation: 30, font: { bold: false } }]);
  // The item beneath has 0.9 of the label's opacity, 0.9 × 0.5 = 0.45, and the one above it has
  // the full 0.5.
  expect(draw({ collapsed: true, opacity: 0.5 })).toMatchObject([{ opacity: 0.45 }, { opacity: 0.5, fill: BLACK }]);
  // The wide stroke has to come before the narrow one, since later items cover earlier ones.
  const leader = draw({ leader: [at(0, 0), at(5, 5)] }).slice(0, 3);
  expect(leader).toMatchObject([{ stroke: { width: 3 } }, { stroke: { width: 1 } }, { stroke: null }]);
});

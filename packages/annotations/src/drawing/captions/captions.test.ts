/*
 * Checks where captions of lines stand, what label texts say and which shapes labels are placed
 * against, mostly with worked numbers. Small builders make the markups through createAnnotation,
 * so that each test states just the fields it turns on. Lines run from the origin along x, which
 * lets an offset be read directly as a coordinate: x on the page is half the length plus the
 * offset. The tests share no changing state and can run in any order.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectWidth } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import type { Annotation, LineMarkup, MarkupData } from "../../model/markupRecord";
import { createAnnotation, type MarkupPatch, updateAnnotation } from "../../model/operations/createAndUpdate";
import { hasDerivedLabel } from "../../model/quantities/derivedLabel";
import { anchoredLabelCentre, captionAnchoring, recentreCaption } from "./captionAnchoring";
import {
  type CaptionPosition,
  captionAt,
  captionCorners,
  captionEndOffset,
  captionPoint,
  captionPointClear,
  keepCaptionPastEnd,
  pickCaptionPosition,
  readCaptionPosition,
} from "./captionPosition";
import { measureLabelGeometry } from "./labelGeometry";
import { captionWidth, roughCaptionWidth } from "./labelSizes";
import { derivedLengthLabel, measureLabelText, refreshDerivedLabel } from "./labelText";
import { lineTurn } from "./lineFrame";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * One unit on the page measures as one unit, so expected quantities can be worked out from the
 * coordinates.
 */
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 2 } } as const;

/** A measured line from the origin to the right. */
function line(length: number, fields: MarkupPatch = {}): LineMarkup {
  // The given fields are spread last and win over these defaults. The stroke width of 2 and the
  // arrows at both ends matter to the gaps expected below.
  return createAnnotation("line", {
    page: 0,
    start: at(0, 0),
    end: at(length, 0),
    startEnding: "OpenArrow",
    endEnding: "OpenArrow",
    leader: null,
    caption: null,
    measure: { kind: "distance", settings, label: "" },
    strokeWidth: 2,
    ...(fields as Partial<LineMarkup>),
  });
}

/**
 * The offset counts from the middle of the dimension line, x along it and y across it: 20 on a
 * line of 100 is x = 70 on the page.
 */
function captioned(length: number, x: number, y = 0, position: "top" | "inline" = "inline"): LineMarkup {
  return line(length, { caption: { show: true, position, offset: at(x, y) } });
}

/**
 * A square of 100 square units; the data alone decides whether it also counts as a volume or has
 * cut-outs.
 */
function area(data: MarkupData): Annotation {
  const points = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];
  const measure = { kind: "area" as const, settings, label: "" };
  return createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", measure, data });
}

describe("captions of lines", () => {
  // Offsets add half the line, half the caption's width of 40 and the gap. A caption needs 40 + 16
  // = 56 to fit, so at 55 twice the stroke width is added, the 4. A plain end returns its gap of
  // 15 before round endings or strokes are looked at: 50 + 20 + 15 = 85.
  test.each<[string, number, MarkupPatch, number]>([
    ["that hold their caption", 56, {}, 28 + 20 + 25],
    ["too short by a unit", 55, {}, 27.5 + 20 + 25 + 4],
    ["with a round ending", 100, { startEnding: "Circle" }, 50 + 20 + 25 + 15],
    ["with a plain end, which decides over the round one", 100, { startEnding: "None", endEnding: "Circle" }, 85],
  ])("stand past the end of lines %s", (_name, length, fields, offset) => {
    expect(captionEndOffset(line(length, fields), "end", 40)).toBe(offset);
    expect(captionEndOffset(line(length, fields), "start", 40)).toBe(-offset);
  });

  // The limit itself counts as past the end: 50 on a line of 100, but not 49.9. Offsets next to
  // zero, offsets that are no number and lines without length give null.
  test("are drawn past the end from half the line's length on", () => {
    const own = (x: number) => captionAnchoring(captioned(100, x));
    expect(own(49.9)).toEqual({ centre: at(99.9, 0) });
    expect(own(50)).toEqual({ centre: at(100, 0), pastEnd: { end: at(100, 0), out: at(1, 0) } });
    expect(own(-50)?.pastEnd).toMatchObject({ end: at(0, 0), out: { x: -1 } });
    expect([own(1e-7), own(Number.NaN), captionAnchoring(captioned(0, 5))]).toEqual([null, null, null]);
  });

  test("are pushed clear of the end they stand past, and lifted off the line", () => {
    const past = captionAnchoring(captioned(100, 50))!;
    // A label 30 wide about x = 125 begins at 110, so none of it reaches back over the line's end
    // at 100.
    expect(anchoredLabelCentre(past, 30, 10, 6, 0.5)).toEqual(at(125, 0));
    const above = captionAnchoring(captioned(100, 10, 0, "top"))!;
    // Along the line the offset alone counts, 50 + 10 = 60; across it the label is lifted by 11,
    // which is more than half its height of 10.
    expect(anchoredLabelCentre(above, 30, 10, 6, 0.5)).toEqual(at(60, 11));
  });

  // The pointer at 85 is 15 from the line's end and 35 from its middle, so the caption stays at
  // the end.
  test.each<[CaptionPosition, Point, CaptionPosition]>([
    ["centre", at(50, 40), "centre"],
    ["centre", at(-10, 0), "start"],
    ["start", at(50, 0), "centre"],
    ["start", at(110, 0), "end"],
    ["end", at(85, 0), "end"],
    ["end", at(-10, 3), "start"],
  ])("at the %s, dragged to %o, go to the %s", (current, pointer, picked) => {
    expect(pickCaptionPosition(line(100), current, pointer, 20)).toBe(picked);
  });

  test("midway between both ends of a short line go to the start", () => {
    // Both end points are equally near to a pointer off the line; only a wide caption brings the middle no nearer.
    const short = line(30, { leader: { length: 40, extension: 0, offset: 0 } });
    expect(captionPoint(short, "centre", 0)).toEqual(at(15, 40));
    expect(pickCaptionPosition(short, "centre", at(0, 40), 0)).toBe("start");
  });

  // Without a handle in the way the point is 113. Each handle blocks its square of 3 to either
  // side, widened by its room.
  test("keep clear of handles beyond their end", () => {
    const square = (x: number) => [at(x - 3, -3), at(x + 3, -3), at(x + 3, 3), at(x - 3, 3)];
    const clear = (...zones: [number, number][]) =>
      captionPointClear(
        line(100),
        "end",
        zones.map(([x, room]) => ({ ring: square(x), room })),
        6,
        20,
      ).x;
    expect(clear([150, 2])).toBe(113);
    // This handle blocks 111 to 119, and the point moves to the nearer edge.
    expect(clear([115, 1])).toBe(111);
    expect(clear([110, 2])).toBe(115);
    // The blocked stretches 105 to 115 and 112 to 122 overlap. Leaving just the first would end at
    // 115, inside the second, so the point has to go on to 122.
    expect(clear([110, 2], [117, 2])).toBe(122);
    // With a negative room the handle is passed over, although its square lies right on the point.
    expect(clear([113, -1])).toBe(113);
  });

  test("keep their distance past the end while the line changes", () => {
    // The caption stood 70 - 50 = 20 past the start. Half the new line is 20, so it goes to -40,
    // and the offset across the line stays 3.
    expect(keepCaptionPastEnd(captioned(100, -70, 3), line(40))).toMatchObject({ offset: at(-40, 3) });
    const centred = captioned(100, 20);
    // A caption that wasn't past the end comes back as the same object, even where the new line is
    // so short that its offset now lies beyond it.
    expect(keepCaptionPastEnd(centred, line(10))).toBe(centred.caption);
    expect(keepCaptionPastEnd(line(100), line(40))).toBeNull();
    const placed = updateAnnotation(centred, { caption: captionAt(centred, "end", 40) });
    expect(captionAt(placed, "end", 40)).toBe(placed.caption);
  });

  test("are read as top captions where other programs place those", () => {
    const leader = { length: 10, extension: 0, offset: 0 };
    const read = updateAnnotation(line(100), { leader });
    const guessed = captionEndOffset(read, "end", roughCaptionWidth(read.contents));
    // Off by 0.009 on purpose: the offset needs to match the guessed one only roughly. The same
    // caption on a line without leader is returned untouched.
    const at009 = { show: true, position: "inline", offset: at(guessed + 0.009, 0) } as const;
    expect(readCaptionPosition({ ...read, caption: at009 })?.position).toBe("top");
    expect(readCaptionPosition({ ...read, leader: null, caption: at009 })).toBe(at009);
  });

  test("have corners that turn with the line but never upside down", () => {
    const upwards = line(0, { end: at(0, 100), caption: { show: true, position: "top", offset: at(0, 0) } });
    const corners = captionCorners(upwards)!;
    const box = rectFromPoints(corners);
    // The line runs upwards, so its left normal points to negative x and lifts the caption that
    // way. The turned box is as wide as its text is tall: one line of size 10 at 1.2 makes 12.
    expect((box.x1 + box.x2) / 2).toBeCloseTo(-8, 9);
    expect(rectWidth(box)).toBeCloseTo(12, 9);
    // A line to the left has an angle of 180 degrees and is turned back to 0. One straight down
    // has -90, which is outside the half-open range and becomes 90.
    expect([captionCorners(line(0)), lineTurn(at(0, 0), at(-9, 0)), lineTurn(at(0, 9), at(0, 0))]).toEqual([
      null,
      0,
      90,
    ]);
  });

  test("return over the middle once they fit, if those before the change didn't", () => {
    // Both captions stand past the end. On the line of 10 no caption can fit, since the margin of
    // 16 is already longer.
    const long = captioned(200, 150, 4);
    const short = captioned(10, 40, 4);
    expect(captionWidth(measureLabelText(long)) + 16).toBeLessThan(200);
    expect(recentreCaption(long, short)).toMatchObject({ caption: { offset: at(0, 4) } });
    // Without a change from not fitting to fitting, nothing is moved.
    expect([recentreCaption(long, long), recentreCaption(short, short)]).toEqual([null, null]);
  });
});

describe("label texts", () => {
  test("may have any number of lines", () => {
    // The widest line is found by folding over the lines; spreading so many into one Math.max call
    // could exceed the engine's limit on arguments.
    expect(captionWidth(`${"\n".repeat(200_000)}wide`)).toBe(captionWidth("wide"));
  });

  test("are derived where take-off data counts", () => {
    const ring = [1, 1, 5, 1, 5, 5];
    expect(hasDerivedLabel(area({}))).toBe(false);
    expect(hasDerivedLabel(area({ "takeoff.cutouts": [ring] }))).toBe(true);
    const volume = area({ "takeoff.kind": "volume", "takeoff.depth": 2 });
    const labelled = refreshDerivedLabel(volume)!;
    // 100 square units times the depth of 2. The label is written to both places, and the second
    // refresh returns null because both already agree.
    expect([labelled.contents, labelled.measure?.label]).toEqual(["200.0 cu pt", "200.0 cu pt"]);
    expect(refreshDerivedLabel(labelled)).toBeNull();
  });

  test("of a radius can be written in other units while it is drawn", () => {
    const measure = { kind: "ellipse" as const, settings, label: "" };
    const box = { x1: 0, y1: 0, x2: 144, y2: 144 };
    const circle = createAnnotation("circle", {
      page: 0,
      box,
      rotation: 0,
      measure,
      data: { "takeoff.kind": "radius" },
    });
    // The box is 144 wide, which makes a radius of 72 points, or one inch.
    expect(derivedLengthLabel(circle, { unit: "in" })).toBe("R 1.0 in");
    expect(derivedLengthLabel(area({ "takeoff.kind": "volume" }), { unit: "in" })).toBeNull();
  });
});

describe("label geometry", () => {
  test("tells moved dimension lines from the measured points", () => {
    const moved = line(100, { leader: { length: 10, extension: 0, offset: 0 } });
    // The base is there only when leaders were drawn, so its absence means that the line lies on
    // the measured points.
    expect(measureLabelGeometry(moved, 1)).toMatchObject({ from: at(0, 10), base: [at(0, 0), at(100, 0)] });
    expect(measureLabelGeometry(line(100), 1)).not.toHaveProperty("base");
  });

  // Arms count by direction, not length: 5 and 9 still give the diagonal. The arms of a straight
  // angle cancel out, so the normal of the first one is taken instead.
  test.each([
    ["a right angle", at(0, 9), at(26 * Math.SQRT1_2, 26 * Math.SQRT1_2)],
    ["a straight angle", at(-9, 0), at(0, 26)],
  ])("puts the label of %s beside its vertex", (_name, third, label) => {
    const points = [at(5, 0), at(0, 0), third];
    const data = { "takeoff.kind": "angle" };
    const angle = createAnnotation("polyline", { page: 0, points, startEnding: "None", endEnding: "None", data });
    const geometry = measureLabelGeometry(angle, 1);
    expect(geometry).toMatchObject({
      kind: "point",
      at: { x: expect.closeTo(label.x, 9), y: expect.closeTo(label.y, 9) },
    });
  });

  test("follows curved edges and keeps cut-outs", () => {
    const ring = [1, 1, 5, 1, 5, 5];
    const region = measureLabelGeometry(area({ "quorvel.bulge": [1], "takeoff.cutouts": [ring] }), 1);
    expect(region).toMatchObject({ kind: "region", holes: [[at(1, 1), at(5, 1), at(5, 5)]] });
    // The uncurved square would give just its 4 corners; more than 8 points show that the drawn
    // outline was used.
    expect(region?.kind === "region" && region.points.length).toBeGreaterThan(8);
  });
});

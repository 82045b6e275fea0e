/*
 * Checks how markups are created and updated, and how their hatches, take-off data, cut-outs,
 * slopes and ellipse perimeters are worked out. The tests share a few plain records at the top,
 * which single cases spread and change. The 10 by 10 square serves both as the points of a polygon
 * and as the outline that cut-outs must fit into. Where a result should be the same object, toBe
 * is used on purpose, since an equal copy would not do.
 */
import { makeColour } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea } from "@quorvel/core/geometry/polygon";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { hatchExtrasFor, hatchSettingsOf, setHatch } from "../data-records/hatchSettings";
import type { Annotation, MarkupExtras } from "../markupRecord";
import { createAnnotation, makeReply, updateAnnotation } from "./createAndUpdate";
import { checkCutout, ellipsePerimeter, withoutOverhang } from "./cutouts";
import { slopeText } from "./slope";
import { cutoutRings, labelOffsetOf, takeoffKindOf } from "./takeoff";

const at = (x: number, y: number): Point => ({ x, y });
const SQUARE = [at(0, 0), at(10, 0), at(10, 10), at(0, 10)];
/**
 * One inch on the page stands for one foot. At 72 page units to the inch, a length of 72 is
 * labelled 1 ft, which the radius test below relies on.
 */
const settings = { scale: makeScale(1, "in", 1, "ft") } as MeasureSettings;

const line = {
  page: 0,
  start: at(0, 0),
  end: at(72, 0),
  startEnding: "None",
  endEnding: "None",
  leader: null,
  caption: null,
} as const;
/**
 * The first corner is repeated at the end so that a test can see it dropped: a polygon is kept
 * without its closing point.
 */
const ring = { page: 0, points: [...SQUARE, SQUARE[0]], shape: "free", cloudArcs: "equal" } as const;
const box = { page: 0, box: { x1: 0, y1: 0, x2: 10, y2: 10 }, rotation: 0 } as const;
const note = {
  page: 0,
  position: at(100, 700),
  icon: "Comment",
  open: false,
  state: null,
  stateModel: null,
  count: null,
} as const;

describe("new records", () => {
  test("take their defaults, and whatever the caller gives wins", () => {
    const made = createAnnotation(
      "line",
      { ...line, author: null },
      { author: "Ann", clock: () => 5, idGenerator: () => "a" },
    );
    // The null author was given by the caller and must not be replaced by "Ann": null counts as a
    // value, not as something left out. The rect reaches half a unit past the line at both ends.
    expect(made).toMatchObject({ id: "a", author: null, createdAt: 5, modifiedAt: 5, rect: { x1: -0.5, x2: 72.5 } });
    expect(made.flags).toMatchObject({ print: true, noZoom: false });
    expect(createAnnotation("text", note).flags).toMatchObject({ print: true, noZoom: true, noRotate: true });
  });

  test("keep rings open and arcs whole", () => {
    expect(createAnnotation("polygon", ring).points).toEqual(SQUARE);
    const arc = createAnnotation("arc", { page: 0, points: [at(0, 0), at(1, 1), at(2, 0)] });
    // The number of points is checked on updates too, not only when the arc is made.
    expect(() => updateAnnotation(arc, { points: [at(0, 0), at(1, 1)] })).toThrow(
      "An arc needs exactly 3 points, got 2",
    );
  });

  test("answer with the state's model", () => {
    const parent = createAnnotation("square", box);
    // The state "None" is kept as null together with its model, while the reply still points to
    // its parent.
    expect(makeReply(parent, { state: "None" })).toMatchObject({ state: null, stateModel: null, inReplyTo: parent.id });
    expect(makeReply(parent, { state: "Unmarked" }).stateModel).toBe("Marked");
    expect(makeReply(parent, { state: "Accepted" }).stateModel).toBe("Review");
  });
});

describe("updates", () => {
  test("of nothing give the same record", () => {
    const made = createAnnotation("line", line);
    expect(updateAnnotation(made, {})).toBe(made);
  });

  test("of measured geometry carry the label and the contents along", () => {
    const made = createAnnotation("line", { ...line, measure: { kind: "distance", settings, label: "" } });
    expect(made.contents).toBe(made.measure?.label);
    const longer = updateAnnotation(made, { end: at(144, 0) });
    expect(longer.measure?.label).not.toBe(made.measure?.label);
    expect(longer.contents).toBe(longer.measure?.label);
    // A text given in the same update wins for the contents, but the measure's label still follows
    // the new geometry. The two may therefore differ from here on.
    const named = updateAnnotation(made, { end: at(144, 0), contents: "wall" });
    expect([named.contents, named.measure?.label]).toEqual(["wall", longer.measure?.label]);
  });

  test("keep the kind of a label that take-off data decides", () => {
    const measure = { kind: "ellipse" as const, settings, label: "R" };
    const made = createAnnotation("circle", { ...box, measure, data: { "takeoff.kind": "radius" } });
    // The box is 144 wide, so the radius is 72 units, or 1 ft. The measure alone says "ellipse";
    // only the stored kind makes the label a radius.
    expect(updateAnnotation(made, { box: { x1: 0, y1: 0, x2: 144, y2: 144 } }).contents).toMatch(/^R 1(\.0)? ft$/);
  });

  test("of an angle, which needs no scale, carry its text along", () => {
    const ends = { startEnding: "None", endEnding: "None" } as const;
    const points = [at(10, 0), at(0, 0), at(0, 10)];
    const data = { "takeoff.kind": "angle" };
    const angle = createAnnotation("polyline", { page: 0, points, ...ends, data, contents: "90.0°" });
    // The arm to (10, 10) makes 45 degrees with the one along x, where the arm to (0, 10) made 90.
    // In the last case the text isn't the angle's own figure, and the update has to leave it
    // alone.
    const sharper = { points: [at(10, 0), at(0, 0), at(10, 10)] };
    expect(updateAnnotation(angle, sharper).contents).toBe("45.0°");
    expect(updateAnnotation({ ...angle, contents: "corner" }, sharper).contents).toBe("corner");
  });

  test("of plain contents drop the rich ones, unless both are given", () => {
    const made = createAnnotation("text", { ...note, contents: "a", richContents: "<body><p>a</p></body>" });
    expect(updateAnnotation(made, { contents: "b" }).richContents).toBeNull();
    expect(updateAnnotation(made, { contents: "b", richContents: "<body/>" }).richContents).toBe("<body/>");
  });
});

describe("hatches", () => {
  const withAttributes = (attributes: Record<string, string>): Annotation => {
    const extras: MarkupExtras = {
      attributes: Object.entries(attributes).map(([name, value]) => ({ name, value })),
      children: [],
      raw: {},
    };
    return createAnnotation("square", { ...box, extras });
  };

  // The first row shows what missing attributes fall back to, and that the pattern's name may be
  // in capitals. In the others a spacing of 100 is read as 72, and angles repeat after half a
  // turn: 225 becomes 45, and 179.999 comes out as 0. An unknown pattern gives null without
  // spoiling the angle.
  test.each([
    [{ "fill-pattern": "DIAGONAL" }, { pattern: "diagonal", spacing: 6, width: 0.75, angle: 45 }],
    [
      { "fill-pattern": "cross", "fill-pattern-spacing": "100", "fill-pattern-angle": "179.999" },
      { spacing: 72, angle: 0 },
    ],
    [
      { "fill-pattern": "dots", "fill-pattern-angle": "225" },
      { pattern: null, angle: 45 },
    ],
  ])("read %o", (attributes, settingsRead) => {
    expect(hatchSettingsOf(withAttributes(attributes))).toMatchObject(settingsRead);
  });

  test("come and go with their attributes", () => {
    expect(hatchExtrasFor("square", { pattern: "cross", spacing: 100 })?.attributes).toEqual([
      { name: "fill-pattern", value: "cross" },
      { name: "fill-pattern-spacing", value: "72" },
      { name: "fill-pattern-width", value: "0.75" },
    ]);
    // Spacings are held within bounds when written, too: 100 became 72 above, and 0 becomes 2
    // here.
    expect(hatchExtrasFor("square", { pattern: "cross", spacing: 0 })?.attributes[1].value).toBe("2");
    expect(hatchExtrasFor("line", { pattern: "cross" })).toBeUndefined();
    // Two empty results with different meanings: null for a square that has no extras left once
    // its hatch is gone, undefined for a line, which takes no hatch at all.
    expect(setHatch(withAttributes({ "fill-pattern": "cross" }), { pattern: null })).toBeNull();
    expect(setHatch(createAnnotation("line", line), { pattern: "cross" })).toBeUndefined();
  });
});

describe("take-off data", () => {
  test("tells kinds apart", () => {
    const perimeter = createAnnotation("polygon", { ...ring, measure: { kind: "perimeter", settings, label: "" } });
    expect(takeoffKindOf(perimeter)).toBe("closed-perimeter");
    // The kind in the data goes before the one that the shape and the measure would give.
    expect(takeoffKindOf({ ...perimeter, data: { "takeoff.kind": "volume" } })).toBe("volume");
    expect(takeoffKindOf(createAnnotation("line", line))).toBeNull();
  });

  test("takes only whole rings and near offsets", () => {
    // Only the first entry is a ring of three corners. The others have an odd count of numbers, a
    // string among them, or are no list, and each is dropped without harming the rest.
    const cutouts = [[0, 0, 1, 0, 1, 1], [0, 0, 1, 0, 1], [0, 0, 1, 0, 1, "x"], "no"];
    expect(cutoutRings({ data: { "takeoff.cutouts": cutouts } })).toEqual([[at(0, 0), at(1, 0), at(1, 1)]]);
    expect(labelOffsetOf({ data: { "takeoff.labelOffset": [1, 14401] } })).toBeNull();
  });

  // Each ring is tried in the 10 by 10 square beside a cut-out from (1, 1) to (5, 5). The first
  // fault found counts: the self-crossing ring also covers the other cut-out. The ring equal to
  // that cut-out has its edges only on the other's edges, so it needs the check for the same ring,
  // and the one up to (9, 9) surrounds it. A corner at 10.1 is outside, as only a thousandth is
  // forgiven.
  test.each([
    ["self-crossing", [at(1, 1), at(5, 5), at(5, 1), at(1, 5)]],
    ["outside", [at(8, 8), at(12, 8), at(12, 12)]],
    ["overlaps", [at(2, 2), at(4, 2), at(4, 4)]],
    ["too-few-points", [at(1, 1), at(2, 1)]],
    ["overlaps", [at(1, 1), at(5, 1), at(5, 5), at(1, 5)]],
    ["overlaps", [at(0, 0), at(9, 0), at(9, 9), at(0, 9)]],
    ["outside", [at(0, 6), at(10, 6), at(10, 10.1)]],
    [null, [at(6, 6), at(8, 6), at(8, 8)]],
    // In a corner of the area, and against the other cut-out
    [null, [at(0, 5), at(5, 5), at(5, 10), at(0, 10)]],
  ])("finds a cut-out %s", (fault, cutout) => {
    expect(checkCutout(cutout, SQUARE, [[at(1, 1), at(5, 1), at(5, 5), at(1, 5)]])).toBe(fault);
  });

  // An L-shaped room with a slanting wall from (100, 0) to (130, 60) and a corner standing in at
  // (60, 40). The numbers are the areas left within it. At the slanting wall the widths 15 and 20
  // over a height of 10 give 175; round the corner, 225 loses a 5 by 5 piece and leaves 200. Null
  // means that the ring must stay: one has just 10 of its 50 inside, the other reaches out by 7
  // where 6 is the limit.
  const room = [at(0, 0), at(100, 0), at(130, 60), at(60, 60), at(60, 40), at(0, 40)];
  test.each([
    ["at a wall", [at(-4, 10), at(20, 10), at(20, 20), at(-4, 20)], 200],
    ["in a corner", [at(-4, -3), at(20, -3), at(20, 20), at(-4, 20)], 400],
    ["at a slanting wall", [at(90, 10), at(110, 10), at(114, 20), at(90, 20)], 175],
    ["round a corner that stands in", [at(55, 30), at(70, 30), at(70, 45), at(55, 45)], 200],
    ["mostly in the room beside", [at(-4, 10), at(1, 10), at(1, 20), at(-4, 20)], null],
    ["too far out", [at(-7, 10), at(20, 10), at(20, 20), at(-7, 20)], null],
  ])("cuts off what a cut-out has outside: %s", (_, ring, area) => {
    // Rings may be drawn either way round, and the outline's corners have to be put in correctly
    // for both.
    for (const turned of [ring, ring.toReversed()]) {
      const fitted = withoutOverhang(turned, room);
      // The right area isn't enough: the fitted ring must also pass as a cut-out of the same room.
      if (area === null) expect(fitted).toBe(turned);
      else expect([polygonArea(fitted), checkCutout(fitted, room, [])]).toEqual([expect.closeTo(area), null]);
    }
  });

  test("refuses a cut-out that would never be read", () => {
    // The 200 others are at the limit already. The new ring is clear of them and inside the
    // square, so their number is the only fault left to find.
    const others = Array<Point[]>(200).fill([at(1, 1), at(2, 1), at(2, 2)]);
    expect(checkCutout([at(6, 6), at(8, 6), at(8, 8)], SQUARE, others)).toBe("too-many");
  });

  // A run of 0 has no slope in any form, and a rise of 0 is flat as a ratio. In a ratio the sign
  // stands before the 1, so that -1 over 2 reads "-1:2.0".
  test.each([
    [1, 0, "percent", "no run"],
    [0, 5, "ratio", "flat"],
    [-1, 2, "ratio", "-1:2.0"],
    [-1, 2, "percent", "-50.0%"],
    [1, 1, "degrees", "45.0 deg"],
  ] as const)("writes a slope of %s in %s as %s", (rise, run, form, text) => {
    expect(slopeText(rise, run, form)).toBe(text);
  });

  test("measures round ellipses", () => {
    // With equal axes the correction term is 0 and the circle's perimeter remains. A height of 0
    // leaves a line that is gone along there and back, 2 times 5.
    expect(ellipsePerimeter(2, 2)).toBeCloseTo(2 * Math.PI, 9);
    expect(ellipsePerimeter(5, 0)).toBe(10);
  });
});

test("restyled free text loses the runs' own colour", () => {
  const font = { family: "Arial", size: 12, colour: makeColour(0, 0, 0) };
  const made = createAnnotation("freetext", {
    ...box,
    kind: "plain",
    callout: null,
    font,
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    richContents: '<body><p><span style="color:#ff0000">a</span></p></body>',
  });
  // Only a change of colour has to touch the rich text, as the red of the run would hide the new
  // blue. A change of size keeps it word for word.
  const blue = updateAnnotation(made, { font: { ...font, colour: makeColour(0, 0, 255) } });
  expect(blue.richContents).not.toContain("#ff0000");
  expect(updateAnnotation(made, { font: { ...font, size: 20 } }).richContents).toBe(made.richContents);
});

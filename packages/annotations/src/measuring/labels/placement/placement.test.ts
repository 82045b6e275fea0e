/*
 * Checks how labels of measurements are placed on a page: which size, place, angle and colour each
 * gets, and how it yields to other labels, markups, obstacles and the sheet's edge. Most cases
 * build requests by hand or from markups, send them through `place`, which runs the whole
 * placement at once, and compare the resulting boxes. Other cases follow the results on into the
 * line gaps of `applyLabelFit`, or test the obstacle boxes and line work that go in. The last
 * group runs hundreds or thousands of labels with a shared cache, whose results must equal those
 * of a run without one. No state passes from one test to the next; a cache lives within its own
 * test.
 */
import { atOnce } from "@quorvel/core/atOnce";
import { BLACK, makeColour } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectFromPoints, rectHeight, rectsIntersect, rectWidth } from "@quorvel/core/geometry/rect";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { type LabelGeometry, measureLabelGeometry } from "../../../drawing/captions/labelGeometry";
import { doorMarker } from "../../../drawing/count-markers/testMarkers";
import { asShown, onPage, rectAsShown } from "../../../drawing/shownDirections";
import type { Annotation, LineMarkup } from "../../../model/markupRecord";
import { createAnnotation, type MarkupPatch } from "../../../model/operations/createAndUpdate";
import { sampleMeasures } from "../../../pdf/testMeasures";
import { newLabelCache } from "./cache";
import { clipToLabelBox, labelBoxAt } from "./labelBoxes";
import type { LabelPlacementOptions } from "./labelPlacementOptions";
import type { LabelRequest, PlacedLabel } from "./labelRequest";
import { applyLabelFit, labelFitKey, labelGapOnLine } from "./lineFit";
import { labelLineWork, labelObstacleBoxes } from "./obstacles";
import { placeMeasureLabels } from "./placeMeasureLabels";
import { labelRequestExtras } from "./requestExtras";

const at = (x: number, y: number): Point => ({ x, y });
const rect = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });
/**
 * Goes round the rectangle corner by corner, so that the points form an outline that doesn't cross
 * itself and can serve as a region or a hole.
 */
const corners = ({ x1, y1, x2, y2 }: Rect) => [at(x1, y1), at(x2, y1), at(x2, y2), at(x1, y2)];
const RED = makeColour(208, 49, 45);
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 1 } } as const;

function request(id: string, geometry: LabelGeometry, fields: Partial<LabelRequest> = {}): LabelRequest {
  return { id, text: "12.5 m", colour: RED, opacity: 1, geometry, ...fields };
}

/**
 * Leaves `holes` out altogether when none are given, rather than setting it to undefined.
 */
function region(box: Rect, holes?: Rect[]): LabelGeometry {
  return { kind: "region", points: corners(box), ...(holes && { holes: holes.map(corners) }) };
}

/**
 * The gap of 25 is what the test of labels past an end counts on: there the box begins 25 units
 * beyond the line's end.
 */
const inline = { startClear: 9, endClear: 9, tooLongGap: 25 };
const lineTo = (x: number, y = 0): LabelGeometry => ({ kind: "segment", from: at(0, 0), to: at(x, y), inline });

/**
 * One unit per pixel makes sizes in pixels and in page units the same number, so expected sizes
 * can be read directly. The options come last, so a case can still choose another scale.
 */
function place(requests: readonly LabelRequest[], options: Partial<LabelPlacementOptions> = {}): PlacedLabel[] {
  return atOnce(placeMeasureLabels(requests, { unitsPerPixel: 1, ...options }));
}

/**
 * The fields are spread last and win over the defaults. Callers that give their own `start` and
 * `end` therefore pass a length of 0, which then has no effect.
 */
function measuredLine(length: number, fields: MarkupPatch = {}): LineMarkup {
  return createAnnotation("line", {
    page: 0,
    start: at(0, 0),
    end: at(length, 0),
    startEnding: "OpenArrow",
    endEnding: "OpenArrow",
    leader: null,
    caption: null,
    measure: { kind: "distance", settings, label: "12.5 m" },
    ...(fields as Partial<LineMarkup>),
  });
}

describe("labels of lines", () => {
  // The middle row goes through `largestFitting`: 9 fits and 14 doesn't, so the span of 5 is
  // halved until it is at most 0.05. That takes seven steps (5 / 128 is about 0.04), and the lower
  // bound, which is known to fit, is returned. The expected 11.4 allows for a difference of just
  // under 0.05.
  test.each<[string, number, number, Partial<PlacedLabel>]>([
    ["fit into a long line", 200, 14, { backed: true, fontSize: 14 }],
    ["shrink until they fit", 64, 14, { backed: true, fontSize: expect.closeTo(11.4, 1) }],
    ["stand past the end of a line that is too short", 40, 14, { tooLong: true, caption: true, fontSize: 9 }],
  ])("%s", (_name, length, fontSize, expected) => {
    const [label] = place([request("a", lineTo(length), { fontSize })]);
    expect(label).toMatchObject(expected);
    // A label in its line keeps the colour of its request; one that stands past the end as a
    // caption turns black.
    expect(label.colour).toBe(expected.caption ? BLACK : RED);
    expect(label.leader).toBeNull();
  });

  test("past an end choose the one nearer to the middle of the page", () => {
    // The bounds have their middle at x = 200, so the end at 40 is nearer than the start at 0 and
    // the label goes right, to 40 + 25 = 65. Without bounds it goes to the start's side and ends
    // at -25.
    const [label] = place([request("a", lineTo(40))], { bounds: rect(-100, -100, 500, 100) });
    expect(label.box.x1).toBeCloseTo(40 + 25);
    expect(place([request("a", lineTo(40))])[0].box.x2).toBeCloseTo(-25);
  });

  test("beside a wall at the edge stay on the sheet whole", () => {
    // The wall's middle is at x = 20, and the text is more than 60 wide. Centred there, it would
    // reach beyond x = -10, so it has to be shifted until its left edge lies on the sheet's.
    const wall = request("a", { kind: "path", points: [at(10, 50), at(30, 50)] }, { text: "338.3 sq ft net" });
    const [{ box }] = place([wall], { bounds: rect(0, 0, 400, 300) });
    expect(box.x1).toBeCloseTo(0);
    expect([box.y1 > 50, rectWidth(box) > 60]).toEqual([true, true]);
  });

  test("moved to the sheet's very edge aren't taken for cut off", () => {
    // The obstacle crosses the wall from y = 38 to 40, so the label has to go above the wall's
    // upper end at 48. The wall is so near the edge that the label must also be shifted right, and
    // that shifted place has to count as a full one.
    const wall = request("a", { kind: "path", points: [at(1, 28), at(13, 48)] }, { text: "338.3 sq ft net" });
    const [{ box }] = place([wall], { bounds: rect(0, 0, 400, 300), obstacles: [rect(0, 38, 60, 40)] });
    expect([box.x1, box.y1 > 48]).toEqual([expect.closeTo(0), true]);
  });

  test("turn with their line, and keep clear of others by their turned text only", () => {
    const diagonal = request("a", lineTo(150, 150), { fontSize: 12 });
    const [label] = place([diagonal]);
    expect(label).toMatchObject({ angle: 45, backed: true });
    // The corner of the upright box, which the text doesn't reach.
    const corner = rect(label.box.x1, label.box.y2 - 8, label.box.x1 + 8, label.box.y2);
    // A label's `box` is the upright rectangle round its turned text. At 45 degrees the text runs
    // from the lower left to the upper right and leaves the other two corners empty, so a markup
    // in one of them must change nothing.
    expect(place([diagonal], { markups: [corner] })).toEqual([label]);
    // This one lies on the line's middle at (75, 75), where the text itself stands, so the label
    // has to move.
    const middle = rect(74, 74, 76, 76);
    expect(place([diagonal], { markups: [middle] })[0].box).not.toEqual(label.box);
  });

  test("end where damaged lines lead, beyond all pages", () => {
    // At 1e300 adding 1 to a column changes nothing, so a loop over cells would never end.
    // `PlacedBoxes` gives up on cells whose numbers aren't safe integers and keeps such boxes in a
    // separate list. Two far labels make sure that they are also compared with each other.
    const far = request("far", lineTo(1e300));
    expect(place([far, { ...far, id: "other" }, request("near", lineTo(200))])).toHaveLength(3);
  });

  test("open or turn their lines", () => {
    const long = measuredLine(200);
    const short = measuredLine(30);
    const plain = measuredLine(200, { measure: null });
    const markups: Annotation[] = [long, short, plain];
    const requests = [long, short].map((line) =>
      request(line.id, measureLabelGeometry(line, 1)!, { text: "12.5 m", fontSize: 12 }),
    );
    const labels = place(requests);
    const fitted = applyLabelFit(markups, labels);
    const width = labels[0].box.x2 - labels[0].box.x1;
    const gap = { from: expect.closeTo(100 - width / 2), to: expect.closeTo(100 + width / 2) };
    expect(fitted[0]).toMatchObject({ displayGap: gap });
    expect(fitted[1]).toMatchObject({ displayTurned: true });
    // The line without a measure has no label and comes back as the very same object.
    expect(fitted[2]).toBe(plain);
    // Repeated calls with the same input must return the same object, not just an equal one, so
    // that callers can tell by identity that nothing changed. A label of another size must still
    // give a new fit.
    expect(applyLabelFit(markups, labels)[0]).toBe(fitted[0]);
    expect(applyLabelFit(markups, [{ ...labels[0], fontSize: 6 }])[0]).not.toEqual(fitted[0]);
    const [from, to] = [100 - width / 2, 100 + width / 2].map((distance) => distance.toFixed(2));
    // The key names only the lines that a label changes, with gaps to two decimals; the plain line
    // is absent.
    expect(labelFitKey(markups, labels)).toBe(`${long.id}:${from}-${to} ${short.id}:turned`);
    expect(labelFitKey(markups, [])).toBe("");
    // The label lies along y = 0, so a line at y = 50 has no gap for it.
    expect(labelGapOnLine(labels[0], at(0, 50), at(200, 50))).toBeNull();
  });
});

describe("moved labels", () => {
  const line = (x: number, y: number) => {
    const markup = measuredLine(200, { caption: { show: true, position: "inline", offset: at(x, y) } });
    return request("a", measureLabelGeometry(markup, 1)!, { fontSize: 12, ...labelRequestExtras(markup) });
  };

  test("stand where they were put, whatever is there", () => {
    const everywhere = [rect(-500, -500, 500, 500)];
    const [label] = place([line(20, 40)], { markups: everywhere, obstacles: everywhere });
    // Home is the line's middle at (100, 0), and the offset of (20, 40) is added to it. The
    // leader's second point is the spot on the line straight below the label. A move along the
    // line alone leaves the label in it, without a leader.
    expect(rectCentre(label.box)).toEqual(at(120, 40));
    expect(label.leader?.[1]).toEqual(at(120, 0));
    expect(place([line(20, 0)])[0]).toMatchObject({ backed: true, leader: null });
  });

  test("clear the end that they stand past, and come back into the page", () => {
    // The offset would centre the label on the line's end at x = 200, across the arrow. It is
    // pushed on until it starts at 220. With a sheet that ends at 210 there is no room for that,
    // and staying on the sheet wins over clearing the end.
    const [label] = place([line(100, 0)]);
    expect(label.box.x1).toBeCloseTo(220);
    expect(label).toMatchObject({ caption: true, leader: null });
    expect(place([line(100, 0)], { bounds: rect(0, -50, 210, 50) })[0].box.x2).toBeCloseTo(210);
  });

  test("stay under the pointer when a drag begins", () => {
    // The place past the end, and a text that only fits its line shrunk: both must keep their home.
    const shrunk = request("a", lineTo(64), { fontSize: 14 });
    // A drag sends an offset from home instead of a stored place, so home must be the one that the
    // label had at rest; `prepareInlineLabel` gets it by preparing the request once more as if
    // unmoved. The shrunk label returns to its full size of 14 when it has an offset, even one of
    // zero, so the centres are compared and not the boxes.
    for (const resting of [line(100, 0), line(20, 0), shrunk]) {
      const [label] = place([resting]);
      const centre = rectCentre(label.box);
      const offset = at(centre.x - label.home.x, centre.y - label.home.y);
      const [dragged] = place([{ ...resting, at: undefined, offset }]);
      expect(dragged.home).toEqual(label.home);
      expect(rectCentre(dragged.box).x).toBeCloseTo(centre.x);
    }
  });

  test("are placed before the others, which make way", () => {
    const free = request("free", region(rect(0, 0, 100, 60)), { keep: true });
    // Its own region has its middle at (250, 30); the offset takes it to (50, 30), the middle of
    // the other region. The free label is requested first and may not collapse because of `keep`,
    // so it can only give way by moving.
    const moved = request("moved", region(rect(200, 0, 300, 60)), { offset: at(-200, 0) });
    const labels = place([free, moved]);
    expect(labels.map(({ id }) => id)).toEqual(["moved", "free"]);
    expect(rectCentre(labels[0].box)).toEqual(at(50, 30));
    expect(rectsIntersect(labels[0].box, labels[1].box)).toBe(false);
  });
});

describe("labels of regions", () => {
  // Without `keep` the size comes from the room in the region, at most the default of 10 here, and
  // a region that allows no acceptable size collapses its label. With `keep` that search is
  // skipped and the text has its full size even where it sticks out. For the turned label the
  // outline is turned back first, so the 100 units count along the text and the 14 across it.
  test.each<[string, LabelGeometry, Partial<LabelRequest>, Partial<PlacedLabel>]>([
    ["fill a large region", region(rect(0, 0, 200, 100)), {}, { fontSize: 10 }],
    ["shrink with it", region(rect(0, 0, 34, 100)), {}, { fontSize: expect.closeTo(8.5, 0) }],
    ["collapse in a small one", region(rect(0, 0, 12, 100)), {}, { collapsed: true, fontSize: 0 }],
    ["never collapse when they are kept", region(rect(0, 0, 12, 100)), { keep: true }, { fontSize: 10 }],
    [
      "fit a narrow region when they are turned",
      region(rect(0, 0, 14, 100)),
      { turn: 90 },
      { fontSize: 9.4, angle: 90 },
    ],
  ])("%s", (_name, geometry, fields, expected) => {
    const [label] = place([request("a", geometry, fields)]);
    // Plain numbers are compared to within half a unit; rows that already hold a matcher, or no
    // size, are used as they are.
    const size = expected.fontSize;
    expect(label).toMatchObject(
      typeof size === "number" ? { ...expected, fontSize: expect.closeTo(size, 0) } : expected,
    );
    expect(label.collapsed ?? false).toBe(expected.collapsed ?? false);
  });

  test("stand in the region itself, not in what is cut out of it or beside it", () => {
    // The middle of this frame, (150, 150), lies in the hole. The bent region below has its centre
    // of gravity near (97, 97), which is outside it too, so neither simple choice of a middle
    // would do.
    const hollow = region(rect(0, 0, 300, 300), [rect(60, 60, 240, 240)]);
    const bent: LabelGeometry = {
      kind: "region",
      points: [at(0, 0), at(300, 0), at(300, 60), at(60, 60), at(60, 300), at(0, 300)],
    };
    const [inHollow, inBent] = place([request("a", hollow), request("b", bent)]).map(({ box }) => box);
    expect(rectsIntersect(inHollow, rect(60, 60, 240, 240))).toBe(false);
    expect(rectsIntersect(inBent, rect(60, 60, 300, 300))).toBe(false);
  });

  test("collapse where another label stands already", () => {
    const room = region(rect(0, 0, 60, 20));
    // Both labels want the same place, and the room is too small to hold them side by side. The
    // first in order keeps it. A blank text gives no label at all, hence two results for three
    // requests.
    const labels = place([request("first", room), request("second", room), request("blank", room, { text: " " })]);
    expect(labels.map(({ collapsed = false }) => collapsed)).toEqual([false, true]);
  });
});

// Both sides are 90 long until rounding makes the second a hair longer. If the longer side simply
// won, the label would jump from the middle of one to the middle of the other, from (45, 0) to
// (90, 45), about 64 units.
test("the label of a run with sides of one length doesn't jump when a file rounds its points", () => {
  const placeOf = (y: number) =>
    place([request("a", { kind: "path", points: [at(0, 0), at(90, 0), at(90, y)] })])[0].home;
  expect(pointDistance(placeOf(90), placeOf(90.0000004))).toBeLessThan(1);
});

test.each([0, 90, 180, 270] as const)(
  "at %d degrees, radii and angles have theirs off their own lines",
  (viewRotation) => {
    // The template turns a missing kind into the word "undefined", which the pattern doesn't
    // match, so markups without one drop out.
    const markups = sampleMeasures(0).filter(({ data }) => /radius|diameter|angle/.test(`${data["takeoff.kind"]}`));
    const lineWork = labelLineWork(markups);
    const requests = markups.map((markup) => request(markup.id, measureLabelGeometry(markup, 1)!));
    const labels = place(requests, { lineWork, viewRotation });
    expect(labels).toHaveLength(3);
    const lines = lineWork.flatMap(({ segments }) => segments);
    // The lines that the labels were told to avoid are clipped against each finished box; any
    // piece left inside means that a label stands on a line.
    const crossed = labels.filter(({ box }) => {
      const labelBox = labelBoxAt(rectCentre(box), { width: rectWidth(box), height: rectHeight(box) }, 0);
      return lines.some(([from, to]) => clipToLabelBox(labelBox, from, to));
    });
    expect(crossed).toEqual([]);
  },
);

describe.each([90, 180, 270] as const)("labels on a page that is shown turned by %d degrees", (viewRotation) => {
  const triangle: LabelGeometry = { kind: "region", points: [at(300, 0), at(360, 0), at(330, 90)] };
  // The requests take their ids from the positions in this list, and the path at index 4 is looked
  // up by number below, so new entries belong at the end.
  const geometries: readonly LabelGeometry[] = [
    lineTo(200),
    lineTo(0, 200),
    lineTo(30, 5),
    { kind: "segment", from: at(300, 200), to: at(350, 200) },
    { kind: "path", points: [at(100, 60), at(180, 60), at(180, 130)] },
    { kind: "point", at: at(240, 40) },
    region(rect(400, 0, 440, 80)),
    triangle,
  ];

  // Turns the points so that the reader of the turned page sees the geometry where it was. A
  // region's holes aren't turned, so the list above must not contain any.
  const onTurnedPage = (geometry: LabelGeometry): LabelGeometry => {
    const turned = (point: Point) => onPage(point, viewRotation);
    switch (geometry.kind) {
      case "segment":
        return { ...geometry, from: turned(geometry.from), to: turned(geometry.to) };
      case "point":
        return { kind: "point", at: turned(geometry.at) };
      default:
        return { ...geometry, points: geometry.points.map(turned) };
    }
  };
  /** Where the reader sees a label, and how far its text is turned there. */
  const seen = (label: PlacedLabel, rotation: PageRotation) => {
    const { x, y } = asShown(rectCentre(label.box), rotation);
    const turn = normaliseDegrees((label.angle ?? 0) - rotation);
    // Rounding to thousandths hides the errors of turning there and back. Adding 0 makes a
    // negative zero positive, since `toEqual` tells the two apart.
    return [label.id, x, y, turn, label.fontSize].map((value) =>
      typeof value === "number" ? Math.round(value * 1000) / 1000 + 0 : value,
    );
  };

  test("stand where they stand on any other page", () => {
    const bounds = rect(-60, -60, 460, 230);
    const text = rect(205, 40, 260, 66);
    const requests = geometries.map((geometry, index) => request(`${index}`, geometry, { fontSize: 12 }));
    const turned = requests.map(({ geometry, ...rest }) => ({ ...rest, geometry: onTurnedPage(geometry) }));
    // Turning changes which corner is the lower left one, so the rectangle is built anew from both
    // points.
    const boxOnPage = ({ x1, y1, x2, y2 }: Rect) =>
      rectFromPoints([onPage(at(x1, y1), viewRotation), onPage(at(x2, y2), viewRotation)]);
    // Bounds and obstacles are turned along with the geometries. Were one of them left as it was,
    // the labels would have other room and could rightly stand elsewhere.
    const labels = place(turned, { viewRotation, bounds: boxOnPage(bounds), obstacles: [boxOnPage(text)] });
    const expected = place(requests, { bounds, obstacles: [text] });
    expect(labels.map((label) => seen(label, viewRotation))).toEqual(expected.map((label) => seen(label, 0)));
    // The centres agree already; comparing a left edge as shown also checks the extent of the box.
    expect(labels.map(({ box }) => rectAsShown(box, viewRotation).x1)[4]).toBeCloseTo(expected[4].box.x1);
  });

  test("stay where somebody moved them", () => {
    // Offsets are stored in the page's own directions. Home must therefore be that of the unturned
    // page, as `homeOnPage` works it out, or a moved label would wander whenever the view is
    // turned.
    const moved = geometries.map((geometry, index) => request(`${index}`, geometry, { offset: at(30, 12) }));
    const centres = (options: Partial<LabelPlacementOptions>) =>
      place(moved, options).map(({ box }) => rectCentre(box));
    for (const [index, { x, y }] of centres({ viewRotation }).entries()) {
      expect(x).toBeCloseTo(centres({})[index].x);
      expect(y).toBeCloseTo(centres({})[index].y);
    }
  });
});

describe("what labels keep clear of", () => {
  test("are boxes of some markups and lines of others", () => {
    const common = { page: 0, strokeWidth: 2 };
    const marker = doorMarker({ ...common, position: at(100, 100) });
    const stamp = createAnnotation("stamp", {
      ...common,
      box: rect(0, 0, 40, 20),
      rotation: 0,
      name: "OK",
      image: null,
    });
    const points = Array.from({ length: 1000 }, (_, index) => at(index, 0));
    const ink = createAnnotation("ink", { ...common, strokes: [points], highlighter: false });
    const hidden = { ...stamp, flags: { ...stamp.flags, hidden: true } };
    const markups = [marker, stamp, ink, hidden, measuredLine(50)];
    // The marker and the stamp give boxes, the ink and the line give line work, and the hidden
    // stamp gives neither.
    expect(labelObstacleBoxes(markups, 2)).toEqual([rect(81, 81, 119, 119), stamp.rect]);
    const work = labelLineWork(markups);
    // The ink's pad is half its stroke width of 2, as the stroke reaches that far to either side
    // of its points.
    expect(work.map(({ box, pad }) => [box, pad])).toEqual([
      [rect(0, 0, 999, 0), 1],
      [rect(0, 0, 50, 0), expect.any(Number)],
    ]);
    // The 999 segments of the stroke are thinned to 256. The total is limited as well: of 100 such
    // strokes 78 remain, which makes 78 * 256 = 19,968 segments.
    expect(work[0].segments).toHaveLength(256);
    expect(labelLineWork(Array.from({ length: 100 }, () => ink))).toHaveLength(78);
  });
});

describe("many labels", () => {
  /** Rooms and dimension lines; at a spacing of 34 many labels have to make way. */
  function crowd(count: number, spacing = 34): Annotation[] {
    return Array.from({ length: count }, (_, index) => {
      // Twenty to a row, 70 apart. The lines are 76 wide and reach into the next column, and the
      // regions are 40 high, so they overlap the next row at a spacing of 34 but not at 60.
      const [x, y] = [(index % 20) * 70, Math.floor(index / 20) * spacing];
      if (index % 3 > 0)
        return { ...measuredLine(0, { start: at(x, y), end: at(x + 76, y + 9 * (index % 5)) }), id: `${index}` };
      const measure = { kind: "area" as const, settings, label: "12.5 m" };
      const points = corners(rect(x, y, x + 60, y + 40));
      const shape = { page: 0, points, shape: "free", cloudArcs: "equal", measure } as const;
      return { ...createAnnotation("polygon", shape), id: `${index}` };
    });
  }

  const redraw = (markups: readonly Annotation[], options: Partial<LabelPlacementOptions> = {}) => {
    const requests = markups.map((markup) => request(markup.id, measureLabelGeometry(markup, 1)!, { fontSize: 12 }));
    const obstacles = Array.from({ length: 60 }, (_, i) => rect(i * 23, i * 11, i * 23 + 30, i * 11 + 8));
    return place(requests, { lineWork: labelLineWork(markups), obstacles, bounds: rect(0, 0, 1400, 700), ...options });
  };

  test("cover no other while there is room", () => {
    // Twenty rows at a spacing of 60 need 1,200 units, more than the usual bounds of 700, so the
    // bounds are lifted.
    const boxes = redraw(crowd(400, 60), { bounds: null }).map(({ box }) => box);
    const covered = boxes.filter((box, index) => boxes.slice(0, index).some((other) => rectsIntersect(box, other)));
    expect(covered).toEqual([]);
  });

  test("are placed anew only where something changed, and never differently for it", () => {
    const markups = crowd(400);
    const cache = newLabelCache();
    const first = redraw(markups, { cache });
    // The exhaustive run has no cache and is the measure of what is right; it leaves the counters
    // below untouched.
    expect(first).toEqual(redraw(markups, { exhaustive: true }));
    expect(redraw(markups, { cache })).toEqual(first);
    expect(cache).toMatchObject({ placedAnew: 400, reused: 400 });
    // Replaces the line that began at (770, 340) by one that begins at (700, 350). The id stays
    // the same, so the cache has to notice the change by the content.
    const moved = markups.with(211, { ...measuredLine(0, { start: at(700, 350), end: at(760, 380) }), id: "211" });
    expect(redraw(moved, { cache })).toEqual(redraw(moved, { exhaustive: true }));
    // The counters add up over all runs, hence the subtraction of the first 400. Fewer than 40
    // labels may be placed again for one changed line.
    expect(cache.placedAnew - 400).toBeLessThan(40);
    // Another scale or rotation changes the places although the markups are the same, so results
    // from the earlier view must not be reused.
    for (const view of [{ unitsPerPixel: 2 }, { viewRotation: 90 }] as const) {
      expect(redraw(moved, { cache, ...view })).toEqual(redraw(moved, { exhaustive: true, ...view }));
    }
  });

  test("take their best places where thousands lie over each other, without looking round", () => {
    // The starts repeat after 150 lines, so each occurs 20 times among the 3,000.
    const heap = Array.from({ length: 3000 }, (_, index) => {
      const start = at(100 + (index % 50), 100 + (index % 30));
      return { ...measuredLine(0, { start, end: at(start.x + 80, start.y) }), id: `${index}` };
    });
    const cache = newLabelCache();
    const labels = redraw(heap, { cache });
    expect(labels).toHaveLength(3000);
    // Even the last label stands where it would with nothing else on the page.
    expect(rectCentre(labels[2999].box)).toEqual(
      rectCentre(redraw([heap[2999]], { lineWork: [], obstacles: [] })[0].box),
    );
    // The order within the array matters: the second drawing has to run before `reused` is read.
    expect([redraw(heap, { cache }), cache.reused]).toEqual([labels, 3000]);
  });
});

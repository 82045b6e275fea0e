/*
 * Drives the path tools with simulated clicks, drags, moves and keys, and checks the markups that
 * end up in the store. A test activates a tool on test surroundings through start, sends it input,
 * and reads the store, the draft, the overlay or the logged events. The groups go from open paths
 * over closed ones, arcs and measuring tools to cut-outs and callouts. Coordinates are page
 * points, and small numbers are chosen so that pixel thresholds and measured values can be worked
 * out by hand.
 */
import type { Annotation, MarkupOf, PolygonMarkup } from "@quorvel/annotations/model/markupRecord";
import { cutoutRings } from "@quorvel/annotations/model/operations/takeoff";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageView, pageToView } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { describe, expect, test } from "vitest";
import { markupOf, storeOf } from "../../testMarkups";
import type { ToolContext } from "../base/tool";
import { clickAt, dragAlong, keyPress, pointerAt, TEST_PAGES, toolSurroundings } from "../testTools";
import { ArcTool } from "./arcTool";
import { CalloutTool } from "./calloutTool";
import { DiameterTool, RadiusTool } from "./circleMeasureTools";
import { type CutoutResult, CutoutTool } from "./cutoutTool";
import type { PathTool } from "./pathTool";
import { PolygonTool } from "./polygonTool";
import { AngleTool, PolylineTool } from "./polylineTools";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * One point on the page stands for one metre and labels have no decimals, so lengths in the tests
 * can be read as metres.
 */
const settings: MeasureSettings = {
  scale: makeScale(1, "pt", 1, "m"),
  precision: { display: "decimal", places: 0 },
};

/**
 * Activates the tool on a store, a new one unless the test brings its own. What is in `more` goes
 * into the tool's surroundings, such as a snapper.
 */
function start<T extends PathTool>(tool: T, store: AnnotationStore = storeOf(), more: Partial<ToolContext> = {}) {
  const { context, events, log } = toolSurroundings(store, {}, more);
  tool.activate(context, events);
  return { tool, store, context, log };
}

function clicks(tool: PathTool, points: readonly Point[], fields?: Partial<ViewerPointer>): void {
  for (const { x, y } of points) clickAt(tool, x, y, fields);
}

/**
 * No button is held, so this is a hover that moves the rubber point, not a drag.
 */
const moveTo = (tool: PathTool, x: number, y: number) => tool.pointerMove(pointerAt("move", x, y, { buttons: 0 }));
/**
 * Null for a missing markup and for one whose type has no points.
 */
const pointsOf = (markup: Annotation | undefined) => (markup && "points" in markup ? markup.points : null);

describe("paths", () => {
  const corners = [at(10, 10), at(100, 10), at(100, 80)];

  // At 1 pixel the press counts as a duplicate and adds nothing. At 4 and 9 pixels a fourth point
  // is added first, and doubleClick takes it back because it lies within the drag distance of that
  // pointer kind.
  test.each([
    ["mouse", 1],
    ["mouse", 4],
    ["touch", 9],
  ] as const)(
    "the second click of a double click by %s, %i pixels beside the first, adds no point",
    (pointerKind, by) => {
      const { tool, store } = start(new PolylineTool({ style: { endEnding: "OpenArrow" } }));
      clicks(tool, [...corners, at(100 + by, 80)], { pointerKind });
      tool.doubleClick();
      expect(store.all()).toMatchObject([{ type: "polyline", endEnding: "OpenArrow", points: corners }]);
      expect([tool.inProgress, tool.draft]).toEqual([false, null]);
    },
  );

  // Escape keeps a path of two or more points. With one point it isn't handled as a path key but
  // passed on to the inherited handler, and the drawing ends with nothing stored.
  test.each([
    ["Enter", 3, [3]],
    ["Escape", 2, [2]],
    ["Escape", 1, []],
    ["Enter", 1, []],
  ])("%s with %i points leaves %j", (key, count, lengths) => {
    const { tool, store } = start(new PolylineTool());
    clicks(tool, corners.slice(0, count));
    moveTo(tool, 200, 200);
    // The extra point is the one under the pointer. It belongs to the draft but not to the
    // finished markup, so the stored lengths are those of the clicked points.
    expect(tool.currentPoints).toHaveLength(count + 1);
    expect(tool.keyDown(keyPress(key))).toBe(true);
    expect(store.all().map((markup) => pointsOf(markup)?.length)).toEqual(lengths);
    expect([tool.inProgress, tool.overlay(0, 1)]).toEqual([false, []]);
  });

  test("Backspace takes points back, and with the first the drawing; Delete only keeps the selection safe", () => {
    const { tool } = start(new PolylineTool());
    clicks(tool, corners.slice(0, 2));
    // Delete is reported as handled although the path stays as it is, so the key goes no further
    // while a path is being drawn.
    expect(tool.keyDown(keyPress("Delete"))).toBe(true);
    tool.keyDown(keyPress("Backspace"));
    expect(tool.fixedPoints).toEqual([corners[0]]);
    // Taking back the only point leaves an empty path, which is cancelled rather than kept.
    tool.keyDown(keyPress("Backspace"));
    expect([tool.inProgress, tool.draft]).toEqual([false, null]);
  });

  test("presses and moves on another page change nothing, and what is no larger than a click isn't made", () => {
    const { tool, store } = start(new PolylineTool());
    clicks(tool, [at(10, 10)]);
    clicks(tool, [at(50, 50)], { page: 1 });
    expect(tool.currentPoints).toEqual([at(10, 10)]);
    // At zoom 3 the offset of (1.5, 1) is 4.5 by 3 pixels, about 5.4 apart, so the second point is
    // added; at zoom 1 it would be 1.8 and count as a duplicate. The whole path is still no larger
    // than a click, so finishing it stores nothing.
    const view = makePageView(TEST_PAGES[0], { zoom: 3 });
    clicks(tool, [at(11.5, 11)], { view });
    expect(tool.fixedPoints).toHaveLength(2);
    tool.contextMenu();
    expect([store.size, tool.inProgress]).toEqual([0, false]);
  });
});

describe("closed paths", () => {
  const corners = [at(10, 10), at(100, 10), at(100, 80)];

  test("a press near the first vertex closes a polygon without a further point", () => {
    const { tool, store } = start(new PolygonTool({ cloud: { arcs: "random" } }));
    clicks(tool, corners.slice(0, 2));
    // Two points are too few for a polygon draft, so the overlay shows a plain line in the tool's
    // colour instead.
    expect([tool.draft, tool.overlay(0, 1)]).toMatchObject([null, [{ stroke: { colour: tool.style.colour } }]]);
    clicks(tool, corners.slice(2));
    // The pointer is 5 and 8 pixels from the first vertex. The larger of the two counts, and 8 is
    // below the closing distance of 10, so the marker of the first vertex is filled.
    moveTo(tool, 15, 18);
    expect(tool.overlay(0, 1)).toMatchObject([{ stroke: { join: "round" } }, { fill: { a: 0.15 } }]);
    clicks(tool, [at(15, 18)]);
    expect(store.all()).toMatchObject([{ points: corners, intent: "PolygonCloud", cloudArcs: "random" }]);
  });

  test("the first vertex is reached past what the drawing has beside it", () => {
    // This snapper answers (24, 10) wherever the pointer is, 14 pixels from the first vertex and
    // so too far to close the path. Closing works only because the unsnapped pointer is compared
    // with the vertex first.
    const snapper = { snap: () => ({ kind: "endpoint", point: at(24, 10) }) as const };
    const { tool, store } = start(new PolygonTool({ snap: false }), storeOf(), { snapper });
    clicks(tool, corners);
    // Snapping is turned on after the corners are placed; before, it would have pulled them to
    // (24, 10) too.
    tool.setSnapEnabled(true);
    clicks(tool, [at(11, 11)]);
    expect(store.all().map(pointsOf)).toEqual([corners]);
  });

  test("a drag draws a rectangle; a flat one goes on as a path", () => {
    const { tool, store } = start(new PolygonTool());
    // The box would be just 1 high, which is no more than a click, so the first point stays and
    // the path goes on.
    dragAlong(tool, [at(10, 10), at(60, 11)]);
    expect(tool.inProgress).toBe(true);
    tool.cancel();
    dragAlong(tool, [at(10, 10), at(30, 30), at(60, 50)]);
    // The rectangle is built from the press and the release alone; the point in between, (30, 30),
    // leaves no trace.
    expect(pointsOf(store.all()[0])).toEqual([at(10, 10), at(60, 10), at(60, 50), at(10, 50)]);
  });
});

describe("arcs", () => {
  test.each([
    ["three clicks", (tool: ArcTool) => clicks(tool, [at(10, 10), at(50, 40), at(90, 10)])],
    [
      "a drag and a click",
      (tool: ArcTool) => {
        // The drag gives the end of the arc before the point it bends through, yet the points are
        // stored in the same order as after three clicks: start, point on the arc, end.
        dragAlong(tool, [at(10, 10), at(90, 10)]);
        clicks(tool, [at(50, 40)]);
      },
    ],
  ])("%s", (_, draw) => {
    const { tool, store } = start(new ArcTool({ measure: true, settings }));
    draw(tool);
    expect(store.all()).toMatchObject([
      { toolName: "arc-measure", intent: "ArcDimension", points: [at(10, 10), at(50, 40), at(90, 10)] },
    ]);
    // The chord is 80 and the arc rises 30 above it, so the radius is (40² + 30²) / 60, about
    // 41.67. The arc spans about 147.5°, which gives a length of about 107.2.
    expect(store.all()[0].measure?.label).toMatch(/^Length: 107 m/);
  });

  test("points on one line make nothing", () => {
    const { tool, store } = start(new ArcTool());
    // No circle passes through three points on one line, so the finished path yields no markup,
    // but the drawing still ends.
    clicks(tool, [at(10, 10), at(50, 50), at(90, 90)]);
    expect([store.size, tool.inProgress]).toEqual([0, false]);
  });
});

// The offset (40, 30) is 50 long: a radius of 50 m, or a diameter of 100 m, which is 10,000 cm.
// The angle has its vertex at the second point, with one arm along each axis.
test.each<[string, PathTool, Point[]]>([
  ["R 50 m", new RadiusTool({ settings }), [at(100, 100), at(140, 130)]],
  ["Ø 10,000 cm", new DiameterTool({ settings, display: { unit: "cm" } }), [at(100, 100), at(140, 130)]],
  ["90.0°", new AngleTool(), [at(150, 100), at(100, 100), at(100, 150)]],
])("%s is shown while it is drawn", (label, tool, points) => {
  const { store } = start(tool);
  const last = points[points.length - 1];
  clicks(tool, points.slice(0, -1));
  // The last point is only hovered at first, so the label is checked on the draft before the click
  // that finishes the path.
  moveTo(tool, last.x, last.y);
  expect(tool.draft?.contents).toBe(label);
  expect(tool.overlay(0, 1).at(-1)).toMatchObject({ text: label });
  clicks(tool, [last]);
  expect(store.all()).toMatchObject([{ contents: label, fillColour: { a: 0 } }]);
});

test("a measuring tool needs a scale", () => {
  const { tool, log } = start(new RadiusTool());
  clicks(tool, [at(10, 10)]);
  // Without settings the first press is refused before a path begins, and the event asks for a
  // scale.
  expect([tool.inProgress, log.map(({ event }) => event)]).toEqual([false, ["scale-required"]]);
});

describe("cutouts", () => {
  // Corners in order round the square, starting at (x, y).
  const square = (x: number, y: number, side: number) => [
    at(x, y),
    at(x + side, y),
    at(x + side, y + side),
    at(x, y + side),
  ];
  const area = (id: string, points: Point[], fields: Partial<PolygonMarkup> = {}) =>
    markupOf("polygon", id, {
      points,
      shape: "free",
      cloudArcs: "equal",
      measure: { kind: "area", settings, label: "" },
      ...fields,
    });
  // The large area spans 10 to 210 and covers 40,000 sq m; the small one spans 20 to 120 within
  // it. The large one comes first in the store, so the small one lies on top.
  const large = area("large", square(10, 10, 200));
  const small = area("small", square(20, 20, 100));

  // Each row gives the markups from bottom to top, the drawn ring, the chosen target and the
  // expected result. A target is a preference: the ring from 150 to 159 lies outside the chosen
  // small area and goes to the large one.
  test.each<[string, Annotation[], Point[], string | null, CutoutResult]>([
    [
      "takes the topmost area",
      [large, small],
      square(40, 40, 10),
      null,
      { ok: true, targetId: "small", problem: null },
    ],
    ["or the chosen one", [large, small], square(40, 40, 10), "large", { ok: true, targetId: "large", problem: null }],
    [
      "or one that holds it",
      [large, small],
      square(150, 150, 9),
      "small",
      { ok: true, targetId: "large", problem: null },
    ],
    ["outside every area", [large], square(250, 250, 20), null, { ok: false, targetId: null, problem: "no-area" }],
    ["across an outline", [large], square(200, 200, 40), null, { ok: false, targetId: "large", problem: "outside" }],
    [
      "crossing itself",
      [large],
      [at(20, 20), at(60, 60), at(60, 20), at(20, 60)],
      null,
      { ok: false, targetId: "large", problem: "self-crossing" },
    ],
    [
      "in another person's area",
      [area("theirs", square(10, 10, 200), { author: "bob" })],
      square(40, 40, 10),
      null,
      { ok: false, targetId: "theirs", problem: "fixed" },
    ],
  ])("%s", (_, markups, ring, targetId, result) => {
    const results: CutoutResult[] = [];
    const { tool, store } = start(
      new CutoutTool({ targetId, onResult: (told) => results.push(told) }),
      storeOf(...markups),
    );
    tool.setCreateOverAnnotations(true);
    clicks(tool, ring);
    tool.keyDown(keyPress("Enter"));
    expect(results).toEqual([result]);
    // The drawn polygon isn't stored, so the count stays the same whether or not the cut succeeds.
    expect(store.size).toBe(markups.length);
    const cut = store.all().filter((markup) => cutoutRings(markup).length > 0);
    // On success the cut-out is in the named area alone; after a failure no markup has one.
    expect(cut.map(({ id }) => id)).toEqual(result.ok ? [result.targetId] : []);
  });

  test("cuts also when nobody asks for the result", () => {
    const { tool, store } = start(new CutoutTool(), storeOf(large));
    // The drag makes a rectangle and finishes it on release, so no Enter is needed.
    dragAlong(tool, [at(40, 40), at(60, 60)]);
    expect(cutoutRings(store.all()[0])).toHaveLength(1);
  });

  test("a chimney that was drawn into the wall is cut off at the room's outline", () => {
    const { tool, store } = start(new CutoutTool(), storeOf(large));
    tool.setCreateOverAnnotations(true);
    clicks(tool, [at(7, 80), at(30, 80), at(30, 120), at(7, 120)]);
    tool.keyDown(keyPress("Enter"));
    // The area begins at x = 10, so the strip from 7 to 10 is cut off. The remaining 20 by 40
    // takes 800 from 40,000.
    expect(cutoutRings(store.all()[0])).toEqual([[at(10, 80), at(30, 80), at(30, 120), at(10, 120)]]);
    expect(store.get("large")?.measure?.label).toBe("39,200 sq m");
  });

  test("a second cutout keeps clear of the first, and the label tells the rest", () => {
    const results: (string | null)[] = [];
    const onResult = ({ problem }: CutoutResult) => results.push(problem);
    const { tool, store } = start(new CutoutTool({ onResult }), storeOf(large));
    // The squares span 40 to 60, 45 to 65 and 80 to 100 in x. The second runs into the first and
    // is refused, so two cuts of 400 each leave 39,200.
    for (const x of [40, 45, 80]) dragAlong(tool, [at(x, 40), at(x + 20, 60)]);
    expect(results).toEqual([null, "overlaps", null]);
    expect(store.get("large")?.measure?.label).toBe("39,200 sq m");
  });
});

describe("callouts", () => {
  const boxOf = (markup: Annotation | undefined) => (markup?.type === "freetext" ? markup.box : null)!;

  test("one drag draws a leader, and the text stands on the side that it leaves free", () => {
    const { tool, store } = start(new CalloutTool({ leaderSegments: 1, boxSize: { width: 60, height: 20 } }));
    dragAlong(tool, [at(100, 100), at(150, 100)]);
    // This leader comes from the right, so a box on that side would lie across it; the next choice
    // is the left, ending 0.001 before the tip of the leader at x = 200.
    dragAlong(tool, [at(300, 200), at(200, 200)]);
    const [right, left] = store.all();
    expect(right).toMatchObject({ kind: "callout", callout: { points: [at(100, 100), at(150, 100)] } });
    // The box is 60 by 20, begins 0.001 beyond the leader's end at x = 150 and is centred on its
    // height of 100.
    expect(boxOf(right)).toEqual({ x1: 150.001, y1: 90, x2: 210.001, y2: 110 });
    expect(boxOf(left).x2).toBeCloseTo(199.999);
  });

  test("on a turned view the text stands upright, as large as it was asked for on screen", () => {
    const { tool, store } = start(new CalloutTool({ leaderSegments: 1, boxSize: { width: 60, height: 20 } }));
    const view = makePageView(TEST_PAGES[0], { zoom: 2, viewerRotation: 90 });
    for (const point of [at(100, 100), at(150, 150)]) {
      clicks(tool, [point], { view, viewer: pageToView(view, point) });
    }
    const [callout] = store.all();
    const box = boxOf(callout);
    // At zoom 2, 60 by 20 screen pixels are 30 by 10 on the page. Half the width of 30 beyond the
    // leader's end at y = 150 puts the centre at 165.
    expect([rectWidth(box), rectHeight(box)]).toEqual([expect.closeTo(30), expect.closeTo(10)]);
    expect(callout).toMatchObject({ rotation: 90 });
    // To the right on screen is upwards on the page.
    expect((box.y1 + box.y2) / 2).toBeCloseTo(165, 2);
    const near = start(new CalloutTool({ leaderSegments: 1 }));
    // Without a box size the width is at least ten times the letter size. At zoom 8 that exceeds
    // the 150 pixels of the smallest box, so the ratio on the page is 10.
    clicks(near.tool, [at(100, 100), at(150, 150)], { view: makePageView(TEST_PAGES[0], { zoom: 8 }) });
    const [words] = near.store.all() as MarkupOf<"freetext">[];
    expect(rectWidth(words.box) / words.font.size).toBeCloseTo(10); // a few words, however near the sheet is
  });

  test("a press beside the page counts at its edge; the context menu gives up", () => {
    const { tool, store } = start(new CalloutTool());
    clicks(tool, [at(100, 100), at(200, 100)]);
    // The pointer has no page, so its viewer position is turned into a page point and clamped: x =
    // 450 becomes 400, the page's edge, and viewer y = 200 is page y = 100. As the third point it
    // finishes the two-segment leader.
    tool.pointerDown(pointerAt("down", 450, 100, { page: null, viewer: at(450, 200) }));
    expect(store.all()).toMatchObject([{ callout: { points: [{}, {}, at(400, 100)] } }]);
    clicks(tool, [at(100, 200)]);
    tool.contextMenu();
    // The new callout is dropped, and the one finished before it stays in the store.
    expect([tool.inProgress, store.size]).toEqual([false, 1]);
  });
});

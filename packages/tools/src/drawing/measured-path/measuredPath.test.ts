/*
 * Checks the measuring tools by playing clicks, drags and keys to them and comparing the draft and
 * the stored markups. Most cases go through `draw`, which activates a tool on an empty store and
 * returns both, and `shapeOf`, which cuts a markup down to points, bulges and label. The cases
 * share a square with sides of 100 points, so the expected labels can be worked out by hand.
 * Snapping, take-off values and the labels of drafts have tests of their own.
 */
import { BULGE_KEY } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import { squareAt, storeOf } from "../../testMarkups";
import { setDraftLabelHook } from "../labelledDraft";
import type { PathTool } from "../point-by-point/pathTool";
import { clickAt, dragAlong, keyPress, pointerAt, toolSurroundings } from "../testTools";
import { AreaTool, ClosedPerimeterTool, VolumeTool } from "./areaTools";
import { LabelledAreaTool, LabelledDistanceTool } from "./labelledTools";
import { PerimeterTool, SlopeTool, WallTool } from "./runTools";

const at = (x: number, y: number): Point => ({ x, y });
/**
 * One point stands for one metre, without decimals: a side of the square reads "100 m".
 */
const settings: MeasureSettings = {
  scale: makeScale(1, "pt", 1, "m"),
  precision: { display: "decimal", places: 0 },
};

/** "arc" and "line" switch the arc mode, a point is a click, a pair of points a drag. */
type Step = "arc" | "line" | Point | readonly [Point, Point];

/**
 * The tool gets a function, not a value, for the arc mode, so "arc" and "line" can switch it
 * between two clicks. Nothing finishes the path here: unless the steps close it, the draft is
 * still in progress on return.
 */
function draw(make: (arcMode: () => boolean) => PathTool, steps: readonly Step[]) {
  let isArc = false;
  const tool = make(() => isArc);
  const store = storeOf();
  const { context, events } = toolSurroundings(store);
  tool.activate(context, events);
  for (const step of steps) {
    if (step === "arc" || step === "line") isArc = step === "arc";
    else if ("x" in step) clickAt(tool, step.x, step.y);
    else dragAlong(tool, step);
  }
  return { tool, store };
}

/**
 * `bulges` is undefined for a markup with straight segments only, as `bulgeData` then leaves the
 * key out.
 */
const shapeOf = (markup: Annotation) => ({
  points: "points" in markup ? markup.points : null,
  bulges: markup.data[BULGE_KEY],
  label: markup.measure?.label,
});

/**
 * A bulge is the tangent of a quarter of the arc's sweep, so a half circle has tan(45°) = 1.
 */
const halfCircle = expect.closeTo(1);
const [A, B, C, D] = [at(100, 100), at(200, 100), at(200, 200), at(100, 200)];
const perimeter = (arcMode: () => boolean) => new PerimeterTool({ settings, arcMode });
const area = (arcMode: () => boolean) => new AreaTool({ settings, arcMode });

describe("runs", () => {
  // The half circle over AB has a radius of 50 and a length of 50π, about 157; with the straight
  // 100 from B to C that makes 257. In the last case C is a through point whose arc never gets an
  // end, so it counts as a plain vertex: 100 + 100 = 200.
  test.each<[string, Step[], object]>([
    ["straight", [A, B, C], { points: [A, B, C], bulges: undefined, label: "200 m" }],
    [
      "an arc through a point",
      [A, "arc", at(150, 50), "line", B, C],
      { points: [A, B, C], bulges: [halfCircle, 0], label: "257 m" },
    ],
    [
      "an arc dragged to its end, then bent",
      [A, "arc", [A, B], at(150, 50)],
      { points: [A, B], bulges: [halfCircle], label: "157 m" },
    ],
    ["half an arc", [A, B, "arc", C], { points: [A, B, C], bulges: undefined, label: "200 m" }],
  ])("%s", (_, steps, shape) => {
    const { tool, store } = draw(perimeter, steps);
    expect(shapeOf(tool.draft!)).toEqual(shape);
    tool.keyDown(keyPress("Enter"));
    expect(store.all().map(shapeOf)).toEqual([shape]);
  });

  // The two steps back remove B and then the through point. Were the half-given arc remembered, C
  // would become its end and the segment from A would carry a bulge.
  test("Backspace takes the point of an arc back with what it stood for", () => {
    const { tool } = draw(perimeter, [A, "arc", at(150, 50), "line", B]);
    tool.keyDown(keyPress("Backspace"));
    tool.keyDown(keyPress("Backspace"));
    clickAt(tool, C.x, C.y);
    expect(shapeOf(tool.draft!)).toMatchObject({ points: [A, C], bulges: undefined });
  });
});

describe("areas", () => {
  // Beside the point but not on it, so the tool itself has to recognise the first vertex.
  const near = (point: Point) => at(point.x + 4, point.y - 4);

  // The half circle outside DA adds 50²π / 2, about 3,927, to the square's 10,000. Alone with its
  // chord it has two vertices, so `bulgedRing` puts a third in the middle of the arc, at (150,
  // 50). The one bulge of 1 becomes two quarter circles, each with tan(π / 8), about 0.414.
  test.each<[string, Step[], object]>([
    ["straight", [A, B, C, D, near(A)], { points: [A, B, C, D], bulges: undefined, label: "10,000 sq m" }],
    [
      "closed by an arc",
      [A, B, C, D, "arc", at(50, 150), near(A)],
      { points: [A, B, C, D], bulges: [0, 0, 0, halfCircle], label: "13,927 sq m" },
    ],
    [
      "closed by an arc that was dragged to the first vertex",
      [A, B, C, D, "arc", [D, near(A)], at(50, 150)],
      { points: [A, B, C, D], bulges: [0, 0, 0, halfCircle], label: "13,927 sq m" },
    ],
    [
      "a through point near the first vertex",
      [A, B, C, "arc", near(A), D, "line", near(A)],
      { points: [A, B, C, D], bulges: [0, 0, expect.any(Number), 0], label: expect.any(String) },
    ],
    [
      "half a circle, closed by its chord",
      [A, "arc", at(150, 50), "line", B, near(A)],
      {
        points: [A, { x: expect.closeTo(150), y: expect.closeTo(50) }, B],
        bulges: [expect.closeTo(Math.tan(Math.PI / 8)), expect.closeTo(Math.tan(Math.PI / 8)), 0],
        label: "3,927 sq m",
      },
    ],
    [
      "half a circle, closed by its arc",
      [B, A, "arc", at(150, 50), near(B)],
      { points: [B, A, expect.anything()], bulges: [0, expect.any(Number), expect.any(Number)], label: "3,927 sq m" },
    ],
  ])("%s", (_, steps, shape) => {
    const { tool, store } = draw(area, steps);
    // The last step closes the ring, so the markup is stored without Enter.
    expect(tool.inProgress).toBe(false);
    expect(store.all().map(shapeOf)).toEqual([shape]);
  });

  // The through point lies on AB, so the bulge is 0 and no third vertex is added. `buildPath`
  // returns null, but the three points given stay, and the drawing can go on.
  test("an arc through points on one line makes nothing yet", () => {
    const { tool } = draw(area, [A, "arc", at(150, 100), B]);
    expect([tool.draft, tool.fixedPoints.length]).toEqual([null, 3]);
  });

  test("the closed perimeter of an area that ends in an arc", () => {
    const closed = (arcMode: () => boolean) => new ClosedPerimeterTool({ settings, arcMode });
    const { store } = draw(closed, [A, B, C, D, "arc", at(50, 150), near(A)]);
    // Three straight sides of 100 and a half circle of about 157.
    expect(store.all()).toMatchObject([{ toolName: "closed-perimeter", contents: "457 m" }]);
  });

  test("a cloud has no arcs, and a draft is drawn open", () => {
    const cloudy = (arcMode: () => boolean) => new AreaTool({ settings, arcMode, cloud: {} });
    // The arc mode is on from the start, yet each click gives a plain vertex, as `arcNext` is
    // false for a cloudy border.
    expect(draw(cloudy, ["arc", A, B, C]).tool.draft).toMatchObject({ toolName: "cloudy-area", points: [A, B, C] });
    const { tool } = draw(area, [A, "arc", at(150, 50), "line", B, C]);
    const [stroke] = tool.overlay(0, 1);
    // Two curves make up the half circle and one line leads to C. No line leads back to A,
    // although the markup will be closed.
    expect(stroke.kind === "path" && stroke.path.map(({ op }) => op)).toEqual(["M", "C", "C", "L"]);
  });
});

test("a room begins at the corner of the one beside it, also while that is selected", () => {
  const store = storeOf(squareAt("measured", 0, 0, { box: { x1: 100, y1: 100, x2: 200, y2: 200 } }));
  const corner = { kind: "endpoint", point: B } as const;
  // Only a pointer within 5 points of B snaps. The click at (201, 101) does; the one at (100,
  // 150), on the left edge of the square, doesn't.
  const snap = (_: number, point: Point) => (Math.hypot(point.x - B.x, point.y - B.y) < 5 ? corner : null);
  const { context, events } = toolSurroundings(store, {}, { snapper: { snap } });
  for (const selected of [[], ["measured"]]) {
    const tool = new AreaTool({ settings });
    tool.activate(context, events);
    context.selection.set(selected);
    clickAt(tool, 201, 101);
    expect(tool.fixedPoints).toEqual([B]);
    // Starting an area at the corner clears the selection, so the second round shows that a
    // selected markup doesn't claim the click.
    expect(context.selection.size).toBe(0);
    tool.cancel();
    clickAt(tool, 100, 150); // no corner is near
    // Away from the corner the same tool selects the markup under the pointer and draws nothing.
    expect([tool.inProgress, context.selection.ids]).toEqual([false, ["measured"]]);
    dragAlong(tool, [B, at(250, 50)]); // its handle
    expect(tool.inProgress).toBe(false);
    // The drag by the handle may have changed the box, and the second round needs its corner at B
    // again.
    store.update("measured", { box: { x1: 100, y1: 100, x2: 200, y2: 200 } });
  }
});

describe("take-off values", () => {
  // The square holds 10,000, so a depth of 2 gives 20,000, and the rejected depth of -2 leaves the
  // default of 1. The wall runs along three sides: 300 × 3 = 900 gross, less 100 of openings. The
  // slope rises 30 over the same 300, which is 1 in 10.
  test.each<[string, PathTool, object]>([
    ["20,000 cu m", new VolumeTool({ settings, depth: 2, depthUnit: "m" }), { "takeoff.depth": 2 }],
    ["10,000 cu m", new VolumeTool({ settings, depth: -2 }), { "takeoff.depth": 1 }],
    ["800 sq m net, 900 sq m gross", new WallTool({ settings, height: 3, openings: 100 }), { "takeoff.openings": 100 }],
    ["1:10.0", new SlopeTool({ settings, rise: 30, slopeAs: "ratio" }), { "takeoff.kind": "slope" }],
  ])("%s, whatever the units of lengths", (label, tool, data) => {
    const { store } = draw(() => tool, [A, B, C, D]);
    expect(tool.draft?.measure?.label).toBe(label);
    // Kilometres would change a length or an area; these labels have to come through to the stored
    // contents as they were.
    tool.setDisplay({ unit: "km" });
    tool.keyDown(keyPress("Enter"));
    expect(store.all()).toMatchObject([{ data, contents: label }]);
  });

  test("a depth that changes while the area is drawn counts at once", () => {
    const tool = new VolumeTool({ settings });
    draw(() => tool, [A, B, C, D]);
    // 0 and NaN come after 3 to show that they are ignored rather than set. The draft follows
    // without another pointer event.
    for (const depth of [3, 0, Number.NaN]) tool.setDepth(depth);
    expect([tool.depth, tool.draft?.contents]).toEqual([3, "30,000 cu m"]);
  });
});

describe("labels of drafts", () => {
  const labels = (tool: PathTool | LabelledDistanceTool) =>
    tool.overlay(0, 1).flatMap((item) => (item.kind === "text" ? [item.text] : []));

  test("are drawn without a hook, with one that fails, and clear of what a hook names", () => {
    const tool = new LabelledAreaTool({ settings });
    draw(() => tool, [A, B, C, D]);
    // Asks for the overlay afresh each time, as the hook is read whenever the draft is drawn.
    const boxOf = () => tool.overlay(0, 1).find((item) => item.kind === "text")?.box;
    const alone = boxOf();
    expect(alone).toBeDefined();
    // A hook that throws counts as no hook, so the label stays where it was.
    setDraftLabelHook(tool, () => {
      throw new Error("no layout");
    });
    expect(boxOf()).toEqual(alone);
    // The draft itself among the others is no obstacle.
    setDraftLabelHook(tool, () => ({ others: [tool.draft!] }));
    expect(boxOf()).toEqual(alone);
    // An obstacle near the middle of the square, which the label has to give way to without being
    // dropped.
    const inTheWay = squareAt("a", 145, 145).rect;
    setDraftLabelHook(tool, () => ({ obstacles: [inTheWay] }));
    expect(boxOf()).not.toEqual(alone);
    expect(labels(tool)).toContain("10,000 sq m");
  });

  test("a line has its label once, and opens round it", () => {
    const tool = new LabelledDistanceTool({ settings });
    const { context, events } = toolSurroundings(storeOf());
    tool.activate(context, events);
    // The pointer isn't released, so the line from 50 to 350 is still a draft when its label is
    // read.
    tool.pointerDown(pointerAt("down", 50, 100));
    tool.pointerMove(pointerAt("move", 350, 100));
    expect(labels(tool)).toEqual(["300 m"]);
  });
});

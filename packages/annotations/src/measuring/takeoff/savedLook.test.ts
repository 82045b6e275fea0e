/*
 * Checks the look that measured markups are saved with, for programs that cannot measure. Most
 * tests go through `look`, which builds a page around a single markup, gives the markup its saved
 * look and sorts the resulting drawing items into paths and texts. Others ask `savedPage` directly
 * about the size and place of labels. The scale is one point to one point, so expected
 * measurements can be read straight off the coordinates.
 */
import { makeColour } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { rectsIntersect } from "@quorvel/core/geometry/rect";
import { setTextMeasurer } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { makeScale } from "@quorvel/measure/scales/scale";
import { expect, test } from "vitest";
import { refreshDerivedLabel } from "../../drawing/captions/labelText";
import { doorMarker } from "../../drawing/count-markers/testMarkers";
import type { DrawingItem, PathItem, TextItem } from "../../drawing/drawing-lists/drawingList";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import { pathBounds } from "../../geometry/paths/path";
import type { Annotation } from "../../model/markupRecord";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import { sampleMeasures } from "../../pdf/testMeasures";
import { SHEET_LABEL_SIZES } from "../labels/placement/sizes";
import { measureOverlayItems } from "./measureOverlay";
import { savedPage, withSavedLook } from "./savedLook";

const at = (x: number, y: number): Point => ({ x, y });
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 1 } } as const;
const common = { page: 0, colour: makeColour(208, 49, 45), strokeWidth: 1 };
const box = { x1: 100, y1: 100, x2: 200, y2: 200 };
const BOUNDS = { x1: 0, y1: 0, x2: 800, y2: 500 };

const textsOf = (items: readonly DrawingItem[]) => items.filter((item): item is TextItem => item.kind === "text");

/**
 * The page holds this markup alone, so no neighbour pushes its label away. Paths keep their
 * drawing order: those of the markup itself come before its radius line.
 */
function look(markup: Annotation, rotation: PageRotation = 0, number?: number) {
  const items = markupDrawingList(withSavedLook(markup, savedPage([markup], BOUNDS, rotation), number));
  return { paths: items.filter((item): item is PathItem => item.kind === "path"), texts: textsOf(items) };
}

test.each([0, 90] as const)("on a page turned by %d degrees, labels are those of the screen", (viewRotation) => {
  const markups = sampleMeasures(0).filter(({ type }) => type !== "text");
  const view = { ...SHEET_LABEL_SIZES, unitsPerPixel: 1, viewRotation, bounds: BOUNDS, labelCache: null };
  // The screen draws white copies behind a text as its halo, which the saved look leaves out.
  // Dropping the white texts makes the two lists comparable.
  const shown = textsOf(measureOverlayItems(markups, view).ops).filter(({ font }) => font.colour.g !== 255);
  const page = savedPage(markups, BOUNDS, viewRotation);
  const saved = markups.flatMap((markup) => textsOf(markupDrawingList(withSavedLook(markup, page))));
  // The overlay and the saved markups yield their texts in different orders, so both are sorted by
  // text before they are compared.
  const isFirst = ({ text }: TextItem, other: TextItem) => (text < other.text ? -1 : 1);
  expect(saved.sort(isFirst)).toEqual(shown.sort(isFirst));
  // Keeps the comparison from passing on two empty or nearly empty lists.
  expect(saved.filter(({ halo }) => halo).length).toBeGreaterThan(10);
});

test("on a large sheet the label of a room is as large as in a view of the whole sheet, and beside the room's name", () => {
  const points = [at(400, 400), at(1000, 400), at(1000, 800), at(400, 800)];
  const shape = { points, shape: "free", cloudArcs: "equal" } as const;
  const room = createAnnotation("polygon", {
    ...common,
    ...shape,
    measure: { kind: "area", settings, label: "24.0 m²" },
  });
  // The long side of 2384 over 1191 pixels rounds to 2 page units per pixel, which makes the label
  // twice as large as on a small sheet.
  const sheet = { x1: 0, y1: 0, x2: 2384, y2: 1684 };
  // This box lies around (700, 600), the middle of the room, where the label would otherwise go.
  // The two checks below show both cases.
  const name = { x1: 640, y1: 580, x2: 760, y2: 620 };
  const [label] = savedPage([room], sheet, 0, [name]).labels.values();
  expect(label.fontSize).toBeCloseTo(24);
  expect(rectsIntersect(label.box, name)).toBe(false);
  expect(rectsIntersect(savedPage([room], sheet, 0).labels.get(room.id)!.box, name)).toBe(true);
  // With two points to a page unit, 4768 / 1191 rounds to 4 points per pixel, which is again 2
  // page units, so the font size in page units stays the same.
  const [onLargerUnits] = savedPage([room], sheet, 0, [name], 2).labels.values();
  expect(onLargerUnits.fontSize).toBeCloseTo(24);
  // Here 800 * 2 / 1191 rounds to 1.34 points per pixel, and half of that is 0.67 page units. With
  // a user unit of 1 the sheet would count as small and have a unit of 1.
  expect(savedPage([], BOUNDS, 0, [], 2).unit).toBe(0.67);
});

test("labels are saved in the same places whatever fonts the machine measures with", () => {
  const places = () => Array.from(savedPage(sampleMeasures(0), BOUNDS, 0).labels.values(), ({ box }) => box);
  const expected = places();
  // Makes every character as wide as the font size, far from real widths. `savedPage` measures
  // with built-in widths instead, so the places must not move.
  setTextMeasurer((text, { size }) => text.length * size);
  try {
    expect(places()).toEqual(expected);
  } finally {
    // The measurer is shared by the whole module, so it is reset even when the expectation fails.
    setTextMeasurer(null);
  }
});

const measure = { kind: "ellipse" as const, settings, label: "" };
const data = { "takeoff.kind": "diameter" };
/**
 * The label starts empty and is derived from the box, which is 100 wide: "Ø 100.0 pt".
 */
const diameter = refreshDerivedLabel(createAnnotation("circle", { ...common, box, rotation: 0, measure, data }))!;

test("a diameter is drawn in its circle, with its label once beside it", () => {
  const { paths, texts } = look(diameter);
  // The first path is the circle, the second its diameter, level through the centre at y = 150.
  expect(pathBounds(paths[1].path)).toEqual({ x1: 100, y1: 150, x2: 200, y2: 150 });
  expect(texts).toMatchObject([{ text: "Ø 100.0 pt", rotation: 0 }]);
  expect(texts[0].box.y1).toBeGreaterThan(150);
  expect(look(diameter, 90).texts).toMatchObject([{ rotation: 90 }]);
});

test("angles show their label, small areas a dot", () => {
  // The middle point is the corner: from (100, 0) the lines run to the left and up to the left, 45
  // degrees apart.
  const points = [at(0, 0), at(100, 0), at(50, 50)];
  const angle = createAnnotation("polyline", {
    ...common,
    points,
    startEnding: "None",
    endEnding: "None",
    data: { "takeoff.kind": "angle" },
    contents: "45.0°",
  });
  expect(look(angle).texts).toMatchObject([{ text: "45.0°" }]);
  const corners = [at(0, 0), at(5, 0), at(5, 5)];
  const shape = { points: corners, shape: "free", cloudArcs: "equal" } as const;
  const area = createAnnotation("polygon", { ...common, ...shape, measure: { ...measure, kind: "area" } });
  // A room 5 units wide has no space for text, so its paths are counted instead.
  expect(look(area)).toMatchObject({ texts: [], paths: { length: 3 } });
});

test("a label that another program turned off stays off", () => {
  // The label text is there, so `showCaption` alone must keep it from being drawn.
  const hidden = { ...measure, label: "100 pt", showCaption: false };
  expect(look({ ...diameter, measure: hidden }).texts).toEqual([]);
});

test("a count marker shows its symbol and number", () => {
  const style = { shape: "check", size: 14, label: "", numbered: true };
  const marker = doorMarker({ ...common, data: { "takeoff.countStyle": style } });
  const { paths, texts } = look(marker, 90, 7);
  // Three steps, a move and two lines, are an open tick, which is stroked and has no fill.
  expect(paths[1]).toMatchObject({ fill: null, path: [{ op: "M" }, { op: "L" }, { op: "L" }] });
  expect(texts).toMatchObject([{ text: "7", rotation: 90 }]);
});

test("a note is as large on paper whatever the unit of its page", () => {
  const note = { position: at(100, 100), icon: "Comment", open: false, state: null, stateModel: null, count: null };
  const markup = createAnnotation("text", { ...common, ...note });
  const icon = (userUnit: number) => withSavedLook(markup, savedPage([markup], BOUNDS, 0, [], userUnit)).rect;
  // The icon keeps its top left corner at (100, 100) and shrinks to 12 page units, which are 24
  // points at two points a unit. With a unit of 1 the note comes back as it was.
  expect([icon(1), icon(2)]).toEqual([markup.rect, { x1: 100, y1: 88, x2: 112, y2: 100 }]);
});

import { makeColour, type Point } from "@quorvel/core/geometry";
import { makeScale } from "@quorvel/measure/scales";
import { expect, test } from "vitest";
import { doorMarker } from "../../drawing/count-markers/testMarkers";
import { markupDrawingList } from "../../drawing/drawing-lists";
import type { PathItem, TextItem } from "../../drawing/drawing-lists/types";
import { pathBounds } from "../../geometry/paths";
import type { Annotation } from "../../model/markupRecord";
import { createAnnotation } from "../../model/operations";
import { refreshDerivedLabel } from "../labels/captions";
import { withSavedLook } from "./savedLook";

const at = (x: number, y: number): Point => ({ x, y });
const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 1 } } as const;
const common = { page: 0, colour: makeColour(208, 49, 45), strokeWidth: 1 };
const box = { x1: 100, y1: 100, x2: 200, y2: 200 };
const PAGE = { bounds: { x1: 0, y1: 0, x2: 800, y2: 500 }, rotation: 0 } as const;

function look(markup: Annotation, page: Parameters<typeof withSavedLook>[1] = PAGE, number?: number) {
  const items = markupDrawingList(withSavedLook(markup, page, number));
  return {
    paths: items.filter((item): item is PathItem => item.kind === "path"),
    texts: items.filter((item): item is TextItem => item.kind === "text"),
  };
}

const measure = { kind: "ellipse", settings, label: "" };
const data = { "takeoff.kind": "diameter" };
const diameter = refreshDerivedLabel(createAnnotation("circle", { ...common, box, rotation: 0, measure, data }))!;

test("a diameter is drawn in its circle, with its label once beside it", () => {
  const { paths, texts } = look(diameter);
  expect(pathBounds(paths[1].path)).toEqual({ x1: 100, y1: 150, x2: 200, y2: 150 });
  expect(texts).toMatchObject([{ text: "Ø 100.0 pt", rotation: 0 }]);
  expect(texts[0].box.y1).toBeGreaterThan(150);
  expect(look(diameter, { ...PAGE, rotation: 90 }).texts).toMatchObject([{ rotation: 90 }]);
});

test("angles show their label, small areas theirs in full", () => {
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
  expect(look(area).texts).toMatchObject([{ text: "12.5 sq pt", font: { size: 10 } }]);
});

test("a label that another program turned off stays off", () => {
  const hidden = { ...measure, label: "100 pt", showCaption: false };
  expect(look({ ...diameter, measure: hidden }).texts).toEqual([]);
});

test("a count marker shows its symbol and number", () => {
  const style = { shape: "check", size: 14, label: "", numbered: true };
  const marker = doorMarker({ ...common, data: { "takeoff.countStyle": style } });
  const { paths, texts } = look(marker, { ...PAGE, rotation: 90 }, 7);
  expect(paths[1]).toMatchObject({ fill: null, path: [{ op: "M" }, { op: "L" }, { op: "L" }] });
  expect(texts).toMatchObject([{ text: "7", rotation: 0 }]);
});

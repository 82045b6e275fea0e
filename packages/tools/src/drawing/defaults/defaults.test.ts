/*
 * Pins down how a tool's name and a patch become a frozen style, and which view and scale a
 * pointer gets. The expected styles come from the real table in `drawStyle`, so changing a row
 * there can break these tests.
 */
import { makePageGeometry, makePageView } from "@quorvel/core/geometry/page";
import { expect, test } from "vitest";
import { applyStyle, defaultDrawStyle } from "./drawStyle";
import { pageViewFor, pointerUnitsPerPixel } from "./pagePoints";

test("a numbered tool has the style of its base, an unknown one the plain style", () => {
  expect(defaultDrawStyle("distance-3")).toEqual(defaultDrawStyle("distance"));
  expect(defaultDrawStyle("distance")).toMatchObject({ colour: { b: 200 }, endEnding: "OpenArrow", strokeWidth: 1 });
  // "constructor" is a name that every plain object inherits; the lookup goes through a Map, so it
  // finds no row and the base style remains.
  expect(defaultDrawStyle("constructor")).toEqual(defaultDrawStyle("line"));
});

test("a patch changes the fields that it has a value for", () => {
  // Undefined and null are dropped, but 0 is a value: the width goes from 20 to 0 while the
  // opacity stays 0.5.
  const style = applyStyle(defaultDrawStyle("highlighter"), { colour: undefined, opacity: null, strokeWidth: 0 });
  expect(style).toMatchObject({ colour: { r: 255, g: 255, b: 0 }, opacity: 0.5, strokeWidth: 0 });
});

test("a style shares nothing with the record that it was made from", () => {
  const dashes = [4, 2];
  const { border } = applyStyle(defaultDrawStyle("line"), { border: { style: "dashed", dashes } });
  dashes.push(9);
  expect(border.dashes).toEqual([4, 2]);
  expect(() => (border.dashes as number[]).push(9)).toThrow(TypeError);
});

const geometry = makePageGeometry(0, { x1: 0, y1: 0, x2: 200, y2: 100 });

test("a pointer's view serves its own page alone", () => {
  const view = makePageView(geometry, { zoom: 4 });
  const context = { page: (index: number) => (index < 2 ? { ...geometry, index } : null) };
  expect(pageViewFor(context, 0, { page: 0, view })).toBe(view);
  // The pointer is on page 0, so page 1 gets a fresh view at zoom 1, not 4.
  expect(pageViewFor(context, 1, { page: 0, view })?.zoom).toBe(1);
  expect(pageViewFor(context, 2)).toBeNull();
  expect([pointerUnitsPerPixel({ view }), pointerUnitsPerPixel({ view: null })]).toEqual([0.25, 1]);
});

/*
 * These tests pin how page styles turn into engine styles and how typed text turns into style
 * values. The table merges a few changed fields into a tool's defaults and passes the result
 * through `engineStyleOf`. The later tests call the hatch, number and text-patch conversions
 * directly.
 */
import { defaultToolStyle, type ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { expect, test } from "vitest";
import { engineStyleOf } from "./engineStyle";
import { parseBorderWidth, parseLineWidth, parseOpacityPercent, textBorderFields } from "./styleFields";
import { textStyleToProps, textStyleToToolStyle } from "./textLook";

const red = { r: 255, g: 0, b: 0, a: 1 };

// `toMatchObject` compares only the fields a row names, so other defaults may change without
// failing it. In the plain dashes row, 3 × 0.5 gives 1.5, which is raised to the least dash of 2.
test.each<[string, ToolKind, Partial<ToolStyle>, object]>([
  [
    "a text without a border",
    "freeText",
    { color: "#000000", width: 3 },
    { strokeWidth: 0, border: { style: "solid" } },
  ],
  [
    "its border's own colour",
    "freeText",
    { textBorder: true, width: 3, borderColor: "#ff0000" },
    { strokeWidth: 3, colour: red },
  ],
  [
    "a cloud with dashes",
    "cloud",
    { lineStyle: "dash-long", width: 2 },
    { border: { style: "cloudy", dashes: [16, 8] } },
  ],
  ["plain dashes", "line", { dashed: true, width: 0.5 }, { border: { style: "dashed", dashes: [2] } }],
  ["a cloudy area", "area", { cloudBorder: true }, { border: { style: "cloudy" } }],
  ["an arrow", "arrow", {}, { startEnding: "None", endEnding: "OpenArrow" }],
  ["a line with an arrow", "line", { endArrow: true }, { endEnding: "OpenArrow" }],
  [
    "a hatched fill",
    "ellipse",
    { fill: "#ff0000", hatch: "cross", hatchAngle: 30 },
    { fillColour: red, hatch: { pattern: "cross", angle: 30 } },
  ],
])("%s", (_, tool, style, expected) => {
  expect(engineStyleOf(tool, { ...defaultToolStyle(tool), ...style })).toMatchObject(expected);
});

test("a hatch needs a fill, and a tool that takes one", () => {
  const hatched: Partial<ToolStyle> = { hatch: "cross" };
  expect(engineStyleOf("ellipse", { ...defaultToolStyle("ellipse"), ...hatched }).hatch).toBeUndefined();
  expect(engineStyleOf("line", { ...defaultToolStyle("line"), ...hatched, fill: "#ff0000" }).hatch).toBeUndefined();
});

test("the style fields read what people type", () => {
  // A comma counts as a decimal point, and 99 is clamped to 48.
  expect(["1,5", "99", "", "wide"].map(parseLineWidth)).toEqual([1.5, 48, null, null]);
  // Nothing below zero is refused: "-1" becomes 0, which means no border.
  expect(["0pt", "2 PT", "-1", "x"].map(parseBorderWidth)).toEqual([0, 2, 0, null]);
  // Percentages are clamped to 5–100 first, so "3" gives 0.05.
  expect(["120 %", "3", "80%", "%"].map(parseOpacityPercent)).toEqual([1, 0.05, 0.8, null]);
  expect([textBorderFields(0), textBorderFields(2)]).toEqual([{ textBorder: false }, { textBorder: true, width: 2 }]);
  // `bold: false` must survive, because only undefined members are dropped.
  const patch = { bold: false, align: "right" } as const;
  expect([textStyleToProps(patch), textStyleToToolStyle(patch)]).toEqual([patch, { bold: false, textAlign: "right" }]);
});

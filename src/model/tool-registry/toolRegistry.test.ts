/*
 * Checks the tool tables against each other and against the icons and default styles, then tries
 * the style, symbol and hatch functions on fixed input. The tool tests walk the exported tables
 * themselves, so a new tool without a button, or with a key already in use, fails here with no
 * test added. The style tests build small markups with one helper and pass them to the functions
 * of `styleProperties`.
 */
import { normaliseHatchAngle } from "@quorvel/annotations/model/data-records/hatchSettings";
import { defaultDrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import { expect, test } from "vitest";
import { symbolStrokes } from "./controlsSymbols";
import { icons } from "./icons";
import {
  commonStyleProperties,
  commonStyleValue,
  type StyledMarkup,
  type StyleProperty,
  styleValueOf,
} from "./styleProperties";
import { engineTools, measureToolGroups, toolButtons, toolKinds, toolRegistry } from "./toolRegistry";

/**
 * `rest` goes in last and replaces whole fields, so a test that changes one style value has to
 * copy the other style values along.
 */
function markup(kind: string, rest: Partial<StyledMarkup> = {}): StyledMarkup {
  const style = { width: 1, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter", dashed: false };
  return { kind, locked: false, color: "#112233", style, ...rest };
}

test("no two tools answer to the same key", () => {
  // Tools without a key hold "", which would otherwise count as one key used many times.
  const keys = toolRegistry.map(({ key }) => key).filter(Boolean);
  expect(new Set(keys).size).toBe(keys.length);
});

test("every tool has one button, but for those that stand elsewhere", () => {
  const buttons = [...measureToolGroups.flatMap(({ tools }) => tools), ...Object.values(toolButtons).flat()];
  expect(new Set(buttons).size).toBe(buttons.length);
  // The filter keeps the order of the registry, which the expected list has to follow.
  const others = toolKinds.filter((tool) => !buttons.includes(tool));
  expect(others).toEqual(["select", "pan", "viewport", "calibrate", "eraser"]);
});

test("whatever measures lengths, areas or angles draws in one colour", () => {
  // The set of one value below fails on a second value of `b`, and also when this list is empty.
  const measuring = Object.values(engineTools).filter(({ measures }) => measures !== null && measures !== "count");
  expect(new Set(measuring.map(({ engine }) => defaultDrawStyle(engine ?? "").colour.b))).toEqual(new Set([200]));
});

test("icons look alike only where they mean alike", () => {
  const names = Object.keys(icons) as (keyof typeof icons)[];
  const alike = names.map((name) => names.filter((other) => icons[other] === icons[name]));
  // Each member of a group yields the same group, so it is kept at its first name only: `zoomIn`
  // and `addColour` both give the pair, and `zoomIn` keeps it.
  const shared = alike.filter((group, index) => group.length > 1 && group[0] === names[index]);
  expect(shared).toEqual([
    ["zoomIn", "addColour"],
    ["ellipse", "statusOpen"],
    ["count", "check"],
    ["autoScroll", "verticalText"],
    ["statusAccepted", "savedTick"],
    ["saved", "cloudSaved"],
  ]);
});

test("offers the properties that every selected markup has", () => {
  const line = markup("line");
  const cloud = markup("cloud");
  expect(commonStyleProperties([line, markup("rectangle")])).toEqual([
    "lineColor",
    "lineWidth",
    "lineStyle",
    "lineOpacity",
  ]);
  expect(commonStyleProperties([cloud])).not.toContain("font");
  expect(commonStyleProperties([{ ...cloud, props: { cloudPlus: true } }])).toContain("font");
  expect(commonStyleProperties([line, { ...line, locked: true }])).toEqual([]);
  expect(commonStyleProperties([])).toEqual([]);
  expect(commonStyleProperties([markup("link")])).toEqual([]);
});

// Precedence depends on the kind: a cloud's own "dash" beats its cloud border, whereas a
// rectangle's cloud border beats its "dash". Without a fill the fill opacity is null, even where
// 0.5 is stored.
test.each<[StyleProperty, StyledMarkup, unknown]>([
  ["lineStyle", markup("cloud", { props: { cloudBorder: true, lineStyle: "dash" } }), "dash"],
  ["lineStyle", markup("cloud", { props: { cloudBorder: true } }), "cloud"],
  ["lineStyle", markup("rectangle", { props: { cloudBorder: true, lineStyle: "dash" } }), "cloud"],
  ["lineStyle", markup("line", { style: { ...markup("line").style, dashed: true } }), "dash"],
  ["lineStyle", markup("line"), "solid"],
  ["decoration", markup("freeText", { props: { strikeout: true, bold: true } }), "bs"],
  ["textAlign", markup("freeText", { props: { verticalAlign: "middle" } }), "left middle"],
  ["fontColor", markup("freeText"), "#112233"],
  ["fillOpacity", markup("rectangle", { props: { fillOpacity: 0.5 } }), null],
  ["fillOpacity", markup("rectangle", { style: { ...markup("").style, fill: "#ffffff" } }), 1],
])("reads the %s of a markup (%#)", (property, of, value) => expect(styleValueOf(of, property)).toBe(value));

// Null is a value that markups can share, here no fill; undefined says that they differ.
test("a value that differs is no common value, and no fill is one", () => {
  const plain = markup("rectangle");
  expect(commonStyleValue([plain, plain], "fillColor")).toBeNull();
  expect(commonStyleValue([plain, markup("rectangle", { color: "#000000" })], "lineColor")).toBeUndefined();
});

test("a damper's blade stays flat in a tall box", () => {
  // The corners come in reversed order. The box is 10 wide and 100 tall, so its middle is at y 50,
  // and the blade's second point lies just 2.309 from it.
  const [blade, pivot] = symbolStrokes("damper", { x1: 10, y1: 100, x2: 0, y2: 0 });
  expect(blade[1].y - 50).toBeCloseTo(2.309, 3);
  expect(pivot).toHaveLength(13);
  // Thirteen points with the last equal to the first make a closed ring of twelve segments.
  expect(pivot[12]).toEqual(pivot[0]);
  expect(symbolStrokes("valve", { x1: 0, y1: 0, x2: 0.5, y2: 9 })).toEqual([]);
  expect(symbolStrokes("valve", { x1: Number.NaN, y1: 0, x2: 5, y2: 9 })).toEqual([]);
});

// A hatch looks the same after half a turn, so 225 - 180 = 45 and -30 + 180 = 150. At 179.999 the
// result is 0, not 180. `toBe` also tells -0 from 0.
test.each([
  [225, 45],
  [-30, 150],
  [179.999, 0],
  [360, 0],
])("a hatch at %d degrees lies at %d", (degrees, folded) => expect(normaliseHatchAngle(degrees)).toBe(folded));

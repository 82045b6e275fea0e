import { expect, test } from "vitest";
import { fakeStorage } from "../testStorage";
import {
  commonTextFont,
  compactToolStyle,
  defaultToolStyle,
  readToolStyle,
  sameToolStyle,
  type ToolStyle,
  toolStyleFor,
  withFontFamily,
  withTextFont,
  withToolStyle,
} from "./toolStyle";
import { loadToolStyles, saveToolStyles } from "./toolStyleStorage";

const length = defaultToolStyle("length");

test("keeps only what differs from the tool's default", () => {
  const plainEnds = withToolStyle({}, "length", { ...length, startEnding: "None", endEnding: "None" });
  expect(toolStyleFor(plainEnds, "length")).toMatchObject({ startEnding: "None", endEnding: "None" });

  const blue = withToolStyle({}, "length", { ...length, color: "#0000ff" });
  expect(blue.length).not.toHaveProperty("startEnding");
  expect(toolStyleFor(blue, "length")).toEqual({ ...length, color: "#0000ff" });
  expect(withToolStyle(blue, "length", { ...length, bold: false, textAlign: "left" })).toEqual({});
});

test.each<[Partial<ToolStyle>, Partial<ToolStyle>]>([
  [{ startArrow: true, startEnding: "Circle" }, { startEnding: "Circle" }],
  [{ startArrow: true, startEnding: "None" }, {}],
  [{ lineStyle: "solid" }, {}],
  [
    { lineStyle: "solid", dashed: true },
    { lineStyle: "solid", dashed: true },
  ],
  [{ hatchSpacing: 4, hatchAngle: 10 }, {}],
  [{ hatch: "cross", hatchAngle: 45 }, { hatch: "cross" }],
])("%o says no more than %o", (style, compact) => {
  const line = defaultToolStyle("line");
  expect(compactToolStyle({ ...line, ...style }, "line")).toStrictEqual({ ...line, ...compact });
  expect(sameToolStyle({ ...line, ...style }, { ...line, ...compact }, "line")).toBe(true);
});

test("cleans a stored hatch", () => {
  const hatch = (record: object) => readToolStyle({ color: "#000000", hatch: "diagonal", ...record });
  expect(hatch({ hatchAngle: 225 })).not.toHaveProperty("hatchAngle");
  expect(hatch({ hatchAngle: -30, hatchSpacing: 500, hatchWidth: "2" })).toMatchObject({
    hatchAngle: 150,
    hatchSpacing: 72,
  });
});

test("the text tools share a font until one differs", () => {
  const times = withTextFont({}, "Times");
  expect(commonTextFont(times)).toBe("Times");
  expect(withTextFont(times, "")).toBe(times);
  expect(withTextFont(times, "Helvetica")).toEqual({});
  expect(commonTextFont(withToolStyle(times, "callout", defaultToolStyle("callout")))).toBeNull();

  const text = { family: "Arimo" };
  expect(withFontFamily(text, "Times", "Helvetica")).toEqual({ style: { family: "std:Times" }, family: "Times" });
  expect(withFontFamily(text, "Times", "Times").style).toBe(text);
  expect(withFontFamily(text, "Inter", "Times")).toEqual({ style: text, family: "Inter" });
});

test("stored styles come back, without those that can't be read", () => {
  const stored = fakeStorage();
  const styles = withTextFont(withToolStyle({}, "line", { ...defaultToolStyle("line"), width: 3 }), "Inter");
  expect(saveToolStyles(styles)).toBe(true);
  expect(loadToolStyles()).toEqual(styles);

  const inter = { ...defaultToolStyle("freeText"), fontFamily: "Inter", color: "#000000" };
  const kept = { freeText: inter, line: inter, laser: inter, area: { color: "red" } };
  const read = (text: string) => stored.set("quorvel-markup.tool-styles.v1", text) && loadToolStyles();
  expect(read(JSON.stringify({ version: 1, styles: kept }))).toEqual({
    freeText: { ...inter, fontFamily: "Helvetica" },
    line: inter,
  });

  for (const text of ["{", "[]", JSON.stringify({ version: 2, styles: kept })]) expect(read(text)).toEqual({});
});

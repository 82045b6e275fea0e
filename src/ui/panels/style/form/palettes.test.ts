/*
 * Checks how stored palettes are read and how lists of colours grow and shrink. The functions
 * under test take their input as arguments, so no storage is set up. Most lists are made of
 * numbered greys, which lets the expected places be counted, and the standard palettes serve as
 * the fallback.
 */
import { expect, test } from "vitest";
import {
  addToPalette,
  canRemoveFromPalette,
  defaultPalettes,
  firstRow,
  normaliseColour,
  readPalettes,
  removeFromPalette,
} from "./palettes";

const defaults = defaultPalettes.standard;
const grey = (place: number) => `#${place.toString(16).padStart(6, "0")}`;
/**
 * Counts from 1, because place 0 would be black, the very colour whose place is tested.
 */
const greys = (count: number) => Array.from({ length: count }, (_, place) => grey(place + 1));
const read = (stored: unknown) => readPalettes(JSON.stringify(stored), defaults);

test.each([null, "{", "[]", "5"])("stored %s gives the palettes as they came", (text) => {
  expect(readPalettes(text, defaults)).toEqual({ palettes: defaults, migrated: false });
});

test("older palettes get black at the end of the first row, once", () => {
  const old = { line: greys(9), text: greys(2), fill: greys(9) };
  const { palettes, migrated } = read(old);
  expect(migrated).toBe(true);
  // The first row holds seven lines, so black lands at index 6, and six fills, which gives 5. The
  // two texts don't fill a row, so black goes to their end at 2.
  expect([
    palettes.line.indexOf("#000000"),
    palettes.text.indexOf("#000000"),
    palettes.fill.indexOf("#000000"),
  ]).toEqual([6, 2, 5]);
  // With the flag set the same lists come back untouched, although none of them contains black.
  expect(read({ ...old, black: true })).toEqual({ palettes: old, migrated: false });
  const later = [...greys(9), "#000000"];
  // Black at index 9 counts as present and isn't moved. The missing list of texts takes over the
  // lines.
  expect(read({ line: later }).palettes).toMatchObject({ line: later, text: later });
});

test("what can't be read is left out", () => {
  // The first and third entries are the same colour once trimmed and lower-cased. That leaves 251
  // usable colours, cut to the red and 199 greys.
  const line = ["#FF0000 ", "red", "#ff0000", 5, ...greys(250)];
  const { palettes } = read({ line, text: ["x"], fill: "none", black: true });
  expect(palettes.line).toEqual(["#ff0000", ...greys(199)]);
  expect([palettes.text, palettes.fill]).toEqual([defaults.text, defaults.fill]);
});

test("colours come and go, but for the last one", () => {
  expect(addToPalette(["#112233"], " #AABBCC ")).toEqual(["#112233", "#aabbcc"]);
  expect(addToPalette(greys(200), "#aabbcc")).toHaveLength(200);
  expect(removeFromPalette(["#112233", "#aabbcc"], "#AABBCC")).toEqual(["#112233"]);
  expect(canRemoveFromPalette(["#112233"], "#112233")).toBe(false);
  expect(["#12345", "#12345g", null].map(normaliseColour)).toEqual([null, null, null]);
});

test("each kind begins with black in its first row", () => {
  expect(firstRow(defaults.line, "line").at(-1)).toBe("#000000");
  expect(firstRow(defaults.fill, "fill").at(-1)).toBe("#000000");
  // The set counts distinct colours, so a colour listed twice would bring the number down.
  expect(new Set(defaults.fill).size).toBe(35);
});

import { describe, expect, test } from "vitest";
import { foldPosition, regionLabel } from "./regions";
import {
  buildSheetIndex,
  findTypedSheet,
  normaliseSheetNumber,
  sheetDisplayText,
  sheetFromPageLabel,
  splitSheetReference,
} from "./sheetReferences";
import { findTitleBlock, titleBlockNumberKey } from "./titleBlock";

test.each([
  ["a-001", "A1"],
  ["A\u2013101.02", "A101.2"],
  ["S 0.01", "S0.1"],
  ["FP.100B", "FP100B"],
  ["1234-AB-01", "1234-AB-1"],
  ["1234-56-78", null],
  ["ABCDE1", null],
  ["1:100", null],
  [`A${" ".repeat(39)}1`, null],
])("the sheet number %s", (text, key) => expect(normaliseSheetNumber(text)).toBe(key));

test.each([
  ["(5/A-501)", "A-501", "5"],
  ["A-501/5,", "A-501", "5"],
  ["\u201cA-501\u201d.", "A-501", null],
  ["A/B", "A/B", null],
])("the reference %s", (word, num, detail) => expect(splitSheetReference(word)).toEqual({ num, detail }));

test("sheets are found by number, those that the user named first", () => {
  const sheet = (number: string | null, title: string | null, named = false) => ({ number, title, named });
  const index = buildSheetIndex([
    sheet("A-101", "Read"),
    null,
    sheet("a101", "Named", true),
    sheet("A 101", "Named later", true),
    sheet("none", null),
  ]);
  expect(index.sheets.map(({ page }) => page)).toEqual([0, 2, 3]);
  expect(sheetDisplayText(findTypedSheet(" A-0101 plan", index))).toBe("a101 Named");
  expect(findTypedSheet("", index)).toBeNull();
  expect(titleBlockNumberKey("a-001")).toBe("A001");
});

test.each([
  [" A-101 - Ground floor ", { number: "A-101", title: "Ground floor" }],
  ["A-101 \u2013 Ground floor", { number: "A-101", title: "Ground floor" }],
  ["A-101: Ground floor", { number: "A-101", title: "Ground floor" }],
  ["A-101", { number: "A-101", title: null }],
  ["Page 3", null],
  ["", null],
])("the page label %j", (label, sheet) => expect(sheetFromPageLabel(label)).toEqual(sheet));

const line = (text: string, fx: number, fy: number) => ({ text, fx, fy });

describe("title blocks", () => {
  test("are read where a sheet has them", () => {
    const block = findTitleBlock([
      line("SEE A-999", 0.5, 0.5),
      line("DRAWING TITLE: GROUND FLOOR PLAN", 0.9, 0.9),
      line("SCALE 1:100 DATE 2024", 0.9, 0.92),
      line("DWG NO A-101", 0.9, 0.95),
      line("M6", 0.99, 0.99),
      line("REV P03", 0.99, 0.99),
      line("A1", 0.99, 0.99),
    ]);
    expect(block).toEqual({ number: "A-101", title: "GROUND FLOOR PLAN", region: "bottom-right" });
    expect(regionLabel(block.region)).toBe("bottom right corner");
    const corner = [line("S-20", 0.02, 0.03), line("Foundation details", 0.05, 0.05)];
    expect(findTitleBlock(corner)).toEqual({ number: "S-20", title: "Foundation details", region: "top-left" });
  });

  test("have their title next to the number, however long the notes around it are", () => {
    const block = [
      line("14 Ropewalk, Saltmere, studio@architects.example", 0.88, 0.84),
      line("Site plan", 0.83, 0.97),
      line("Drawn by ML", 0.83, 0.95),
      line("Sheet A-301", 0.83, 0.94),
      line("Not for construction before the final approval", 0.96, 0.92),
    ];
    expect(findTitleBlock(block)).toMatchObject({ number: "A-301", title: "Site plan" });
  });

  test("need more than a title in a strip, and a line in a region", () => {
    const strip = [line("Typical details", 0.9, 0.5), line("TITLE", 0.9, 0.52)];
    expect(findTitleBlock(strip).region).toBeNull();
    expect(findTitleBlock([...strip, line("SHEET", 0.9, 0.5)])).toMatchObject({ region: "right-strip" });
    expect(findTitleBlock([line("A-101", 0.2, 0.45)])).toEqual({ number: null, title: null, region: null });
    expect(findTitleBlock([line("A1", 0.5, 0.55)])).toMatchObject({ number: "A1", region: "bottom-right" });
  });
});

test("positions follow the page as it is turned", () => {
  const folded = [0, 90, 180, -90, 45].map((rotation) => foldPosition({ x: 0.25, y: 0.125 }, rotation));
  expect(folded.map(({ fx, fy }) => [fx, fy])).toEqual([
    [0.25, 0.875],
    [0.125, 0.25],
    [0.75, 0.125],
    [0.875, 0.75],
    [0.25, 0.875],
  ]);
});

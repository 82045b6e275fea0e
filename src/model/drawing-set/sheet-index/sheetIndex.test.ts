/*
 * Follows a drawing's sheets from text to index: title blocks are read, sheets are grouped by a
 * typed list of disciplines, the groups get file names, and rows made from both end up as CSV text
 * and PDF pages. `DISCIPLINES` and `GROUPS` are computed as the module loads and later tests build
 * on them, so an error in parsing or grouping shows up in several places. The test of the PDF
 * hands its bytes to the `pdftotext` program, which must be installed where the tests run.
 */
import { execFileSync } from "node:child_process";
import { describe, expect, test } from "vitest";
import { disciplineFileNames, safeFileName } from "./disciplineFileNames";
import { disciplineOf, groupByDiscipline, parseDisciplinePrefixes } from "./disciplines";
import { readTitleBlock } from "./readTitleBlock";
import { sheetIndexCsv, sheetIndexRows } from "./sheetIndex";
import { sheetIndexInFront, sheetIndexPdf } from "./sheetIndexPdf";

/**
 * Once "REV C" is taken out, the number is the last word and the label "NO" stands right before
 * it, so neither side yields a title.
 */
const BLOCK = "PROJECT TOWER DRAWING TITLE GROUND FLOOR PLAN SCALE 1:100 DWG NO A-101 REV C";

// In the "Tender" case P02 and P01 have the same form as the revision P03 and are passed over as
// sheet numbers. "Drains P07" has no other candidate, so there the search falls back to all words.
// 2024-05 is too long for a revision, which stays empty. Three numbers with the same letters still
// count as a title block, four as a list.
test.each([
  [BLOCK, { number: "A-101", title: "", revision: "C" }],
  [`${BLOCK} A-101 GROUND FLOOR PLAN`, { number: "A-101", title: "GROUND FLOOR PLAN", revision: "C" }],
  ["Title: Roof plan, A-7; Revision: P01, Scale: 1:50", { number: "A-7", title: "Roof plan,", revision: "P01" }],
  [
    "Rev. P03 P02 P01 Issue Tender Sheet A-101 Ground floor plan Size A1 Rev P03 Library",
    { number: "A-101", title: "Ground floor plan", revision: "P03" },
  ],
  ["Drains P07 Rev P03", { number: "P07", title: "Drains", revision: "P03" }],
  ["A-7 REV 2024-05", { number: "A-7", title: "", revision: "" }],
  [
    "A-7 one two three four five six seven eight nine",
    { number: "A-7", title: "one two three four five six seven eight", revision: "" },
  ],
  ["A-101 A-102 A-103", { number: "A-103", title: "A-101 A-102", revision: "" }],
  ["A-101 A-102 A-103 A-104", null],
  ["GROUND FLOOR", null],
])("reads the title block %s", (text, block) => expect(readTitleBlock(text)).toEqual(block));

/**
 * Covers three separators, both line endings, a blank line and a prefix in lower case.
 */
const DISCIPLINES = parseDisciplinePrefixes("A = Architectural\r\nFP: Fire protection\n\nm mechanical").prefixes;

describe("disciplines", () => {
  test("reads a typed list and tells which lines it could not use", () => {
    expect(DISCIPLINES).toEqual([
      { prefix: "A", name: "Architectural" },
      { prefix: "FP", name: "Fire protection" },
      { prefix: "M", name: "mechanical" },
    ]);
    // Unused for four reasons: the prefix is taken whatever its case, there is no separator, four
    // letters are too many, and no name is left after cleaning.
    expect(parseDisciplinePrefixes("A = Architectural\na = Again\nX\nABCD = Four\nB = <>")).toEqual({
      prefixes: [{ prefix: "A", name: "Architectural" }],
      unused: ["a = Again", "X", "ABCD = Four", "B ="],
    });
    // Gives 61 different prefixes, AA, BA and so on up to IC, so that the last is turned away by
    // the limit of 60 and not as a duplicate.
    const many = Array.from(
      { length: 61 },
      (_, i) => `${String.fromCharCode(65 + (i % 26), 65 + Math.floor(i / 26))} x`,
    );
    expect(parseDisciplinePrefixes(many.join("\n"))).toMatchObject({ prefixes: { length: 60 }, unused: [many[60]] });
  });

  test("the longest prefix wins", () => {
    // AD stands behind A in the list, so the first match would be the wrong one. F-1 finds
    // nothing, because its letters must start with the whole prefix FP.
    const prefixes = [...DISCIPLINES, { prefix: "AD", name: "Demolition" }];
    const found = ["AD-101", "A-101", "F-1", null].map((number) => disciplineOf(number, prefixes)?.prefix);
    expect(found).toEqual(["AD", "A", undefined, undefined]);
    expect(disciplineOf("AD-101", DISCIPLINES)?.prefix).toBe("A");
  });
});

const sheet = (page: number, number: string, title = "") => ({ page, number, title, revision: "" });
/**
 * Neither in page order nor by discipline. F-1 and the empty number match no prefix and end up
 * unsorted.
 */
const SHEETS = [
  sheet(4, "A-2"),
  sheet(1, "FP-2", "=Fire"),
  sheet(2, "F-1"),
  sheet(3, ""),
  sheet(5, "A-1"),
  sheet(6, "A-9"),
];
/**
 * Page 6 moves to M, which would otherwise have no sheets and be left out. No group is called
 * "gone", so page 5 stays with its own discipline, A.
 */
const GROUPS = groupByDiscipline(
  SHEETS,
  DISCIPLINES,
  new Map([
    [6, "M"],
    [5, "gone"],
  ]),
);

test("groups sheets, gives every group a file and lists where each sheet went", () => {
  expect(GROUPS).toEqual([
    { key: "A", name: "Architectural", pages: [4, 5] },
    { key: "FP", name: "Fire protection", pages: [1] },
    { key: "M", name: "mechanical", pages: [6] },
    { key: "?", name: "Unsorted", pages: [2, 3] },
  ]);
  const many = Array.from({ length: 6000 }, (_, place) => sheet(place + 1, "A-1"));
  expect(groupByDiscipline(many, DISCIPLINES)[0]?.pages).toHaveLength(6000); // a sheet without a group is in no file
  // The name typed for M differs from the first file's only in case, so it gets a number. Nothing
  // is left of "..." once its dots are stripped, so the group's own name steps in.
  const files = disciplineFileNames(
    "Tower.PDF",
    GROUPS,
    new Map([
      ["M", "tower - architectural.pdf"],
      ["?", "..."],
    ]),
  );
  expect(files).toEqual([
    "Tower - Architectural.pdf",
    "Tower - Fire protection.pdf",
    "tower - architectural (2).pdf",
    "Unsorted.pdf",
  ]);
  // The name is cut to make room for the ending: " - Fire protection" has 18 characters, which
  // leaves 62 of the 80 for the drawing's name.
  const ofLongName = disciplineFileNames(`${"Riverside ".repeat(9)}.pdf`, GROUPS);
  expect(ofLongName[1]).toMatch(/^Riverside .* - Fire protection\.pdf$/);
  const rows = sheetIndexRows(SHEETS, GROUPS, files);
  expect(rows.map((row) => [row.number, row.file, row.pageInFile, row.pageInOriginal]).slice(0, 3)).toEqual([
    ["A-2", "Tower - Architectural.pdf", 1, 4],
    ["A-1", "Tower - Architectural.pdf", 2, 5],
    ["FP-2", "Tower - Fire protection.pdf", 1, 1],
  ]);
  // The header, six rows and the empty piece behind the last line break make eight. The apostrophe
  // keeps a spreadsheet from reading a title that starts with "=" as a formula.
  const lines = sheetIndexCsv(rows).split("\r\n");
  expect(lines[0]).toBe("Sheet number,Sheet title,Discipline,File name,Page in file,Page in original,Revision");
  expect(lines[3]).toBe("FP-2,'=Fire,Fire protection,Tower - Fire protection.pdf,1,1,");
  expect([lines.length, lines.at(-1)]).toEqual([8, ""]);
});

test.each([
  ["con", "con_"],
  ["Aux.old", "Aux_.old"], // a device on Windows whatever follows the dot
  ["..report.", "report"],
  ["a/b\\c: d\n?", "a b c d"],
  ["e\u0301", "é"],
  ["   ", "file"],
  [undefined, "file"],
  [`${"x".repeat(79)}. y`, "x".repeat(79)],
])("the safe file name of %j", (text, name) => expect(safeFileName(text)).toBe(name));

/** The text of a PDF as another program reads it, page by page. */
function pagesOf(pdf: Uint8Array): string[] {
  // The dashes stand for standard input and output. A form feed ends each page, so the piece after
  // the last one is empty and dropped.
  return execFileSync("pdftotext", ["-layout", "-", "-"], { input: pdf }).toString().split("\f").slice(0, -1);
}

test("draws the index 36 rows a page, cut to its columns", async () => {
  const row = {
    title: "Plan (north) \\ Größe Ωμ",
    discipline: "A",
    file: "f".repeat(99),
    pageInFile: 1,
    pageInOriginal: 2,
    revision: "B",
  };
  // One row more than a page holds.
  const rows = Array.from({ length: 37 }, (_, i) => ({ ...row, number: `A-${i + 1}` }));
  const [first, second, ...rest] = pagesOf(await sheetIndexPdf(rows, "Tower.pdf"));
  expect(rest).toEqual([]);
  expect(first).toMatch(/Sheet index - Tower\.pdf\s+Page 1 of 2\n/);
  // Characters that the fonts can't draw come out as question marks, and a file name too wide for
  // its column ends in "~".
  expect(first).toMatch(/A-36\s+Plan \(north\) \\ Größe \?\?\s+A\s+f{20,80}~\s+1\s+2\s+B\n/);
  expect(second).toMatch(/Page 2 of 2[\s\S]*Sheet\s+Title\s+Discipline\s+File\s+In file\s+Original\s+Rev\s+A-37/);
  expect(pagesOf(await sheetIndexPdf([], "Tower.pdf"))).toHaveLength(1);
  // Two pages in front of the drawing move its second sheet to the fourth page.
  expect(pagesOf(await sheetIndexInFront(rows, "Tower.pdf"))[0]).toMatch(/~\s+1\s+4\s+B\n/);
});

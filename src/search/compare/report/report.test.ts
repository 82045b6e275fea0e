/*
 * Checks the report from its lines of text to the finished PDF. The early tests compare plain
 * values: lines, CSV rows, titles, file names, areas and dates. The later ones make small PDFs
 * from strings, and the last reads the built report back with pdftotext, so it is skipped where
 * that tool can't be started.
 */
import { spawnSync } from "node:child_process";
import type { CompareChange } from "@app/state/viewer-store/compareState";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { type ChangeReport, changesCsv, reportFileName, reportLines, titleOfChange } from "./changeLines";
import { buildChangeReport } from "./changeReportPdf";
import { dropCoveredLineWork } from "./coveredLineWork";
import { markupDifferences } from "./markupDifferences";
import { parsePdfDate } from "./parsePdfDate";

/**
 * A replaced text on sheet 1, unless the fields given say otherwise, as they are spread last.
 */
const change = (fields: Partial<CompareChange>): CompareChange => ({
  ...{ id: "1-t0", kind: "replaced", sheet: 1, label: "", oldPage: 1, newPage: 1, before: "", after: "", area: null },
  ...fields,
});
const box = (x1: number, y1: number, x2: number, y2: number) => ({ x1, y1, x2, y2 });
const report = (fields: Partial<ChangeReport> = {}): ChangeReport => ({
  ...{ oldName: "P1.pdf", newName: "P2.pdf", madeOn: "24 Dec 2026", changes: [], held: [], outside: [] },
  ...fields,
});

/**
 * The 2.04 is there to be rounded: the report and the CSV are both expected to show 2.
 */
const WALL = change({ kind: "drawing", area: box(1, 2.04, 30, 40), removed: 5, added: 7 });

test("says what changed, sheet by sheet", () => {
  expect(reportLines(report()).map(({ text }) => text)).toEqual([
    "Drawing comparison report",
    "Original: P1.pdf",
    "Revised: P2.pdf",
    "Made on: 24 Dec 2026",
    "No differences found.",
  ]);
  // The second change is the second sheet of the comparison but page 7 of the revised file, and
  // the heading is expected to say 7.
  const changes = [WALL, change({ sheet: 2, newPage: 7, label: "A-201", before: "4000", after: "4200" })];
  const held = [change({ kind: "inserted", after: "Note" })];
  expect(
    reportLines(report({ changes, held }))
      .slice(4)
      .map(({ text }) => text),
  ).toEqual([
    "2 changes: 1 text, 1 line work",
    "Held back, not in the list above: 1 text change on lined-up sheets of different drawings",
    ...["", "Sheet 1 (1)", "Line work changed"],
    "Where: 1 to 30 across, 2 to 40 up (PDF units on the revised sheet)",
    "Pixels: 5 removed, 7 added",
    ...["", "Sheet 7 - A-201 (1)", '"4000" to "4200"', "Before: 4000", "After: 4200"],
    ...["", "Held back, different drawings: Sheet 1 (1)", 'Added "Note"', "After: Note"],
  ]);
  const failed = [{ number: 3, label: "A-301" }];
  expect(reportLines(report({ failed }))[5]?.text).toBe("Could not be compared: Sheet 3 - A-301");
  expect(changesCsv(report({ failed }))).toContain("\r\n3,A-301,sheet,,,,Could not be compared,,,\r\n");
  // 49 letters are one too many: 47 and the ellipsis remain, 48 characters in all.
  expect(titleOfChange(change({ kind: "deleted", before: "x".repeat(49) }))).toBe(`Removed "${"x".repeat(47)}…"`);
  expect(titleOfChange(change({ kind: "sheet", newPage: null }))).toBe("Sheet removed");
});

test("words of a drawing can't run in a spreadsheet", () => {
  const changes = [change({ kind: "inserted", after: '=1+1,"a"' }), WALL];
  // The added words start with an equals sign, so their cell gets an apostrophe in front. The
  // title doesn't need one, since it starts with "Added".
  expect(changesCsv(report({ changes })).split("\r\n")).toEqual([
    "Sheet,Sheet name,Kind,Change,Before,After,Status,Area,Pixels removed,Pixels added",
    `1,,inserted,"Added ""=1+1,""a""""",,"'=1+1,""a""",Listed,,,`,
    "1,,drawing,Line work changed,,,Listed,1 2 30 40,5,7",
    "",
  ]);
  // Slash and star together become one underscore, the ending goes in capitals too, and 70 letters
  // are cut to 60.
  expect(reportFileName("a/*b.PDF", `${"x".repeat(70)}.pdf`, "csv")).toBe(`Changes a_b to ${"x".repeat(60)}.csv`);
});

test("line work under changed words isn't told twice", () => {
  const text = change({ area: box(10, 10, 50, 20) });
  const drawn = (area: CompareChange["area"], sheet = 1) => change({ kind: "drawing", area, sheet });
  // The text area grows by 3 to 7..53 across and 7..23 up. The first drawing lies wholly inside
  // it, the second shares 130 of its 500, and the third has the first one's area on another sheet.
  const [under, beside, elsewhere] = [
    drawn(box(8, 8, 52, 22)),
    drawn(box(40, 10, 90, 20)),
    drawn(box(8, 8, 52, 22), 2),
  ];
  expect(dropCoveredLineWork([text, under, beside, elsewhere])).toEqual([text, beside, elsewhere]);
  expect(dropCoveredLineWork([under])).toEqual([under]);
});

test.each([
  ["D:20240131120000+01'00'", "2024-01-31T11:00:00Z"],
  ["2024", "2024-01-01T00:00:00Z"],
  ["D:20241301", null],
  ["yesterday", null],
])("the date %s", (text, time) => expect(parsePdfDate(text)).toBe(time && Date.parse(time)));

/** Pages of 200 by 100 with a word and these annotations on each. */
function drawing(word: string, pages: readonly string[]): Uint8Array {
  const objects: Record<number, string> = {
    80: "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    81: testStream(`BT /F 12 Tf 20 40 Td (${word}) Tj ET`),
  };
  // Pages take the object numbers from 3 up, well below the font and the content that they share.
  for (const [index, annotations] of pages.entries()) {
    objects[index + 3] = testPage(`/Contents 81 0 R /Resources << /Font << /F 80 0 R >> >> /Annots [${annotations}]`);
  }
  return testPdf(objects);
}

const SQUARE = "<< /Type /Annot /Subtype /Square /Rect [10 10 60 60] /C [1 0 0] /NM (a) /Contents (Here) >>";

test("tells the pages whose markups differ", async () => {
  const moved = SQUARE.replace("[10 10", "[12 10");
  // Page 0 has other words but the same markup, page 1 gains one, and on page 2 it moves by 2. The
  // fourth page exists in one file only, yet without markups, so it isn't told.
  const files = [drawing("a", [SQUARE, "", SQUARE]), drawing("b", [SQUARE, SQUARE, moved, ""])] as const;
  expect(await markupDifferences(...files)).toEqual([1, 2]);
});

/**
 * An error is set when the program could not be started at all.
 */
const hasTools = !spawnSync("pdftotext", ["-v"]).error;

function pagesOf(pdf: Uint8Array): string[] {
  expect(faultsOf(pdf)).toBe("");
  const { stdout } = spawnSync("pdftotext", ["-layout", "-", "-"], { input: pdf, maxBuffer: 1e8 });
  // pdftotext ends every page with a form feed, so the piece after the last one is empty and is
  // dropped.
  return stdout.toString().split("\f").slice(0, -1);
}

test.skipIf(!hasTools)("shows the changed sheets side by side", async () => {
  const [before, after] = [drawing("BEFORE", [SQUARE, ""]), drawing("AFTER", [""])];
  const sheet = (number: number, oldPage: number, newPage: number | null) => ({
    ...{ number, name: "", old: { bytes: before, page: oldPage, name: "P1 \u0394.pdf" } },
    new: newPage === null ? null : { bytes: after, page: newPage, name: "P2.pdf", unsaved: true },
  });
  // Sheet 2 has no revised side, and sheet 3 asks for a page 9 that the old file lacks. With the
  // list that makes four pages.
  const pages = pagesOf(
    await buildChangeReport(report({ changes: [WALL] }), [sheet(1, 0, 0), sheet(2, 1, null), sheet(3, 9, 0)]),
  );
  expect(pages).toHaveLength(4);
  expect(pages[0]).toMatch(/Drawing comparison report.*Page 1 of 4/s);
  // The Greek letter of the file name is expected as a question mark.
  expect(pages[1]).toMatch(/Sheet 1.*Original: P1 \?.pdf +Revised: P2.pdf.*BEFORE +AFTER.*since the last save/s);
  expect(pages[2]).toContain("Revised: (no sheet)");
  expect(pages[3]).toContain("This sheet could not be read.");

  const field = (value: string) =>
    `<< /Type /Annot /Subtype /Widget /FT /Tx /T (price) /V (${value}) /DA (/Helv 10 Tf 0 g) /Rect [10 10 90 30] >>`;
  // The field has a value but no appearance of its own, and its value must show even with markups
  // left out.
  const side = { bytes: drawing("FORM", [`${field("12.50")} ${SQUARE}`]), page: 0, name: "form.pdf", noMarkups: true };
  const filled = pagesOf(await buildChangeReport(report(), [{ number: 1, name: "", old: side, new: null }]));
  expect(filled[1]).toContain("12.50");

  const many = Array.from({ length: 45 }, (_, index) => sheet(index + 1, 0, 0));
  const cut = pagesOf(await buildChangeReport(report(), many));
  // One page of list and 40 of the 45 sheets.
  expect(cut).toHaveLength(41);
  expect(cut.at(-1)).toContain("Sheet pages are shown for the first 40 of 45 sheets.");
  // Ten bytes are too few for any sheet, but the first is kept, which makes two pages.
  expect(pagesOf(await buildChangeReport(report(), many, 10))).toHaveLength(2);
});

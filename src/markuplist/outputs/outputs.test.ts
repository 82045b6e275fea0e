/*
 * Checks what leaves the markup list: the XML file, the note about filtered markups, the contents
 * of report and summary rows, and the totals laid out on PDF pages. Rows are built with just the
 * fields that matter to a case, and most results are compared as whole strings, so a changed blank
 * or separator fails. The filter and the custom columns live in stores that outlast a test, so a
 * test that sets one puts it back at its end. The PDF pages are read back as text by `pdftotext`,
 * and that test is skipped where the program can't be started.
 */
import { spawnSync } from "node:child_process";
import { contentsText, reportRows, summaryRows } from "@app/drawings/exporting/summaries";
import { EMPTY_COLUMN_STORE } from "@app/model/custom-columns/columnCleaning";
import type { CustomColumn } from "@app/model/custom-columns/columnTypes";
import type { MarkupMeasurement } from "@app/model/markupRow";
import type { MeasurementTotalRow } from "@app/model/measuring/rules/totals";
import { columnDefsStore } from "@app/state/panel-stores/columnDefs";
import { parseXml } from "@quorvel/core/guardedXml";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { loadPdfAsIs, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { setCommentFilter } from "../comments/commentPanelStore";
import { testRow } from "../table-model/testRow";
import { offerFilterCount } from "./filteredOut";
import { markupsXml } from "./markupsXml";
import { layoutSummaryRows } from "./summaryLayout";
import { summaryReportPages } from "./summaryPages";

test("the XML holds what the list shows", () => {
  // In floating point 0.1 + 0.2 is 0.30000000000000004, and the file has to hold all those digits,
  // not a rounded length. The quotes in the scale try the escaping inside an attribute.
  const length: MarkupMeasurement = { kind: "length", value: 0.1 + 0.2, unit: "m", display: "", scale: '1:50 "A"' };
  // Given as b, a, c and expected as c, a, b: page 1 before page 2, and on page 1 January before
  // February.
  const rows = [
    testRow("b", { page: 2, measurement: { ...length, value: Number.NaN } }),
    testRow("a", {
      created: "2026-02-01T00:00:00.000Z",
      subject: "Caf\u00e9 & <Bar>",
      contents: "It's\f \u{1f600}\ud800\ufffe\nok",
      measurement: length,
    }),
    testRow("c", { props: { members: [{ id: "tag", kind: "text", subject: "", contents: "P-07" }] } }),
  ];
  const xml = markupsXml(rows, "Plan.PDF", new Date("2026-03-04T05:06:07.089Z"));
  // XML 1.0 allows no form feed, lone surrogate or U+FFFE, so these drop out, while the emoji and
  // the line break stay. Row c has no contents of its own and gets P-07 from its group member. NaN
  // leaves the measurement empty but keeps its unit and scale.
  expect(xml).toBe(`<?xml version="1.0" encoding="UTF-8"?>
<markups document="Plan.PDF" exported="2026-03-04T05:06:07.089Z" count="3">
  <markup page="1" type="Rectangle">
    <subject></subject>
    <author>Ana</author>
    <date>2026-01-01T00:00:00.000Z</date>
    <comment>P-07</comment>
    <colour>#ff0000</colour>
  </markup>
  <markup page="1" type="Rectangle">
    <subject>Caf\u00e9 &amp; &lt;Bar&gt;</subject>
    <author>Ana</author>
    <date>2026-02-01T00:00:00.000Z</date>
    <comment>It&apos;s \u{1f600}
ok</comment>
    <colour>#ff0000</colour>
    <measurement kind="length" unit="m" scale="1:50 &quot;A&quot;">0.30000000000000004</measurement>
  </markup>
  <markup page="2" type="Rectangle">
    <subject></subject>
    <author>Ana</author>
    <date>2026-01-01T00:00:00.000Z</date>
    <comment></comment>
    <colour>#ff0000</colour>
    <measurement kind="length" unit="m" scale="1:50 &quot;A&quot;"></measurement>
  </markup>
</markups>
`);
  expect(parseXml(xml).name).toBe("markups");
});

test("people are told that a file also holds what a filter hides from them", () => {
  offerFilterCount();
  const records = ["Door", "Wall", "Roof"].map((subject) => testRow(subject, { contents: subject }));
  expect(contentsText(records, 0)).toBe("");
  setCommentFilter({ text: "Door" });
  // Door passes one of three, which makes the 2 hidden ones; the last sentence comes from the 1
  // given as second argument.
  expect(contentsText(records, 1)).toBe(
    " It has all 3 markups, also the 2 that a filter hides. 1 hidden markup left out.",
  );
  setCommentFilter({ text: "" });
});

test("a report tells what people filled in under columns of their own", () => {
  const columns: CustomColumn[] = [
    { id: "t", name: "Discipline", type: "text" },
    { id: "d", name: "Done", type: "checkmark" },
    { id: "c", name: "Cost", type: "formula", formula: "{Measured} * 2" },
    { id: "u", name: "Until", type: "date" },
  ];
  columnDefsStore.set({ defs: { columns, constants: [], filters: [] } });
  const measurement: MarkupMeasurement = { kind: "length", value: 3, unit: "m", display: "", scale: "" };
  const rows = [
    testRow("a", { contents: "Ask", columns: { t: "Electrical", d: true, u: "2027-01-08" } }),
    testRow("b", { columns: { d: false }, measurement, measuredMembers: [testRow("m", { columns: { t: "Fire" } })] }),
    testRow("c", { contents: "Ask" }),
  ];
  // An unticked checkmark isn't mentioned, nor is a formula without a measurement to work on. For
  // b the formula gives 3 * 2 = 6, and Fire, taken from the measured member, follows the row's own
  // values although Discipline is the first column.
  expect(reportRows(rows).map(({ contents }) => contents)).toEqual([
    "Ask; Discipline: Electrical; Done: Yes; Until: 2027-01-08",
    "Cost: 6; Discipline: Fire",
    "Ask",
  ]);
  const room = { ...measurement, kind: "area", unit: "sq m", display: "3.0 sq m" } as const;
  const named = ["Store", "Area"].map((subject) => testRow("r", { kind: "area", subject, measurement: room }));
  // An area whose subject is just Area doesn't repeat it in the contents, while Store is kept.
  expect(summaryRows(named).map(({ contents }) => contents)).toEqual(["Store; 3.0 sq m; Cost: 6", "3.0 sq m; Cost: 6"]);
  columnDefsStore.set({ defs: EMPTY_COLUMN_STORE });
});

const total = (subject: string, more: Partial<MeasurementTotalRow> = {}): MeasurementTotalRow => ({
  ...{ subject, measureLabel: "Length", scale: "1:50", unit: "m", count: 2, total: 1250.5 },
  ...more,
});

test("rows go on the next page where they don't fit, but for one that never will", () => {
  // The subjects have 89 letters to a line, and there is room for two rows of one line.
  const layout = (rows: readonly MeasurementTotalRow[]) =>
    layoutSummaryRows(rows, { width: 457, height: 165 }, (text) => text.length);
  // The first column gets 457 - 72 - 290 = 95 points, less a gap of 6. A one-line row is 15.5 high
  // and 165 - 132 = 33 are free, so A and B take 31 and the next row moves on. The long subject
  // needs five lines, 61.5 in all, and stands alone on its page.
  const { sheets } = layout([total("A"), total("B"), total("x".repeat(500)), total("C")]);
  expect(sheets.map((rows) => rows.map(({ cells: [[subject]] }) => subject![0]))).toEqual([["A", "B"], ["x"], ["C"]]);
  // Of 500 letters 400 characters remain, the three dots included.
  expect(sheets[1]![0]!.cells[0]!.join("")).toBe(`${"x".repeat(397)}...`);
  expect(layout(Array(5001).fill(total("A"))).leftOut).toBe(1);
});

const hasPdftotext = !spawnSync("pdftotext", ["-v"]).error;

test.skipIf(!hasPdftotext)("the totals come as pages of the last one's size", async () => {
  // The last page is 400 by 700 but turned by 90 degrees, so readers see it as 700 by 400, the
  // size expected below.
  const drawing = testPdf({ 3: testPage(), 4: testPage("/Rotate 90", "0 0 400 700") });
  const part = { scale: "1:50", unit: "m", count: 1, total: 1, converted: 1, share: 0.5 };
  const rows = [
    total("Wall \u03b4", { parts: [part, part], reason: "different unit" }),
    total("Door", { measureLabel: "Count", scale: "", unit: "ea", total: 18, length: 45, lengthUnit: "m" }),
  ];
  const { bytes, pages, map } = await summaryReportPages(drawing, rows, "Plan");
  expect([pages, map.newToOld]).toEqual([1, [0, 1, null]]);
  const { stdout } = spawnSync("pdftotext", ["-layout", "-f", "3", "-", "-"], { input: bytes });
  const lines = stdout.toString().split(/[\n\f]/);
  // Non-breaking blanks become plain ones first, then the runs of blanks between columns become
  // "|". The Greek letter comes out as a question mark, and "Length 45.0 m" moves to the next line
  // in one piece because its blanks don't break.
  expect(lines.map((line) => line.trim().replaceAll("\u00a0", " ").replace(/ {2,}/g, "|")).filter(Boolean)).toEqual([
    "Plan - markups summary",
    "Subject|Measurement|Scale|Items|Total",
    "Wall ? (separate row: different unit)|Length|from 2 groups|2|1,250.50 m",
    "Door|Count|None|2|18 ea,",
    "Length 45.0 m",
    "Quorvel PDF - summary page 1 of 1",
  ]);
  // Pages count from 0 here and from 1 for `pdftotext`, so 2 is the same page as `-f 3`.
  const last = (await loadPdfAsIs(bytes)).getPage(2);
  expect([last.getSize(), String(last.node.get(PDFName.of("Quorvel")))]).toEqual([
    { width: 700, height: 400 },
    "<<\n/Summary true\n>>",
  ]);
});

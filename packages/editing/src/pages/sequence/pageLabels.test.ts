import { expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf } from "../testPdfs";
import { formatLabelNumber, hasCustomLabels, type LabelRange, type LabelStyle, pageLabels } from "./labelTexts";
import { readLabelRanges, remapLabelRanges, setLabelRange, writeLabels } from "./pageLabels";
import { mapOfPlan, planDelete, planInsertBlank, planMove } from "./pagePlan";

const range = (start: number, style: LabelStyle, prefix = "", first = 1): LabelRange => ({
  start,
  style,
  prefix,
  first,
});
const FRONT = [range(0, "roman-lower"), range(2, "decimal")];
const PAGES = { 3: testPage(), 4: testPage(), 5: testPage(), 6: testPage() };

test.each<[LabelStyle, number, string]>([
  ["roman-upper", 1994, "MCMXCIV"],
  ["roman-lower", 4, "iv"],
  ["roman-upper", 100_001, "100001"],
  ["letters-upper", 26, "Z"],
  ["letters-lower", 28, "bb"],
  ["none", 7, ""],
])("%s %i is %s", (style, number, text) => expect(formatLabelNumber(style, number)).toBe(text));

test("a file's ranges are read from its tree, whatever else stands in it", async () => {
  expect(readLabelRanges(await loadPdf(testPdf(PAGES)))).toEqual([]);
  const labels = `/PageLabels << /Kids [7 0 R << /Nums [3 << /S /A /St -5 >> 4 << /S /D >> (x) << >> 1 null] >>] >>`;
  const tree = testPdf({ ...PAGES, 7: "<< /Nums [1 << /S /Q /P (Cover) >>] /Kids [7 0 R] >>" }, labels);
  expect(readLabelRanges(await loadPdf(tree))).toEqual([range(1, "none", "Cover"), range(3, "letters-upper")]);
});

test("written ranges start at the first page and read back", async () => {
  const sheets = [range(2, "decimal", "A-", 101), range(9, "none")];
  const bytes = await writeLabels(testPdf(PAGES), sheets);
  const written = readLabelRanges(await loadPdf(bytes));
  expect(written).toEqual([range(0, "decimal"), sheets[0]]);
  expect(pageLabels(4, written)).toEqual(["1", "2", "A-101", "A-102"]);
  expect((await loadPdf(await writeLabels(bytes, []))).catalog.toString()).not.toContain("PageLabels");
});

test("a span is numbered anew and the pages behind it keep their labels", () => {
  const ranges = setLabelRange([], 10, 7, 3, { style: "roman-upper", prefix: "", first: 1 });
  expect(ranges).toEqual([range(3, "roman-upper"), range(8, "decimal", "", 9)]);
  const labels = pageLabels(10, ranges);
  expect(labels).toEqual(["1", "2", "3", "I", "II", "III", "IV", "V", "9", "10"]);
  expect([hasCustomLabels(labels), hasCustomLabels(pageLabels(3, []))]).toEqual([true, false]);
});

test.each([
  ["deleted", planDelete(4, [0]), FRONT, ["ii", "1", "2"]],
  ["moved", planMove(4, [3], 0), FRONT, ["2", "i", "ii", "1"]],
  ["put in", planInsertBlank(4, [2], 2, { width: 9, height: 9 }), FRONT, ["i", "ii", "iii", "iv", "1", "2"]],
  ["put in between", planInsertBlank(4, [1], 1, { width: 9, height: 9 }), FRONT, ["i", "2", "ii", "1", "2"]],
  [
    "put in after a sheet's name",
    planInsertBlank(2, [1], 1, { width: 9, height: 9 }),
    [range(0, "none", "S-102"), range(1, "none", "S-201")],
    ["S-102", "2", "S-201"],
  ],
  ["put in first", planInsertBlank(4, [0], 1, { width: 9, height: 9 }), FRONT, ["1", "i", "ii", "1", "2"]],
  ["deleted before the first range", planDelete(4, [0]), [range(2, "none", "A")], ["2", "A", "A"]],
  ["deleted, unless these were just their numbers", planDelete(4, [0]), [range(0, "decimal")], ["1", "2", "3"]],
])("pages keep their labels when some are %s", (_, plan, ranges, labels) => {
  expect(pageLabels(plan.slots.length, remapLabelRanges(ranges, mapOfPlan(plan)))).toEqual(labels);
});

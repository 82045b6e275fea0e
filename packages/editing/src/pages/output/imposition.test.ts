/*
 * Checks how pages are arranged into folded booklets and cut into posters. The expected matrices
 * are read from the contents of the finished files, so they cover order, size and position
 * together. The tests share one drawing whose pages differ in origin, rotation and shape.
 */
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../testPdfs";
import { bookletOrder, makeBooklet, makePoster } from "./imposition";
import { drawnContents } from "./testContent";

/**
 * The first page starts at x = 10 and the second is cropped and turned, so a placement that
 * ignores either gives other numbers. The layer is off and has to survive the copying.
 */
const DRAWING = testPdf(
  {
    3: testPage("/Contents 6 0 R", "10 0 110 200"),
    4: testPage("/Rotate 90 /Contents [6 0 R 7 0 R] /CropBox [0 0 50 100]", "0 0 200 100"),
    5: testPage(),
    6: testStream("/OC /L BDC 0 0 5 5 re f EMC"),
    7: testStream("1 1 1 1 re f"),
    8: "<< /Type /OCG /Name (Grid) >>",
  },
  "/OCProperties << /OCGs [8 0 R] /D << /OFF [8 0 R] >> >>",
);

test("a folded booklet reads in page order", () => {
  // Two sheets have four sides, outer sheet first. The indexes of each pair add up to 7.
  expect(bookletOrder(8, "left").sides).toEqual([
    [7, 0],
    [1, 6],
    [5, 2],
    [3, 4],
  ]);
  // A single page still takes a whole sheet of four places; null is a blank one.
  expect(bookletOrder(1, "left").sides).toEqual([
    [null, 0],
    [null, null],
  ]);
  expect(bookletOrder(3, "right").sides).toEqual([
    [0, null],
    [2, 1],
  ]);
  expect(() => bookletOrder(0, "left")).toThrow("Choose at least one page.");
  // At four pages a sheet, 4001 pages would need 1001 sheets.
  expect(() => bookletOrder(4001, "left")).toThrow("A booklet is at most 1000 sheets.");
});

test("pages are put side by side, each upright and as large as fits", async () => {
  const { bytes, sheets, sides } = await makeBooklet(DRAWING, [0, 1, 2]);
  expect(faultsOf(bytes)).toBe("");
  const document = await loadPdf(bytes);
  expect([sheets, sides, ...document.getPages().map((page) => page.getSize())]).toEqual([
    ...[1, 2, { width: 400, height: 200 }, { width: 400, height: 200 }],
  ]);
  // The first page is 100 wide in a half from 200 to 400, so it starts at 250; less its own origin
  // of 10, that is 240.
  expect(await drawnContents(bytes)).toEqual([
    // In the middle of the right half.
    "q 1 0 0 1 240 0 cm /Imp0 Do Q",
    // The turned page is 100 wide and 50 high as it is shown.
    "q 0 -1 1 0 50 125 cm /Imp0 Do Q\nq 1 0 0 1 200 50 cm /Imp1 Do Q",
  ]);
  expect(String(document.catalog)).toContain("/OCProperties");
  await expect(makeBooklet(DRAWING, [3])).rejects.toThrow("A chosen page is not in the document.");
});

test("a poster covers its sheets from the top left", async () => {
  const sheet = { width: 90, height: 100 };
  const { bytes, sheets, layout } = await makePoster(DRAWING, [0], { sheet, overlap: 10 });
  expect(faultsOf(bytes)).toBe("");
  // With an overlap of 10, further sheets add 80 across and 90 down: 90 + 80 covers 100, while 200
  // needs a third row after 100 + 90.
  expect([sheets, layout]).toEqual([6, [{ cols: 2, rows: 3, scale: 1 }]]);
  const contents = await drawnContents(bytes);
  // Sheets run row by row, so index 3 is row 2, column 2. Its left edge is 10 + 80 = 90 and its
  // bottom 200 - 90 - 100 = 10.
  expect(contents[3]).toMatch(/^q 1 0 0 1 -90 -10 cm/);
  expect(contents[3]).toContain("(Page 1  row 2 of 3  column 2 of 2) Tj");
  const filled = await makePoster(DRAWING, [2], { sheet, overlap: 0, tiles: { cols: 2, rows: 1 } });
  // Two sheets give 180 across for a page 200 wide, hence 0.9.
  expect(filled.layout).toEqual([{ cols: 2, rows: 1, scale: 0.9 }]);

  // Units of 2 make this page 100 by 200 points, so the layout matches the first poster's.
  const inLargeUnits = testPdf({ 3: testPage("/UserUnit 2", "0 0 50 100") });
  const large = await makePoster(inLargeUnits, [0], { sheet, overlap: 10 });
  expect(large.layout).toEqual([{ cols: 2, rows: 3, scale: 1 }]);
  expect((await drawnContents(large.bytes))[0]).toMatch(/^q 2 0 0 2 0 -100 cm/);
});

// The last case asks for 5000 by 10000 points, at least 56 by 100 sheets.
test.each([
  [{ sheet: { width: 71, height: 100 } }, "The sheet size is out of range."],
  [{ sheet: { width: 90, height: 100 }, overlap: 45 }, "The overlap is out of range."],
  [{ sheet: { width: 90, height: 100 }, scale: 0.01 }, "The scale is out of range."],
  [{ sheet: { width: 90, height: 100 }, tiles: { cols: 0, rows: 1 } }, "Choose at least one sheet across and down."],
  [{ sheet: { width: 90, height: 100 }, scale: 50 }, "A page is at most 400 sheets."],
])("poster options %o are refused", async (options, sentence) => {
  await expect(makePoster(DRAWING, [0], options)).rejects.toThrow(sentence);
});

/*
 * Checks how readSheets weighs page labels, bookmarks and title blocks against each other, using
 * small PDFs built in memory and a stub in place of the engine. The stub decides the path: without
 * engineHandles the words come from textInRect, with it they come from placed text runs. The table
 * at the end checks the folder names of a portfolio.
 */
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { testPage, testPdf } from "@quorvel/editing/pages/testPdfs";
import { testRun } from "@quorvel/text/page-text/testRuns";
import { expect, test } from "vitest";
import { checkPortfolioFolder } from "../PortfolioDialog";
import { readSheets } from "./readSheets";

/**
 * The keys are page indices from 0. Pages 1, 4 and 5 get a label with a sheet number, while pages
 * 2 and 3 get mere page counting.
 */
const labels =
  "/PageLabels << /Nums [0 << /P (A-101 Ground floor) >> 1 << /P (i) >> 2 << /S /D >> 3 << /P (A-102) >> 4 << /P (A2.R1) >>] >>";
/** As they are left by joining files. */
const bookmarks = {
  8: "<< /First 9 0 R >>",
  9: "<< /Title (drainage-2027) /Dest [4 0 R /Fit] /Next 10 0 R >>",
  10: "<< /Title (scan-7) /Dest [5 0 R /Fit] >>",
};
/**
 * Objects 3 to 7 are pages 1 to 5, so the bookmarks to objects 4 and 5 lead to pages 2 and 3.
 */
const sheets = { 3: testPage(), 4: testPage(), 5: testPage(), 6: testPage(), 7: testPage() };
const plan = testPdf({ ...sheets, ...bookmarks }, `${labels} /Outlines 8 0 R`);
const crop = { x1: 0, y1: 0, x2: 200, y2: 100 };

test("sheets are known by their labels, else by their title blocks", async () => {
  // Page 1 disagrees with its label, A-999 against A-101. The label wins and the block's title is
  // dropped, but its revision is kept.
  const blocks = ["Roof A-999 Rev P2", "Drainage C-201 Rev B", "", "A-102 First floor Sheet FC-0004", ""];
  const session = {
    pageBoxes: () => ({ crop, media: crop, rotation: 0 as const }),
    textInRect: async (page: number) => blocks[page - 1],
  };
  // Five pages ask once each and the end asks once more, so nine is enough for a full run.
  let wanted = 9;
  const watch = { isWanted: () => wanted-- > 0, onProgress: () => {} };
  expect(await readSheets(plan, session as never, watch)).toEqual([
    { page: 1, number: "A-101", title: "", revision: "P2" },
    { page: 2, number: "C-201", title: "Drainage", revision: "B" },
    { page: 3, number: "", title: "scan-7", revision: "" },
    { page: 4, number: "A-102", title: "First floor", revision: "" },
    { page: 5, number: "A2.R1", title: "", revision: "" },
  ]);
  // The first page is still wanted and the second isn't, so the run ends with null and not with
  // half a list.
  wanted = 1;
  expect(await readSheets(plan, session as never, watch)).toBeNull();
});

test("the title block of a sheet that is shown on its side is read where it stands", async () => {
  // The matrix turns the text a quarter while the page itself has rotation 0, so the corner has to
  // be found from the direction of the text.
  const upwards = testRun("Roof A-101 Rev P2", 180, 60, { matrix: [0, 2, -2, 0, 180, 60], width: 30, height: 2 });
  const session = {
    pageBoxes: () => ({ crop, media: crop, rotation: 0 as const }),
    engineHandles: () => ({ backend: { textRuns: async () => [upwards], geometry: () => makePageGeometry(0, crop) } }),
  };
  const watch = { isWanted: () => true, onProgress: () => {} };
  const [sheet] = (await readSheets(testPdf({ 3: testPage() }), session as never, watch))!;
  expect(sheet).toMatchObject({ revision: "P2" });
});

test.each([
  ["", null],
  [" Drawings / Level 1 ", null],
  ["Drawings/../x", 'A folder name cannot be "." or "..", or hold a colon.'],
  ["C:\\x", 'A folder name cannot be "." or "..", or hold a colon.'],
  ["1/2/3/4/5/6/7/8/9", "A folder can be at most 8 levels deep."],
])("the folder %j of a portfolio", (folder, message) => {
  expect(checkPortfolioFolder(folder)).toBe(message);
});

/*
 * Covers the three results that the print dialogue's helpers give: the paper each page gets, the
 * number of sheets a tiled poster takes, and the HTML with its picture addresses.
 */
import { expect, test } from "vitest";
import { posterSheetCount, printSheetHtml, printSheets } from "./printSheets";

test("every page gets the paper of its size", () => {
  const portrait = { width: 841.9, height: 1190.6 };
  // Sides are rounded first, so 841.9 x 1190.6 becomes 842 x 1191. NaN falls back to the least
  // side, 36, and 99,999 is cut to 14,400.
  const sheets = printSheets([portrait, { width: 1191, height: 842 }, portrait, { width: Number.NaN, height: 99_999 }]);
  expect(sheets.pageSheet).toEqual([0, 1, 0, 2]);
  expect(sheets.sheets.map(({ name, w, h }) => `${name} ${w}x${h}`)).toEqual([
    "s0 842x1191",
    "s1 1191x842",
    "s2 36x14400",
  ]);
  expect([sheets.mixed, printSheets([portrait, portrait]).mixed]).toEqual([true, false]);
});

test("a poster takes as many sheets as its tiles", () => {
  const a1 = { width: 2384, height: 1684 };
  expect([1, 2].map((scale) => posterSheetCount([a1], "A4", scale))).toEqual([9, 36]);
  expect(posterSheetCount([a1, a1], "A4", 2)).toBe(72);
});

test("only pictures of the page itself are shown", () => {
  const sheets = printSheets([{ width: 100, height: 200 }]);
  const html = (address: string) => printSheetHtml(sheets, [address]);
  expect(html("blob:http://localhost/1-2")).toContain('<div class="sheet s0"><img src="blob:http://localhost/1-2"');
  expect(html("blob:http://localhost/1-2")).toContain("@page s0 { size: 100pt 200pt; margin: 0 }");
  // A refused address empties `src` but keeps the block, so later pages stay on their sheets.
  for (const address of ["https://example.com/a.png", 'blob:"><script>', "data:text/html,x"]) {
    expect(html(address)).toContain('<img src="" alt="">');
  }
});

import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeJsonElement, textOf } from "@quorvel/core/guardedXml";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { expect, test, vi } from "vitest";
import { onTheirSheets, withSheetNames } from "./sheetsOfMarkups";

/** Title blocks as "A101 Ground floor"; an empty text is a scan. */
type Sheets = readonly string[];

vi.mock("@app/adapter/documents/readers/sheetTitleBlock", () => ({
  async readSheetTitleBlock({ sheets }: { sheets: Sheets }, page: number) {
    const [number, ...title] = sheets[page]!.split(" ");
    return { number: number || null, title: title.join(" ") || null };
  },
}));

const documentOf = (...sheets: Sheets) => ({ sheets, pageCount: sheets.length }) as unknown as PdfDocument;

const box = { x1: 10, y1: 10, x2: 60, y2: 40 };
const markup = (page: number) => createAnnotation("square", { id: `on ${page}`, page, box, rotation: 0 });

/** The markups of these pages, as a colleague gets them. */
async function sent(sheets: Sheets, pages: readonly number[]): Promise<string> {
  const drawing = makeDrawing({ name: "Issue A.pdf", bytes: new Uint8Array(), pageIds: newPageIds(sheets.length) });
  const markups = pages.map(markup);
  drawing.store.add(markups);
  const scales = [makeJsonElement("quorvel-page-scales", [{ page: pages[0]! + 1, pageValue: 1 }])];
  const engine = { engineHandles: () => ({ backend: documentOf(...sheets) }), elementsBesideMarkups: () => scales };
  return withSheetNames(Promise.resolve(writeXfdf(markups, { other: scales })), drawing, engine as never);
}

const ISSUE_A = ["A101 Ground floor", "A102 First floor", "A103 Roof", ""];
const ORDER = "The sheets have other places here: each markup is on its own sheet.";

test.each<[string, Sheets, readonly number[], (number | null)[], string]>([
  ["the same order", ISSUE_A, [0, 1, 3], [0, 1, 3], ""],
  ["a sheet before them", ["A100 Notes", ...ISSUE_A], [0, 2], [1, 3], ORDER],
  ["another number, the same title", ["A103 Roof", "B7 First floor", "A101 Ground floor"], [0, 1], [2, 1], ORDER],
  [
    "a sheet that is gone",
    ["A102 First floor", "A103 Roof"],
    [0, 1],
    [null, 0],
    `${ORDER} 1 markup for sheets that it doesn't have was left out: A101 Ground floor.`,
  ],
  ["one of the sheets alone", ["A103 Roof"], [2], [0], ORDER],
  [
    "other names",
    ["X1 Site", "X2 Key"],
    [0],
    [0],
    "Check where they stand: no sheet here is called A101 Ground floor.",
  ],
  [
    "two of one name",
    ["A100 Notes", "A101 Ground floor", "A101 Ground floor"],
    [0],
    [0],
    expect.stringMatching(/^Check/),
  ],
])("markups come to the sheets that they were made for: %s", async (_, sheets, pages, places, told) => {
  const placed = await onTheirSheets(await sent(ISSUE_A, pages), documentOf(...sheets));
  const { annotations, other } = readXfdf(placed.xfdf);
  const pageOf = new Map(annotations.map(({ id, page }) => [id, page]));
  expect(pages.map((page) => pageOf.get(`on ${page}`) ?? null)).toEqual(places);
  expect(placed.told).toEqual(told);
  expect(other.map(({ name }) => name)).toEqual(["quorvel-page-scales"]);
  const scaled = places[0] === null ? [] : [{ page: places[0]! + 1, pageValue: 1 }];
  expect(JSON.parse(textOf(other[0]!))).toEqual(scaled);
});

test("a text that doesn't tell of sheets stays as it is, and says when it was made for another file", async () => {
  const xfdf = writeXfdf([markup(0)]);
  const asItIs = { xfdf, told: "", isWorrying: false };
  expect(await onTheirSheets(xfdf, documentOf(...ISSUE_A), "B.pdf")).toEqual(asItIs);
  const theirs = xfdf.replace("<annots>", '<f href="C:\\Plans\\A.PDF"/><annots>');
  const told = async (name: string) => (await onTheirSheets(theirs, documentOf(...ISSUE_A), name)).told;
  expect([await told("a.pdf"), await told("B.pdf")]).toEqual([
    "",
    "They were made for A.PDF, and are on the pages of the same numbers here.",
  ]);
});

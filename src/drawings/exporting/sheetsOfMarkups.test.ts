/*
 * Sends markups out as XFDF with the names of their sheets and loads that text into documents
 * whose sheets stand or are stored in another way. `sent` makes the text through `withSheetNames`;
 * the tests hand it to `onTheirSheets` and read the placed text back to compare pages, boxes and
 * the sentence told. Title blocks come from plain strings in place of a PDF, and the question to
 * the person is answered with yes unless a test says otherwise.
 */
import type { SheetPlace } from "@app/model/sheets/sheetWays";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { moveRect, rectFromCoords } from "@quorvel/core/geometry/rect";
import { makeJsonElement, textOf } from "@quorvel/core/guardedXml";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { beforeEach, expect, test, vi } from "vitest";
import { onTheirSheets, withSheetNames } from "./sheetsOfMarkups";

/** Title blocks as "A101 Ground floor"; an empty text is a scan. */
type Sheets = readonly string[];

/**
 * Hoisted, since `vi.mock` factories run before the ordinary constants here have their values.
 */
const askInDialog = vi.hoisted(() => vi.fn(async () => true));
vi.mock("@app/state/dialogQuestion", () => ({ askInDialog }));

vi.mock("@app/adapter/documents/readers/sheetTitleBlock", () => ({
  async readSheetTitleBlock({ sheets }: { sheets: Sheets }, page: number) {
    // This read never ends, so only the time limit in `withSheetNames` lets the text go out.
    if (sheets[page] === "slow") await new Promise(() => {});
    // "A101 Ground floor" gives the number "A101" and the title "Ground floor". An empty text
    // gives null for both, so that sheet has no key to be found by.
    const [number, ...title] = sheets[page]!.split(" ");
    return { number: number || null, title: title.join(" ") || null };
  },
}));

const UPRIGHT: SheetPlace = { mediaBox: rectFromCoords(0, 0, 842, 595), rotation: 0, userUnit: 1 };

/**
 * It has just what the placing and the title block reader above use. `readPage` has to give a
 * promise, because `onTheirSheets` calls `catch` on it.
 */
const storedLike = (place: SheetPlace, ...sheets: Sheets) =>
  ({ sheets, pageCount: sheets.length, readPage: async () => null, geometry: () => place }) as unknown as PdfDocument;
const documentOf = (...sheets: Sheets) => storedLike(UPRIGHT, ...sheets);

// `mockClear` forgets the calls but keeps the answer yes. It returns the mock, a function that
// Vitest would run as a cleanup; `void` prevents that.
beforeEach(() => void askInDialog.mockClear());

const box = { x1: 10, y1: 10, x2: 60, y2: 40 };
/**
 * The id keeps the page that the markup was made on, so it can be found again after its page has
 * changed.
 */
const markup = (page: number) => createAnnotation("square", { id: `on ${page}`, page, box, rotation: 0 });

/** The markups of these pages, as a colleague gets them. */
async function sent(sheets: Sheets, pages: readonly number[], more: readonly Annotation[] = []): Promise<string> {
  const drawing = makeDrawing({ name: "Issue A.pdf", bytes: new Uint8Array(), pageIds: newPageIds(sheets.length) });
  const markups = pages.map(markup);
  // `more` goes into the store but not into the text below: such markups only affect which sheets
  // are named.
  drawing.store.add([...markups, ...more]);
  // Scales count pages from 1, markups from 0. This one belongs to the sheet of the first markup
  // and has to move with it.
  const scales = [makeJsonElement("quorvel-page-scales", [{ page: pages[0]! + 1, pageValue: 1 }])];
  const engine = { engineHandles: () => ({ backend: documentOf(...sheets) }), elementsBesideMarkups: () => scales };
  const writing = Promise.resolve(writeXfdf(markups, { other: scales }));
  return withSheetNames(writing, drawing, engine as never, { leftOut: new Set(["hidden"]), isSave: true });
}

const ISSUE_A = ["A101 Ground floor", "A102 First floor", "A103 Roof", ""];
const ORDER = "The sheets have other places here: each markup is on its own sheet.";

const UNSURE = "Check where they stand: A101 Ground floor can't be found for sure.";

// Each row has the sheets of the other issue, the pages marked in issue A, the pages expected
// there (null when left out), the sentence told and whether the person is asked. In the third row
// "A102 First floor" matches "B7 First floor" by title alone, but on its own page 1, so nobody is
// asked. In the fourth such a match lies on another page, which makes it unsure.
test.each<[string, Sheets, readonly number[], (number | null)[], string, boolean?]>([
  ["the same order", ISSUE_A, [0, 1, 3], [0, 1, 3], ""],
  ["a sheet before them", ["A100 Notes", ...ISSUE_A], [0, 2], [1, 3], ORDER],
  ["another number, the same title", ["A103 Roof", "B7 First floor", "A101 Ground floor"], [0, 1], [2, 1], ORDER],
  ["another number elsewhere", ["A103 Roof", "B7 Ground floor"], [0], [1], ORDER, true],
  ["another sheet of the number", ["A102 First floor", "A101 Details"], [0], [1], ORDER, true],
  [
    "a scan among them",
    ["A100 Notes", ...ISSUE_A],
    [0, 3],
    [1, null],
    `${ORDER} 1 markup for sheets that it doesn't have was left out: page 4.`,
    true,
  ],
  [
    "a sheet that is gone",
    ["A102 First floor", "A103 Roof"],
    [0, 1],
    [null, 0],
    `${ORDER} 1 markup for sheets that it doesn't have was left out: A101 Ground floor.`,
    true,
  ],
  ["one of the sheets alone", ["A103 Roof"], [2], [0], ORDER],
  ["other names", ["X1 Site", "X2 Key"], [0], [0], UNSURE],
  ["two of one name", ["A100 Notes", "A101 Ground floor", "A101 Ground floor"], [0], [0], UNSURE],
])(
  "markups come to the sheets that they were made for: %s",
  async (_, sheets, pages, places, told, isAsked = false) => {
    const placed = await onTheirSheets(await sent(ISSUE_A, pages), documentOf(...sheets), null);
    // Unsure names alone don't lead to a question: with "other names" no sheet is found, so
    // nothing would move.
    expect(askInDialog).toHaveBeenCalledTimes(isAsked ? 1 : 0);
    const { annotations, other } = readXfdf(placed.xfdf);
    const pageOf = new Map(annotations.map(({ id, page }) => [id, page]));
    expect(pages.map((page) => pageOf.get(`on ${page}`) ?? null)).toEqual(places);
    expect(placed.told).toEqual(told);
    // The element with the sheet names is taken out on loading, while the scales stay, even with
    // an empty list.
    expect(other.map(({ name }) => name)).toEqual(["quorvel-page-scales"]);
    const scaled = places[0] === null ? [] : [{ page: places[0]! + 1, pageValue: 1 }];
    expect(JSON.parse(textOf(other[0]!))).toEqual(scaled);
  },
);

test("who doesn't trust the names has the markups on the same pages", async () => {
  // A101 is gone here and A102 would go to page 0, so the question comes. After a no, both markups
  // keep their pages.
  askInDialog.mockResolvedValueOnce(false);
  const placed = await onTheirSheets(await sent(ISSUE_A, [0, 1]), documentOf("A102 First floor", "A103 Roof"), null);
  expect(readXfdf(placed.xfdf).annotations.map(({ page }) => page)).toEqual([0, 1]);
  expect(placed.told).toBe(UNSURE);
});

// In the first row a point (x, y) comes to (595 - y, x): y from 10 to 40 becomes x from 585 to
// 555. A sheet only turned by hand keeps its coordinates.
test.each<[string, SheetPlace, Rect, string]>([
  [
    "turned by another program",
    { ...UPRIGHT, mediaBox: rectFromCoords(0, 0, 595, 842), rotation: 90 },
    rectFromCoords(555, 10, 585, 60),
    "",
  ],
  [
    "with its origin elsewhere",
    { ...UPRIGHT, mediaBox: rectFromCoords(100, 200, 942, 795) },
    moveRect(box, 100, 200),
    "",
  ],
  ["turned by hand", { ...UPRIGHT, rotation: 90 }, box, ""],
  [
    "as large as two of it",
    { ...UPRIGHT, mediaBox: rectFromCoords(0, 0, 842, 1190) },
    box,
    "Check where they lie: A101 Ground floor has another size here.",
  ],
])("markups show where they did on an issue whose sheets are stored %s", async (_, place, rect, told) => {
  // The first list leaves the sheets on their pages, the second moves them on by one. The two take
  // different ways through `onTheirSheets`, and both have to adapt the box.
  for (const sheets of [ISSUE_A, ["A100 Notes", ...ISSUE_A]]) {
    const placed = await onTheirSheets(await sent(ISSUE_A, [0]), storedLike(place, ...sheets), null);
    const [there] = readXfdf(placed.xfdf).annotations;
    expect(there).toMatchObject({ page: sheets.length - ISSUE_A.length, box: rect });
    expect(placed.told).toContain(told);
  }
});

test("nobody is asked about a drawing that they have left while its sheets are looked for", async () => {
  const left = makeDrawing({ name: "B.pdf", bytes: new Uint8Array(), pageIds: [] });
  // "A101 Details" shares only the number and lies on another page, so the person would be asked
  // if the check didn't fail before the first title block is read.
  const placing = onTheirSheets(await sent(ISSUE_A, [0]), documentOf("X1 Site", "A101 Details"), left);
  await expect(placing).rejects.toThrow("B.pdf is no longer in front");
  expect(askInDialog).not.toHaveBeenCalled();
});

test("names of sheets don't hold up what goes out, nor tell what is hidden or to be redacted", async () => {
  const sheets = ["A1 Cover", "A2 Bank vault", "A3 Safe", "slow", "A5 Roof"];
  const quads = [quadFromRect(box)];
  const others = [createAnnotation("redact", { page: 1, quads }), { ...markup(2), id: "hidden" }, markup(99)];
  vi.useFakeTimers();
  // Begun after the timers are faked, so that the limit of 2000 ms for a save runs on the faked
  // clock.
  const sending = sent(sheets, [0, 1, 3], others);
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  const xfdf = await sending;
  const told = readXfdf(xfdf).other.find(({ name }) => name === "quorvel-sheets")!;
  // Page 1 keeps its place but not its name, because a redaction stands on it. Page 3 wasn't read
  // in time and has neither. Page 2 has only a hidden markup and page 99 doesn't exist, so both
  // are missing.
  expect(JSON.parse(textOf(told))).toEqual([
    { page: 0, number: "A1", title: "Cover", place: [0, 0, 842, 595, 0, 1] },
    { page: 1, number: null, title: null, place: [0, 0, 842, 595, 0, 1] },
    { page: 3, number: null, title: null },
  ]);
});

test("a text that doesn't tell of sheets stays as it is, and says when it was made for another file", async () => {
  const xfdf = writeXfdf([markup(0)]);
  const asItIs = { xfdf, told: "", isWorrying: false };
  const open = (name: string) => makeDrawing({ name, bytes: new Uint8Array(), pageIds: [] });
  expect(await onTheirSheets(xfdf, documentOf(...ISSUE_A), open("B.pdf"))).toEqual(asItIs);
  // Only the last part of the path counts, and case doesn't: "A.PDF" is taken for the same drawing
  // as "a.pdf".
  const theirs = xfdf.replace("<annots>", '<f href="C:\\Plans\\A.PDF"/><annots>');
  const told = async (name: string) => (await onTheirSheets(theirs, documentOf(...ISSUE_A), open(name))).told;
  expect([await told("a.pdf"), await told("B.pdf")]).toEqual([
    "",
    "It was made for A.PDF: its markups are on the pages of the same numbers here.",
  ]);
});

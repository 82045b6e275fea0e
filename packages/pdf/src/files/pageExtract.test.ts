/*
 * Each test builds a PDF in memory, takes the markups of a page range out of it as a small
 * stand-alone PDF, and reads that PDF back with the ordinary reader. The shared helpers carry this
 * round trip: one writes a drawing with a flat page tree, the other opens it by ranges and returns
 * the extract with its catalogue and pages. Further tests cover when an extract calls itself
 * complete, when the whole file is read instead, and two low-level helpers. Stream lengths serve
 * as marks that tell which object arrived.
 */
import { expect, test, vi } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { isDictValue, type PdfDict } from "../objects/syntax/pdfValue";
import { latin1Text } from "../objects/syntax/text";
import { TestFile } from "../objects/testFiles";
import { protectWithPasswords } from "../security/password-protection/protectWithPasswords";
import { blobByteReader, bytesAsBlob } from "./byte-ranges/blobs";
import { collectReferences } from "./page-extract/collectReferences";
import { parseLoneValue, writeMinimalPdf } from "./page-extract/minimalPdf";
import { markupFileBytes } from "./pageExtract";
import { RangedPdfReader } from "./ranged-reader/rangedPdfReader";
import type { RangedReaderLimits } from "./ranged-reader/rangedReaderLimits";

/**
 * The page with index 5 is object 105, so a markup's /P 105 0 R points back to the page that lists
 * it.
 */
const PAGE = 100;

/** Pages numbered from 100 on; `annots` holds what each page lists, `objects` what that refers to. */
function drawing(pages: number, annots: Readonly<Record<number, string>>, objects: Readonly<Record<number, string>>) {
  // Numbers 1 to 5 and those from 100 on are taken, so the objects that a test passes must use
  // others. /Contents names object 9, which no test defines: extracts come out complete all the
  // same, because page content isn't taken over.
  const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R /PageLabels 3 0 R /Extra (kept) >>");
  const kids = Array.from({ length: pages }, (_, index) => PAGE + index);
  // The MediaBox stands on the tree node alone, so a page has the height 60 only if inheritance
  // works.
  file.object(2, `<< /Count ${pages} /Kids [${kids.map((num) => `${num} 0 R`).join(" ")}] /MediaBox [0 0 50 60] >>`);
  file.object(3, "<< /Kids [4 0 R] >>").object(4, "<< /Nums [0 << /S /r >>] >>").object(5, "<< /Producer (writer) >>");
  kids.forEach((num, index) => {
    file.object(num, `<< /Type /Page /Parent 2 0 R /Contents 9 0 R /Annots [${annots[index] ?? ""}] >>`);
  });
  for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
  return file.table([...file.offsets.keys()], "/Size 999 /Root 1 0 R /Info 5 0 R /ID [<01> <01>]").bytes();
}

/**
 * A missing reader or a null extract makes the test throw here, so the callers needn't check for
 * either.
 */
async function extract(
  bytes: Uint8Array,
  from: number,
  to: number,
  { limits, password }: { limits?: Partial<RangedReaderLimits>; password?: string } = {},
) {
  const reader = await RangedPdfReader.open(blobByteReader(bytesAsBlob(bytes)), limits, { password });
  const file = await reader!.markupFile({ from, to }, { catalogKeys: ["Extra", "PageLabels"] });
  // No password is given here, so the extract of a protected drawing must itself be unencrypted
  // for the reads that follow to work.
  const pdf = PdfObjects.open(file!.bytes);
  const catalog = pdf.dict(pdf.trailer?.entries.get("Root"))!;
  const kids = pdf.array(pdf.dict(catalog.entries.get("Pages"))?.entries.get("Kids"))!;
  return { file: file!, pdf, catalog, pages: kids.map((kid) => pdf.dict(kid)!) };
}

/**
 * The body is plain ASCII, one byte per space, so /Length is exact for each size.
 */
const stream = (size: number) => `<< /Length ${size} >>\nstream\n${" ".repeat(size)}\nendstream`;

/**
 * Page 5 mixes references with a dictionary written straight into /Annots, and its square and
 * popup refer to each other. Page 6 has an appearance of 5 MiB beside a small stream under a key
 * of its own.
 */
const MARKED = drawing(
  8,
  { 5: "10 0 R << /Subtype /Link /Contents (direct) >> 11 0 R", 6: "13 0 R" },
  {
    10: "<< /Subtype /Square /C [1 0 0] /Contents (first) /AP << /N 20 0 R >> /Popup 11 0 R /P 105 0 R >>",
    11: "<< /Subtype /Popup /Parent 10 0 R >>",
    13: "<< /Subtype /Stamp /AP << /N 21 0 R >> /Picture 22 0 R >>",
    20: stream(1024),
    21: stream(5_242_880),
    22: stream(7),
  },
);

test.each([
  ["a plain", MARKED, undefined],
  ["a protected", protectWithPasswords(MARKED, { openPassword: "open" }), "open"],
])("takes the markups of some pages out of %s file", async (_, bytes, password) => {
  // The end is excluded, so 5 to 7 takes the pages 5 and 6. Pages 0 to 4 are written as blank ones
  // to keep the page indexes, which makes 7 pages. The blank ones have no /Annots and the default
  // height of 792; the other two have the drawing's 60.
  const { file, pdf, catalog, pages } = await extract(bytes, 5, 7, { password });
  expect(file).toMatchObject({ pages: 7, annotations: 3, complete: true });
  const annotations = pages.map(({ entries }) => pdf.array(entries.get("Annots"))?.map((annot) => pdf.dict(annot)));
  expect(annotations.map((list) => list?.length)).toEqual([...Array(5).fill(undefined), 3, 1]);
  expect(pages.map(({ entries }) => pdf.array(entries.get("MediaBox"))?.[3])).toEqual([...Array(5).fill(792), 60, 60]);

  const [square, link] = annotations[5] as PdfDict[];
  const textOf = ({ entries }: PdfDict) => pdf.text(entries.get("Contents"));
  expect([textOf(square), textOf(link), pdf.text(catalog.entries.get("Extra"))]).toEqual(["first", "direct", "kept"]);
  expect(pdf.text(pdf.dict(pdf.trailer?.entries.get("Info"))?.entries.get("Producer"))).toBe("writer");
  // Appearances aren't fetched: an empty one says that there is one, and a very large one is left out.
  const appearance = (annotation: PdfDict) =>
    pdf.dict(pdf.dict(annotation.entries.get("AP"))?.entries.get("N"))?.entries.get("Length");
  // The square's appearance of 1024 bytes is replaced by a placeholder of length 0, while the
  // stamp's reference to its 5 MiB one leads to nothing. Neither makes the extract incomplete.
  expect([appearance(square), appearance(annotations[6]![0]!)]).toEqual([0, undefined]);
  expect(pdf.streamData(annotations[6]![0]!.entries.get("Picture"))?.length).toBe(7);
  // The labels hang one level below the catalogue's entry, so copying object 3 alone wouldn't do.
  // The two items are the page index 0 and its label dictionary.
  const labels = pdf.array(pdf.dict(catalog.entries.get("PageLabels"))?.entries.get("Kids"));
  expect(pdf.array(pdf.dict(labels?.[0])?.entries.get("Nums"))).toHaveLength(2);
});

// The first line has no /C and the first free text no /Contents, so their appearances come with
// the real lengths 99 and 98. The second line's is too large at 99,999 bytes, and the second free
// text already tells its text, so both get the empty placeholder.
test("takes appearances that alone tell a line's colour or a text, unless they are large", async () => {
  const marked = (entries: string, look: number) => `<< /Subtype ${entries} /AP << /N ${look} 0 R >> >>`;
  const markups = {
    10: marked("/Line", 20),
    11: marked("/Line", 21),
    12: marked("/FreeText /C [1 0 0]", 22),
    13: marked("/FreeText /Contents (told)", 23),
  };
  const looks = { 20: stream(99), 21: stream(99_999), 22: stream(98), 23: stream(97) };
  const bytes = drawing(1, { 0: "10 0 R 11 0 R 12 0 R 13 0 R" }, { ...markups, ...looks });
  const { pdf, pages } = await extract(bytes, 0, 1);
  const lengths = pdf.array(pages[0].entries.get("Annots"))!.map((markup) => {
    return pdf.dict(pdf.dict(pdf.dict(markup)?.entries.get("AP"))?.entries.get("N"))?.entries.get("Length");
  });
  expect(lengths).toEqual([99, 0, 98, 0]);
});

// Node 3 holds the indexes 0 and 1, node 5 the indexes 2 and 3, and page 15 is index 4 beside node
// 5. Each page's UserUnit is its object number, which shows that index 3 is object 14. The range
// may end past the last page: 9 gives no extra pages and no failure.
test("finds pages behind uneven subtrees", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Count 5 /Kids [3 0 R 4 0 R] >>");
  file.object(3, "<< /Count 2 /Kids [11 0 R 12 0 R] >>").object(4, "<< /Count 3 /Rotate 90 /Kids [5 0 R 15 0 R] >>");
  file.object(5, "<< /Count 2 /Kids [13 0 R 14 0 R] >>");
  for (const num of [11, 12, 13, 14, 15]) file.object(num, `<< /Type /Page /UserUnit ${num} >>`);
  const bytes = file.table([...file.offsets.keys()], "/Size 99 /Root 1 0 R").bytes();
  const { pages } = await extract(bytes, 3, 9);
  expect(pages.map(({ entries }) => entries.get("UserUnit"))).toEqual([undefined, undefined, undefined, 14, 15]);
  expect(pages[4].entries.get("Rotate")).toBe(90);
});

// The first kid is an empty node with a /Count of 0, while both pages stand under the second. An
// extract is still written, but it must not call itself complete.
test("doesn't answer for pages that it took for others", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Count 2 /Kids [3 0 R 4 0 R] >>");
  file.object(3, "<< /Count 0 /Kids [] >>").object(4, "<< /Count 2 /Kids [5 0 R 6 0 R] >>");
  for (const num of [5, 6]) file.object(num, "<< /Type /Page >>");
  const bytes = file.table([1, 2, 3, 4, 5, 6], "/Size 7 /Root 1 0 R").bytes();
  expect((await extract(bytes, 0, 2)).file.complete).toBe(false);
});

// A cut at the page limit still counts as complete: 32 of 40 pages come back, and only the page
// count tells. That is why markupFileBytes compares the count as well.
test.each([
  ["more pages than one file takes", {}, { pages: 32, complete: true }],
  ["a markup over its bytes", { maxBytesPerMarkup: 300 }, { annotations: 1, complete: false }],
  ["what a markup reaches over its bytes", { maxBytesPerMarkup: 700 }, { annotations: 2, complete: false }],
  ["more objects than one file takes", { maxMarkupObjects: 2 }, { complete: false }],
  ["more bytes than one file takes", { maxMarkupBytes: 2000 }, { complete: false }],
  ["more annotations than a page may have", { maxAnnotsPerPage: 1 }, { annotations: 1, complete: false }],
])("says whether anything is missing: %s", async (_, limits, expected) => {
  // The ink's text alone exceeds 300 bytes, so only the square is left. Under 700 bytes the ink
  // fits, but not together with the 400 bytes of its /Font stream: both annotations count, yet
  // something is missing.
  const objects = {
    10: `<< /Subtype /Ink /Contents (${"a".repeat(400)}) /Font 12 0 R >>`,
    11: "<< /Subtype /Square >>",
    12: stream(400),
  };
  // The square is listed first, so it is the one kept when a page may have a single annotation.
  const bytes = drawing(40, { 0: "11 0 R 10 0 R" }, objects);
  expect((await extract(bytes, 0, 40, { limits: { mergeGap: -1, ...limits } })).file).toMatchObject(expected);
});

test("misses what stands in an object stream that is too much to decode", async () => {
  const file = new TestFile().object(1, "<< /Pages 2 0 R >>").object(2, "<< /Count 1 /Kids [3 0 R] >>");
  file
    .object(3, "<< /Annots [4 0 R] >>")
    .object(4, "<< /Subtype /Stamp /Font 6 0 R >>")
    .objectStream(5, { 6: "(in it)" });
  // Type 1 rows give a plain object's byte offset. The row added for object 6 is of type 2: it
  // names the object stream 5 and the index 0 in it.
  const rows = [...file.offsets].map(([num, offset]): [number, number, number, number] => [num, 1, offset, 0]);
  // Taken before the cross-reference stream is appended, since this is the offset at which that
  // stream starts.
  const start = file.text.length;
  file.crossReferences(7, [...rows, [6, 2, 5, 0]], "/Size 8 /Root 1 0 R").end(start);
  expect((await extract(file.bytes(), 0, 1)).file.complete).toBe(true);
  expect((await extract(file.bytes(), 0, 1, { limits: { maxDecodedBytes: 1 } })).file.complete).toBe(false);
});

test("reads the markups of a file by ranges only when none is missing", async () => {
  const whole = Uint8Array.of(1);
  // The single byte can't be mistaken for a PDF, so a result that holds it must come from reading
  // the whole file.
  const readWhole = vi.fn(async () => whole);
  const ranged = await markupFileBytes(bytesAsBlob(MARKED), 8, readWhole);
  expect([ranged.ranged, readWhole.mock.calls.length]).toEqual([true, 0]);
  expect((await markupFileBytes(MARKED, 8, readWhole)).bytes).toBe(MARKED);

  // Object 77 doesn't exist, so one listed annotation can't be taken and the whole file is read.
  // Below, a count of 9 for a drawing of 8 pages has the same effect, though no markup is missing.
  const dangling = drawing(2, { 0: "10 0 R 77 0 R" }, { 10: "<< /Subtype /Square >>" });
  expect(await markupFileBytes(bytesAsBlob(dangling), 2, readWhole)).toEqual({ bytes: whole, ranged: false });
  expect(await markupFileBytes(bytesAsBlob(MARKED), 9, readWhole)).toEqual({ bytes: whole, ranged: false });
});

test("writes small files and reads lone values", () => {
  // The header line is 9 bytes long with its line break, so without objects the table starts at
  // offset 9.
  expect(latin1Text(writeMinimalPdf(new Map(), "/Size 1"))).toBe(
    "%PDF-1.7\nxref\n0 1\n0000000000 65535 f \ntrailer\n<< /Size 1 >>\nstartxref\n9\n%%EOF\n",
  );
  const text = "<< /Font [4 0 R] /P 5 0 R /AP << /N 6 0 R /D 7 0 R >> /N 8 0 R >>";
  const value = parseLoneValue(new TextEncoder().encode(text));
  const numbers: number[] = [];
  if (isDictValue(value)) collectReferences(value, numbers, 3);
  // Object 5 is skipped as the /P entry, and 6 as the normal appearance within /AP. The same key
  // /N outside /AP is followed, which gives 8.
  expect(numbers).toEqual([4, 7, 8]);
});

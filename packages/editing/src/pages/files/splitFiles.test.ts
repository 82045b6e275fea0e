/*
 * Splits small handmade PDFs and loads the parts again to check what each one keeps, loses or gets
 * renumbered. Most cases share one five-page drawing, whose objects are written so that links,
 * bookmarks, form fields and labels cross the borders between parts. The others build a document
 * of their own for labels, reading structure or named places. In the object tables a key is the
 * object number, so object 3 is page 0 and object 7 is page 4 of the drawing. Expected page
 * numbers count from 0, while labels and error sentences use what a reader sees.
 */
import { dictEntry, dictsEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { isSignedFile, loadPdf } from "../frame/loadAndSavePdf";
import { flattenOutline } from "../navigation/outlines/editing";
import { readOutline } from "../navigation/outlines/readOutline";
import { pageLabels } from "../sequence/labelTexts";
import { readLabelRanges } from "../sequence/pageLabels";
import { testPage, testPdf, testStream } from "../testPdfs";
import { type SplitPart, type SplitRequest, splitPdf } from "./splitFiles";
import { parseSplitRanges } from "./splitParts";

/**
 * The target is spliced in as raw PDF text, so a case can give an explicit place, a name or a page
 * number.
 */
const link = (target: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] ${target} >>`;

/** Five pages of the widths 10 to 50, with bookmarks on the second and the fourth. */
const DRAWING = testPdf(
  {
    3: testPage(
      `/Annots [${link("/Dest [5 0 R /XYZ 1 2 0]")} ${link("/Dest (two)")} ${link("/Dest [1 /Fit]")}]`,
      "0 0 10 9",
    ),
    4: testPage(`/Annots [${link("/Dest (gone)")} ${link("/Dest [7 0 R /Fit]")} 20 0 R]`, "0 0 20 9"),
    5: testPage("/Annots [21 0 R]", "0 0 30 9"),
    6: testPage("/Contents 9 0 R", "0 0 40 9"),
    7: testPage("", "0 0 50 9"),
    9: testStream(Array.from({ length: 3000 }, (_, index) => (index * 7919) % 10_007).join(" ")),
    10: "<< /First 11 0 R /Last 13 0 R >>",
    11: "<< /Title (CON) /Parent 10 0 R /Next 12 0 R /Dest (two) /First 14 0 R /Last 14 0 R >>",
    12: "<< /Title (Web) /Parent 10 0 R /Prev 11 0 R /Next 13 0 R /A << /S /URI /URI (https://a.example) >> >>",
    13: "<< /Title (con) /Parent 10 0 R /Prev 12 0 R /Dest [6 0 R /Fit] >>",
    14: "<< /Title (Below) /Parent 11 0 R /A << /S /URI /URI (https://b.example) >> >>",
    20: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /FT /Sig /T (s) /V 22 0 R >>",
    21: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /FT /Tx /T (t) >>",
    22: "<< /Type /Sig /ByteRange [0 1 2 3] >>",
  },
  `/Outlines 10 0 R /PageLabels << /Nums [0 << /S /r >>] >> /AcroForm << /SigFlags 3 /Fields [20 0 R 21 0 R] >>
  /Perms << /DocMDP 22 0 R >> /Lang (de) /Names << /Dests << /Names [(two) [4 0 R /Fit]] >> >>`,
);

/**
 * Joins the pages to a string such as "1 2", which keeps the expected tables on one line for each
 * part.
 */
const namesOf = (parts: readonly SplitPart[]) => parts.map(({ name, pages }) => [name, pages.join(" ")]);

// The first and third top-level bookmarks lead to pages 1 and 3, so the cuts give pages 0, 1-2 and
// 3-4. The web bookmark between them starts no part.
test("a part has what belongs to its pages", async () => {
  const parts = await splitPdf(DRAWING, { kind: "bookmarks" }, "plan");
  // The pages before the first bookmark have no title and get a numbered name. "CON" and "con"
  // both get an underscore, and as they differ only in case, the second also gets a number.
  expect(namesOf(parts)).toEqual([
    ["plan-part-01.pdf", "0"],
    ["_CON.pdf", "1 2"],
    ["_con (2).pdf", "3 4"],
  ]);
  // The second part holds the signature's widget, yet it must not count as signed, since the bytes
  // that were signed are no longer there.
  for (const { bytes } of parts) expect([faultsOf(bytes), await isSignedFile(bytes)]).toEqual(["", false]);
  const document = await loadPdf(parts[1].bytes);
  expect(document.getPages().map((page) => page.getWidth())).toEqual([20, 30]);
  // The source numbers its pages in small roman numerals from i, so pages 1 and 2 have to go on as
  // ii and iii rather than start again.
  expect(pageLabels(2, readLabelRanges(document))).toEqual(["ii", "iii"]);
  // Both fields have their widgets on pages 1 and 2: the emptied signature field and the text
  // field.
  expect([...dictsEntry(dictEntry(document.catalog, "AcroForm")!, "Fields")]).toHaveLength(2);
  expect(String(document.catalog)).toMatch(/\/Lang/);
  // "CON" now leads to place 0 of the part. "Below" and "Web" lead out of the document and so have
  // no page, and "con" is gone because page 3 is in the next part.
  const titles = flattenOutline((await readOutline(parts[1].bytes)).items).map(({ item }) => [
    item.title,
    item.dest?.page,
  ]);
  expect(titles).toEqual([
    ["CON", 0],
    ["Below", undefined],
    ["Web", undefined],
  ]);
  // "CON" leads to page 1, which isn't here. Its child "Below" goes with it although it leads to
  // the web, because a web bookmark stays only below a heading that stays.
  expect((await readOutline(parts[0].bytes)).items.map(({ title }) => title)).toEqual(["Web"]);
  const objects = (await loadPdf(parts[0].bytes)).context
    .enumerateIndirectObjects()
    .map(([, object]) => String(object));
  // Page 0 links to page 2, whose width is 30. Had the copy followed that link, the page and its
  // text field would be hidden in this file, so the raw objects are searched.
  expect(objects.filter((object) => /\(t\)|ByteRange|0 0 30 9/.test(object))).toEqual([]);
});

// Pages 0 and 1 are labelled 1 and 2, just their numbers, so each one becomes "1" in its own file.
// Page 2 has a real name, A-101, and must keep it.
test("pages that had just their numbers are counted anew in their part, also beside sheets with names", async () => {
  const labels = "/PageLabels << /Nums [0 << /S /D >> 2 << /S /D /P (A-) /St 101 >>] >>";
  const parts = await splitPdf(
    testPdf({ 3: testPage(), 4: testPage(), 5: testPage() }, labels),
    { kind: "pages", every: 1 },
    "x",
  );
  const ranges = await Promise.all(parts.map(async ({ bytes }) => readLabelRanges(await loadPdf(bytes))));
  expect(ranges.map((range) => pageLabels(1, range)[0])).toEqual(["1", "1", "A-101"]);
});

// Takes the second page, whose link belongs to a structure element, and checks that the tree keeps
// this element and loses the one of the first page.
test("a part can be read aloud as before, without what others say", async () => {
  const tagged = testPdf(
    {
      3: testPage("/StructParents 0"),
      4: testPage("/StructParents 1 /Annots [5 0 R]"),
      5: "<< /Type /Annot /Subtype /Link /Rect [0 0 1 1] /StructParent 2 /A << /S /URI /URI (https://a.example) >> >>",
      6: "<< /Type /StructTreeRoot /K 7 0 R /ParentTree << /Nums [0 [8 0 R] 1 [null 9 0 R] 2 9 0 R] >> /RoleMap << /X /P >> >>",
      7: "<< /S /Document /P 6 0 R /K [8 0 R 9 0 R] >>",
      8: "<< /S /P /P 7 0 R /Pg 3 0 R /K 0 /Alt (first) >>",
      9: "<< /S /Link /P 7 0 R /Pg 4 0 R /K [1 << /Type /OBJR /Obj 5 0 R >>] /Alt (second) /ID (x) >>",
    },
    "/StructTreeRoot 6 0 R",
  );
  const [, { bytes }] = await splitPdf(tagged, { kind: "pages", every: 1 }, "x");
  expect(faultsOf(bytes)).toBe("");
  const { catalog, context } = await loadPdf(bytes);
  const root = dictEntry(catalog, "StructTreeRoot")!;
  const texts = context.enumerateIndirectObjects().map(([, object]) => String(object).replace(/\s+/g, " "));
  // One match means that the element with "second" is there once, and that the alternative text of
  // the other page wasn't carried along.
  expect(texts.filter((text) => /first|second/.test(text))).toHaveLength(1);
  // The reference is looked up by content, because objects may get new numbers when they are
  // copied.
  const [link] = context.enumerateIndirectObjects().find(([, object]) => String(object).includes("second"))!;
  // The keys 1 and 2 stay as they were, matching the page's StructParents and the link's
  // StructParent. Key 0 belonged to the first page and is gone. The null also stays, since the
  // position in this array is the number of the marked content.
  expect(texts.join()).toContain(`/Nums [ 1 [ null ${link} ] 2 ${link} ]`);
  expect([...dictsEntry(root, "K")].map((element) => String(element.get(PDFName.of("K"))))).toEqual([`[ ${link} ]`]);
  expect(texts.join()).toMatch(/\/K \[ 1 << \/Type \/OBJR \/Obj \d+ 0 R >> \]/);
});

// The place "three" is written with page number 2, which a part of one page doesn't have. It has
// to become a reference to the copied page.
test("a named place that tells its page by a number leads to the same page", async () => {
  const named = testPdf(
    { 3: testPage(), 4: testPage(), 5: testPage(`/Annots [${link("/Dest (three)")} ${link("/Dest (one)")}]`) },
    "/Names << /Dests << /Names [(one) [0 /Fit] (three) [2 /Fit]] >> >>",
  );
  const [, , { bytes }] = await splitPdf(named, { kind: "pages", every: 1 }, "x");
  const document = await loadPdf(bytes);
  const [{ node, ref }] = document.getPages();
  // The link to "one" is taken away, as page 0 is in another part.
  expect([...dictsEntry(node, "Annots")].map((annotation) => String(annotation.get(PDFName.of("Dest"))))).toEqual([
    "(three)",
  ]);
  expect(String(dictEntry(document.catalog, "Names")?.lookup(PDFName.of("Dests"))).replace(/\s+/g, " ")).toBe(
    `<< /Names [ (three) [ ${ref} /Fit ] ] >>`,
  );
});

// Page 0 is in both groups, and its home is A because that comes first. Page 4 is in neither, so
// links to it can't be saved.
test("links to other parts lead to their files", async () => {
  const groups = [
    { name: "A", pages: [1, 0] },
    { name: "B", pages: [0, 3, 2] },
  ];
  const [first, second] = await splitPdf(DRAWING, { kind: "groups", groups, remoteLinks: true }, "plan");
  // In A, the link to page 2 becomes remote, while the missing name and the link to page 4 are
  // dropped. In B, both links of page 0 to page 1 lead to A's file.
  expect([faultsOf(first.bytes), first.links, second.links]).toEqual([
    ...["", { remote: 1, dropped: 2 }, { remote: 2, dropped: 0 }],
  ]);
  const document = await loadPdf(first.bytes);
  // Group A lists page 1 before page 0, so the links of the source's page 0 are on the second page
  // here.
  const links = [...dictsEntry(document.getPages()[1].node, "Annots")];
  const actions = links.map((annotation) => dictEntry(annotation, "A"));
  expect(actions.map((action) => action && nameEntry(action, "S"))).toEqual(["GoToR", null, null]);
  // Page 2 is the third page of B, hence place 2. The zoom 0 of the source comes out as null; both
  // tell a viewer to keep its zoom.
  expect(String(actions[0]?.get(PDFName.of("D")))).toBe("[ 2 /XYZ 1 2 null ]");
  // A page that was given by its number has another one here.
  expect(String(links[2].get(PDFName.of("Dest")))).toBe(`[ ${document.getPages()[0].ref} /Fit ]`);
});

test("parts are as large as the size allows", async () => {
  const single = (await splitPdf(DRAWING, { kind: "pages", every: 1 }, "x")).map(({ bytes }) => bytes.length);
  // Each of the first three pages fits alone with 600 bytes to spare, which the second run below
  // uses up. Page 3 has a long content stream and is to exceed the limit.
  const maxBytes = Math.max(...single.slice(0, 3)) + 600;
  const parts = await splitPdf(DRAWING, { kind: "size", maxBytes }, "x");
  expect(parts.flatMap(({ pages }) => pages)).toEqual([0, 1, 2, 3, 4]);
  // A page that is too large alone still becomes a part and is marked, so no page gets lost.
  expect(parts.filter(({ oversize }) => oversize).map(({ pages }) => pages)).toEqual([[3]]);
  expect(parts.every(({ bytes, oversize }) => oversize || bytes.length <= maxBytes)).toBe(true);
  // Fewer parts than pages shows that pages were put together; one part for each page would pass
  // the checks above.
  expect(parts.length).toBeLessThan(5);

  // Makes each file 600 bytes longer, so this run fails if sizes are compared before finishing.
  const finish = async ({ bytes }: { readonly bytes: Uint8Array }) => new Uint8Array(bytes.length + 600);
  const finished = await splitPdf(DRAWING, { kind: "size", maxBytes }, "x", { finish });
  expect(finished.every(({ bytes, oversize }) => oversize || bytes.length <= maxBytes)).toBe(true);
});

// Each request just misses a rule: 1.5 isn't whole, " ; " leaves no range after trimming, and 1023
// is one byte below the minimum. Page 5, counted from 0, is reported as page 6.
test.each<[SplitRequest, string]>([
  [{ kind: "pages", every: 1.5 }, "The number of pages must be a whole number of 1 or more."],
  [{ kind: "ranges", text: " ; " }, "Type the page ranges, for example 1-3, 4, 5-9."],
  [{ kind: "ranges", text: "1, 7" }, '"7" is not a page range in this document (it has 5 pages).'],
  [{ kind: "groups", groups: [{ name: "G", pages: [] }] }, 'The group "G" has no pages.'],
  [{ kind: "groups", groups: [{ name: "G", pages: [5] }] }, "Page 6 is not in this document (it has 5)."],
  [{ kind: "size", maxBytes: 1023 }, "The size must be at least 1 KB."],
])("the request %o is refused", async (request, sentence) => {
  await expect(splitPdf(DRAWING, request, "x")).rejects.toThrow(sentence);
});

test("typed ranges become parts", () => {
  // "b" is the label of page 1, and "3-" runs to the last page. Page 1 comes out twice, because
  // ranges may overlap.
  expect(parseSplitRanges("1-2; b, 3-", 4, ["a", "b"])).toEqual([[0, 1], [1], [2, 3]]);
});

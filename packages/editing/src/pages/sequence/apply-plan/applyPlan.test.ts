/*
 * Applies page plans to small files built in memory and checks that what hangs on the pages
 * follows them: links, bookmarks, labels, form fields, layers and tags. A plan comes from one of
 * the plan functions, applyPlan or extractFilePages turns it into new bytes, and these are loaded
 * again to be looked at. Pages are told apart by their widths, and linksOf gives the targets of
 * links as page indexes counted from 0. In the test files, objects 3, 4, 5 and so on are pages and
 * annotations that refer to each other by these numbers.
 */
import {
  dictEntry,
  dictsEntry,
  entryOf,
  nameEntry,
  numberEntry,
} from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, PDFName, textString } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { arrayEntry, nameOrText, textEntry } from "../../frame/dictionaryEntries";
import { isSignedFile, loadPdf } from "../../frame/loadAndSavePdf";
import { DestinationLookup, resolveDest } from "../../navigation/destinations/destination";
import { destinationPlace } from "../../navigation/destinations/remapLinks";
import { flattenOutline } from "../../navigation/outlines/editing";
import { readOutline } from "../../navigation/outlines/readOutline";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { pageLabels } from "../labelTexts";
import { readLabelRanges } from "../pageLabels";
import { planDelete, planInsertFrom, planMove, planReplace, planSubset } from "../pagePlan";
import { applyPlan, extractFilePages } from "./applyPlan";

/**
 * The target is either a /Dest entry or an /A action, written out by the caller.
 */
const link = (target: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] ${target} >>`;
const widths = async (bytes: Uint8Array) => (await loadPdf(bytes)).getPages().map((page) => page.getWidth());

/** For each page, the pages that its links lead to. */
async function linksOf(bytes: Uint8Array): Promise<(number | undefined)[][]> {
  // The result has one entry for each annotation, not only for links. A form field or a link to
  // another file gives undefined, so a list that gets shorter means an annotation was taken off
  // the page.
  const document = await loadPdf(bytes);
  const lookup = new DestinationLookup(document);
  return document.getPages().map(({ node }) => {
    const list = node.lookup(PDFName.of("Annots"));
    const links = list instanceof PDFArray ? list.asArray().map((_, index) => list.lookup(index, PDFDict)) : [];
    return links.map((annotation) => {
      // The place may be in the annotation itself or in its action, so the value is read from
      // whichever holds it.
      const place = destinationPlace(annotation);
      return place ? resolveDest(lookup, place.holder.lookup(PDFName.of(place.key)))?.page : undefined;
    });
  });
}

/** Three pages of the widths 10, 20 and 30 with links among them, bookmarks, labels and a form. */
const DRAWING = testPdf(
  {
    3: testPage(`/Annots [${link("/Dest [5 0 R /Fit]")} ${link("/Dest (two)")} 8 0 R]`, "0 0 10 9"),
    4: testPage(`/Contents 6 0 R /Annots [9 0 R ${link("/A << /S /GoToR /F (dir/Other.PDF) /D (b) >>")}]`, "0 0 20 9"),
    5: testPage("", "0 0 30 9"),
    6: testStream("0 0 5 5 re f"),
    7: "<< /First 10 0 R /Last 10 0 R >>",
    8: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /Parent 11 0 R /P 3 0 R >>",
    9: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /FT /Tx /T (two) /P 4 0 R >>",
    10: "<< /Title (Sheet 2) /Parent 7 0 R /Dest (two) >>",
    11: "<< /FT /Tx /T (one) /Kids [8 0 R] >>",
  },
  `/Outlines 7 0 R /PageLabels << /Nums [0 << /S /r >>] >> /AcroForm << /Fields [11 0 R 9 0 R] >>
  /Names << /Dests << /Names [(two) [4 0 R /Fit]] >> >>`,
);

test("links, bookmarks, labels and fields go with the pages or are gone", async () => {
  // Moving the first page to the end gives the old pages 2, 3, 1. Its links to the old pages 3 and
  // 2 now lead to the indexes 1 and 0, and its form field still gives undefined.
  const moved = await applyPlan(DRAWING, planMove(3, [0], 3));
  expect(faultsOf(moved.bytes)).toBe("");
  expect([await widths(moved.bytes), await linksOf(moved.bytes)]).toEqual([
    [20, 30, 10],
    [[undefined, undefined], [], [1, 0, undefined]],
  ]);
  // The labels were i, ii, iii and stay with their pages rather than being counted anew.
  expect(pageLabels(3, readLabelRanges(await loadPdf(moved.bytes)))).toEqual(["ii", "iii", "i"]);

  const { bytes } = await applyPlan(DRAWING, planDelete(3, [1]));
  expect(faultsOf(bytes)).toBe("");
  // Page 1 had three annotations. The link to the deleted page is gone, the one to the last page
  // now leads to index 1, and the field remains as undefined.
  expect(await linksOf(bytes)).toEqual([[1, undefined], []]);
  // Unlike a link, a bookmark stays when its page goes, but leads nowhere.
  expect((await readOutline(bytes)).items).toMatchObject([{ title: "Sheet 2", dest: null }]);
  const document = await loadPdf(bytes);
  // Exactly one reference may be left: field "one" is on page 1, while "two" went with its page.
  expect(String(dictEntry(document.catalog, "AcroForm")?.get(PDFName.of("Fields")))).toMatch(/^\[ \d+ 0 R \]$/);
  const objects = document.context.enumerateIndirectObjects().map(([, object]) => String(object));
  // Only the deleted page had content, so no object with /Contents may be left. This shows that
  // its objects are really out of the file and not just out of the page tree.
  expect(objects.filter((object) => /\/Contents|\/T \(two\)/.test(object))).toEqual([]);
});

test("what gives a page by its number leads to the same page after a move", async () => {
  // All three forms give the page as a number counted from 0 instead of a reference. The last one
  // counts the pages of another file, so it must not be touched by the move.
  const target = `${link("/Dest [2 /Fit]")} ${link("/A << /S /GoTo /D (one) >>")} ${link("/A << /S /GoToR /F (x) /D [2 /Fit] >>")}`;
  const numbered = testPdf(
    {
      3: testPage(`/Annots [${target}]`),
      4: testPage(),
      5: testPage(),
      7: "<< /First 8 0 R /Last 8 0 R >>",
      8: "<< /Title (Last) /Parent 7 0 R /Dest [2 /XYZ 0 0 0] >>",
    },
    "/Outlines 7 0 R /Names << /Dests << /Names [(one) [1 /Fit]] >> >> /OpenAction [0 /Fit]",
  );
  const { bytes } = await applyPlan(numbered, planMove(3, [2], 0));
  // The order is now old page 3, 1, 2. The number 2 meant the third page, now index 0, and the
  // name (one) meant the second, now index 2.
  expect(await linksOf(bytes)).toEqual([[], [0, 2, undefined], []]);
  expect((await readOutline(bytes)).items).toMatchObject([{ title: "Last", dest: { page: 0 } }]);
  const { catalog } = await loadPdf(bytes);
  // The number has become a reference to the page, which goes on being right whatever moves later.
  expect(String(catalog.lookup(PDFName.of("OpenAction")))).toMatch(/^\[ \d+ 0 R \/Fit \]$/);
});

test("what led to a page leads to the one that carries on in its place", async () => {
  // One new page replaces pages 2 and 3, and carries on for the first of them. So the link by the
  // name (two) leads to index 1, while the link to page 3 has nowhere to go and is removed.
  const { bytes } = await applyPlan(DRAWING, planReplace(3, [1, 2], 0, [0], true), [testPdf({ 3: testPage() })]);
  expect(await linksOf(bytes)).toEqual([[1, undefined], []]);
  expect((await readOutline(bytes)).items).toMatchObject([{ title: "Sheet 2", dest: { page: 1 } }]);
});

test("bookmarks show the same part of a plan on a half-size sheet that is stored turned", async () => {
  const views = ["/XYZ 10 20 2", "/FitR 10 20 30 60", "/XYZ null 20 0"];
  // The first two items point to objects 21 and 22 as their next, and the last one ends the chain.
  const items = views.map(
    (view, at) => `<< /Title (${at}) /Dest [3 0 R ${view}] ${at < 2 ? `/Next ${21 + at} 0 R` : ""} >>`,
  );
  const objects = Object.fromEntries(items.map((item, at) => [20 + at, item]));
  const file = testPdf({ 3: testPage(), ...objects }, "/Outlines << /First 20 0 R >>");
  // This matrix takes (x, y) to (100 - y / 2, x / 2): a quarter turn at half the size.
  const ways = new Map([[0, { way: [0, 0.5, -0.5, 0, 100, 0] }]] as const);
  const sources = [testPdf({ 3: testPage() })];
  const { bytes } = await applyPlan(file, planReplace(1, [0], 0, [0], true), sources, { ways });
  // The point (10, 20) becomes (90, 5), and the zoom doubles from 2 to 4 to make up for the half
  // size. The rectangle from (10, 20) to (30, 60) becomes (70, 5) to (90, 15). In the last view
  // one coordinate is unknown, and as the turn swaps the axes, both are given up.
  expect((await readOutline(bytes)).items.map(({ dest }) => dest)).toMatchObject([
    { left: 90, top: 5, zoom: 4 },
    { fit: "FitR", left: 70, bottom: 5, right: 90, top: 15 },
    { left: null, top: null },
  ]);
});

test("the words by which a deleted page is read aloud go with it", async () => {
  // The words stand twice in each element, as its text and in its attributes, so both places have
  // to be cleared when its page goes.
  const element = (page: number, text: string) =>
    `<< /S /P /Pg ${page} 0 R /ActualText (${text}) /A << /O /UserProperties /P [<< /V (${text}) >>] >> /K [0] >>`;
  const tags = `<< /S /Sect /T (both) /K [${element(3, "first")} << /S /Figure /Alt (map) /K ${element(4, "second")} >>] >>`;
  const file = testPdf({ 3: testPage(), 4: testPage() }, `/StructTreeRoot << /K ${tags} >>`);
  const { catalog } = await loadPdf((await applyPlan(file, planDelete(2, [1]))).bytes);
  const texts = String(catalog.lookup(PDFName.of("StructTreeRoot"))).match(/\(.*?\)/g);
  // The figure goes with its words (map), since its only child was on the deleted page. The
  // section stays because the first element is still in it.
  expect(texts).toEqual(["(both)", "(first)", "(first)"]);
});

test("what people put on a replaced page lies on the one that carries on in its place", async () => {
  // Used once as an object of its own and once written straight into the list, since both forms
  // occur in files. Its /P names the old page.
  const note = "<< /Type /Annot /Subtype /Text /NM (note) /Rect [0 0 9 9] /P 3 0 R >>";
  const marked = testPdf({
    3: testPage(`/Annots [5 0 R ${note} ${link("/A << /S /URI /URI (a:b) >>")}]`),
    4: testPage(),
    5: note,
  });
  // If the new page carries on, it takes over the two notes but not the link; if it doesn't,
  // nothing comes along.
  for (const [carries, count] of [
    [true, 2],
    [false, 0],
  ] as const) {
    const { bytes } = await applyPlan(marked, planReplace(2, [0], 0, [0], carries), [testPdf({ 3: testPage() })]);
    expect(faultsOf(bytes)).toBe("");
    const [page] = (await loadPdf(bytes)).getPages();
    const notes =
      page!.node
        .Annots()
        ?.asArray()
        .map((_, index) => page!.node.Annots()!.lookup(index, PDFDict)) ?? [];
    // The notes must name the new page as theirs, or they would still point to the one that is
    // gone.
    expect(notes.map((annotation) => `${annotation.get(PDFName.of("P"))}`)).toEqual(Array(count).fill(`${page!.ref}`));
  }
});

test("a file that is pinned to a replaced page stays where it shows on the new one", async () => {
  const pinned = "/Annots [<< /Type /Annot /Subtype /FileAttachment /Rect [10 20 30 40] >>]";
  // Takes (x, y) to (100 - y, x), a quarter turn at full size.
  const ways = new Map([[0, { way: [0, 1, -1, 0, 100, 0] }]] as const);
  const sources = [testPdf({ 3: testPage() })];
  const { bytes } = await applyPlan(testPdf({ 3: testPage(pinned) }), planReplace(1, [0], 0, [0], true), sources, {
    ways,
  });
  const [page] = (await loadPdf(bytes)).getPages();
  // The corners (10, 20) and (30, 40) land on (80, 10) and (60, 30). Written with the lower left
  // corner first, that is 60 10 80 30.
  expect(String(page!.node.Annots()!.lookup(0, PDFDict).get(PDFName.of("Rect")))).toBe("[ 60 10 80 30 ]");
});

test("a page that stands in the place of the page tree can be moved and dropped", async () => {
  // Object 2 is where the page tree is expected, but here it is a page itself. There is no node
  // whose list of pages could simply be changed.
  const damaged = testPdf({ 2: testPage("", "0 0 10 9") });
  const { bytes } = await applyPlan(damaged, planInsertFrom(1, 0, 0, [0]), [DRAWING]);
  expect(faultsOf(bytes)).toBe("");
  expect(await widths(bytes)).toEqual([10, 10]);
  // The page in the place of the tree is dropped here, and the second page of DRAWING, 20 wide, is
  // all that remains.
  expect(await widths((await applyPlan(damaged, planReplace(1, [0], 0, [1], false), [DRAWING])).bytes)).toEqual([20]);
});

test("a page that stands twice has its annotations once", async () => {
  // The first page is asked for twice and the second not at all.
  const { bytes, map } = await applyPlan(DRAWING, planSubset(3, [0, 0, 2]));
  expect(faultsOf(bytes)).toBe("");
  expect([await widths(bytes), await linksOf(bytes)]).toEqual([
    [10, 10, 30],
    [[2, undefined], [], []],
  ]);
  // An old page has one new place at most: the first page maps to its first copy, which also keeps
  // the annotations and links. The page that was left out maps to null.
  expect(map.oldToNew).toEqual([0, null, 2]);
});

/**
 * Made to overlap with DRAWING: it has a name (two) that leads elsewhere, and its pages are linked
 * with ones that won't be inserted. The signature field has one widget on the first page and one
 * on the third. The layer is switched off by default and on in the configuration for printing.
 */
const OTHER = testPdf(
  {
    3: testPage(`/Annots [${link("/Dest (b)")} ${link("/Dest [5 0 R /Fit]")} 8 0 R] /StructParents 0`, "0 0 40 9"),
    4: testPage(`/Annots [${link("/A << /S /GoToR /F (plan.pdf) /D [2 /Fit] >>")}]`, "0 0 50 9"),
    5: testPage("/Annots [9 0 R]", "0 0 60 9"),
    6: "<< /First 7 0 R /Last 7 0 R /Count 1 >>",
    7: "<< /Title (B) /Parent 6 0 R /Dest (b) >>",
    8: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /Parent 10 0 R >>",
    9: "<< /Type /Annot /Subtype /Widget /Rect [0 0 1 1] /Parent 10 0 R /TU (elsewhere) >>",
    10: "<< /FT /Sig /T (s) /Kids [8 0 R 9 0 R] /V 11 0 R >>",
    11: "<< /Type /Sig /ByteRange [0 1 2 3] >>",
    12: "<< /Type /OCG /Name (Grid) >>",
  },
  `/Outlines 6 0 R /Names << /Dests << /Names [(b) [4 0 R /FitH 3] (two) [3 0 R]] >> >>
  /OCProperties << /OCGs [12 0 R] /D << /OFF [12 0 R] >> /Configs [<< /Name (Print) /ON [12 0 R] >>] >>`,
);

test("pages of another file bring what belongs to them, and nothing else", async () => {
  // The pages are taken in the order given, second before first, and put in after page 1. The
  // names of both files are passed so that links between the files can be recognised.
  const { bytes, links } = await applyPlan(DRAWING, planInsertFrom(3, 1, 0, [1, 0]), [OTHER], {
    documentName: "Plan.pdf",
    sourceNames: ["Other.pdf"],
  });
  expect(faultsOf(bytes)).toBe("");
  expect(await widths(bytes)).toEqual([10, 50, 40, 20, 30]);
  // Links between the files become links within the document: page 50 asked for page 3 of
  // plan.pdf, now index 4, and page 20 asked for (b) in Other.PDF, now index 1. Neither the folder
  // nor the case of letters stands in the way. The link of page 40 to the third page of its file,
  // which wasn't inserted, is gone.
  expect(await linksOf(bytes)).toEqual([[4, 3, undefined], [4], [1, undefined], [undefined, 1], []]);
  // Only (b) comes over, which a link and a bookmark use. The name (two) is in both files but
  // isn't brought along, so nothing has to be renamed.
  expect(links).toEqual({ namesAdded: 1, namesRenamed: 0, outlineAdded: 1, outlineDropped: 0 });
  const rows = flattenOutline((await readOutline(bytes)).items);
  // The bookmark B stands one level below a new one called after the file, without its ending.
  expect(rows.map(({ item, depth }) => [item.title, item.dest?.page, depth])).toEqual([
    ["Sheet 2", 3, 0],
    ["Other", 1, 0],
    ["B", 1, 1],
  ]);
  // With null for the name there is no such heading, and B stands at the top level.
  const joined = await applyPlan(DRAWING, planInsertFrom(3, 1, 0, [1]), [OTHER], { sourceNames: [null] });
  expect((await readOutline(joined.bytes)).items.map(({ title }) => title)).toEqual(["Sheet 2", "B"]);
  // The signature was made for the other file, so its field may come along but not its value.
  expect(await isSignedFile(bytes)).toBe(false);
  const document = await loadPdf(bytes);
  const objects = document.context.enumerateIndirectObjects().map(([, object]) => String(object));
  // A reference left in an inserted page could drag in the rest of its file. Neither the widget on
  // the third page, nor that page, the signature or the link to the tags may turn up.
  expect(objects.filter((object) => /elsewhere|ByteRange|StructParents|0 0 60 9/.test(object))).toEqual([]);
  const layers = dictEntry(document.catalog, "OCProperties");
  // The backreference makes sure that the layer listed for display is the same one that is
  // switched off.
  expect(String(layers && dictEntry(layers, "D")).replace(/\s+/g, " ")).toMatch(
    /^<< \/Order \[ \[ <\w+> (\d+ 0 R) \] \] \/OFF \[ \1 \] >>$/,
  );
});

test("a copy of a page leads to the other pages of its drawing", async () => {
  // For each source, says which of its pages stand where in the document. Here the source is the
  // document itself, so each page is at its own place.
  const there = [
    new Map([
      [0, 0],
      [1, 1],
      [2, 2],
    ]),
  ];
  const { bytes } = await applyPlan(DRAWING, planInsertFrom(3, 0, 0, [0]), [DRAWING], { there });
  // The copy is now first, and its links lead to the old pages 3 and 2 at the indexes 3 and 2.
  // Without the map they would be dropped, as those pages weren't inserted with it.
  expect(await linksOf(bytes)).toEqual([[3, 2, undefined], [3, 2, undefined], [undefined, undefined], []]);
});

/** Two pages with fields, some of which are calculated, in a form that says how they look. */
const formSheet = (font: string, form: string) =>
  testPdf(
    {
      3: testPage("/Annots [4 0 R 5 0 R]"),
      4: "<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] /FT /Tx /T (name) /V (x) /DA (/Helv 5 Tf) >>",
      5: "<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] /Parent 6 0 R >>",
      6: "<< /FT /Tx /T (sum) /Kids [5 0 R 7 0 R] >>",
      7: "<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] /FT /Tx /T (elsewhere) /Parent 6 0 R >>",
      8: `<< /Type /Font /Subtype /Type1 /BaseFont /${font} >>`,
      9: testPage("/Annots [7 0 R]"),
    },
    `/AcroForm << /Fields [4 0 R 6 0 R] /CO [7 0 R 5 0 R] /DR << /Font << /Helv 8 0 R >> >> ${form} >>`,
  );

// The file is inserted into itself, so its fields need new names and its scripts must follow. SUM
// is changed where it names a field, but not as the name of the operation or within a message. VAT
// stays because the form has no such field, and order.price follows its parent, which becomes
// order_2.
test.each([
  [
    'AFSimple_Calculate("SUM", new Array ("SUM", "order.price", "VAT"));',
    '"SUM", new Array ("SUM_2", "order_2.price", "VAT")',
  ],
  ["AFSimple_Calculate('PRD', 'SUM, order.price')", "'PRD', 'SUM_2, order_2.price'"],
  ['app.alert("SUM, please"); getField("SUM").value', 'alert("SUM, please"); getField("SUM_2")'],
  ['event.value = this.getField("total").value * 1.2', 'getField("total_2").value * 1.2'],
])("the total of an inserted form goes on using its own fields: %s", async (script, expected) => {
  const widget = "/Type /Annot /Subtype /Widget /Rect [0 0 9 9] /FT /Tx";
  // The third entry gives the field by reference and not by name, so there is no text in it to
  // rename.
  const clear = "/A << /S /ResetForm /Fields [(SUM) (order.price) 4 0 R] >>";
  const lock = "/Lock << /Type /SigFieldLock /Action /Include /Fields [(SUM) (order.price)] >>";
  const form = (text: string) => {
    const action = `<< /S /JavaScript /JS ${text} >>`;
    return testPdf(
      {
        3: testPage("/Annots [4 0 R 5 0 R 6 0 R]"),
        4: `<< ${widget} /T (SUM) >>`,
        5: `<< ${widget} /T (order) >>`,
        6: `<< ${widget} /T (total) /AA << /C ${action} /V ${action} >> ${clear} ${lock} >>`,
      },
      "/AcroForm << /Fields [4 0 R 5 0 R 6 0 R] /CO [6 0 R] >>",
    );
  };
  // Written as hex, the script needs no escapes for its brackets and quotes.
  const file = form(`<${Buffer.from(script).toString("hex")}>`);
  const { bytes } = await applyPlan(file, planInsertFrom(1, 0, 0, [0]), [file]);
  // The three fields of the document come first and the inserted ones after them, so indexes 2 and
  // 5 are the two totals.
  const fields = [...dictsEntry(dictEntry((await loadPdf(bytes)).catalog, "AcroForm")!, "Fields")];
  for (const trigger of ["C", "V"]) {
    const scripts = [fields[2], fields[5]].map((field) =>
      textEntry(dictEntry(dictEntry(field, "AA")!, trigger)!, "JS"),
    );
    // The script of the document must stay exactly as it was; only the inserted copy is changed.
    expect(scripts).toEqual([script, expect.stringContaining(expected)]);
  }
  const named = (key: string) => arrayEntry(dictEntry(fields[5], key)!, "Fields")!.asArray().map(nameOrText);
  // The null is the reference, which has neither a name nor a text to read.
  expect([named("A"), named("Lock")]).toEqual([
    ["SUM_2", "order_2.price", null],
    ["SUM_2", "order_2.price"],
  ]);
});

test("fields of inserted pages are fields of the document and look as they did", async () => {
  // Both forms call their font Helv but mean different ones, and they also differ in size and
  // alignment. Whatever a field takes from its form would change if it were simply added to the
  // other.
  const own = formSheet("Helvetica", "/DA (/Helv 9 Tf) /Q 2");
  const other = formSheet("Courier", "/DA (/Helv 7 Tf) /NeedAppearances true");
  // Sums up what the form says, after checking that the file is sound. A setting of a field is
  // null if it isn't in the field itself but left to the form.
  const read = async (bytes: Uint8Array) => {
    expect(faultsOf(bytes)).toBe("");
    const form = dictEntry((await loadPdf(bytes)).catalog, "AcroForm")!;
    const fonts = dictEntry(dictEntry(form, "DR")!, "Font")!;
    return {
      fields: Array.from(dictsEntry(form, "Fields"), (field) =>
        ["T", "DA", "Q"].map((key) => textEntry(field, key) ?? numberEntry(field, key)),
      ),
      fonts: fonts.keys().map((name) => `${name}: ${nameEntry(fonts.lookup(name, PDFDict), "BaseFont")}`),
      drawn: Array.from(dictsEntry(form, "Fields"), (field) => dictEntry(field, "AP") !== null),
      calculated: [...dictsEntry(form, "CO")].length,
      defaults: ["DA", "Q", "NeedAppearances"].map((key) => String(entryOf(form, key))),
    };
  };
  const { bytes } = await applyPlan(own, planInsertFrom(2, 1, 0, [0]), [other]);
  // The inserted fields get written into them what their own form gave: font and size, and an
  // alignment of 0, because the document's 2 would now apply. The font is renamed to Helv_2. Three
  // fields are calculated: two of the document and the inserted one, as the other was on a page
  // that stayed behind.
  const joined = {
    fields: [
      ["name", "/Helv 5 Tf", null],
      ["sum", null, null],
      ["name_2", "/Helv_2 5 Tf", 0],
      ["sum_2", "/Helv_2 7 Tf", 0],
    ],
    fonts: ["/Helv: Helvetica", "/Helv_2: Courier"],
    // Those of the document don't ask for new looks, so the new ones that do have theirs.
    drawn: [false, false, true, false],
    calculated: 3,
    defaults: ["(/Helv 9 Tf)", "2", "undefined"],
  };
  expect(await read(bytes)).toEqual(joined);
  // A font that is there by now is used again.
  const twice = await read((await applyPlan(bytes, planInsertFrom(3, 2, 0, [0]), [other])).bytes);
  // The third insertion adds a field sum_3 but no Helv_3.
  expect([twice.fonts, twice.fields.at(-1)]).toEqual([joined.fonts, ["sum_3", "/Helv_2 7 Tf", 0]]);

  // Nor do forms agree that say the same of fonts that only share their name.
  const alike = formSheet("Courier", "/DA (/Helv 9 Tf) /Q 2");
  // The default text is the same in both forms, but Helv is Helvetica in one and Courier in the
  // other. So size and alignment are written into the field together with the new font name.
  const { fields } = await read((await applyPlan(own, planInsertFrom(2, 1, 0, [0]), [alike])).bytes);
  expect(fields.at(-1)).toEqual(["sum_2", "/Helv_2 9 Tf", 2]);

  // With both pages replaced, no field of the old form is left. The inserted form then takes over
  // with its own defaults, so no name needs a number and no setting has to be written into the
  // fields.
  const replaced = await read((await applyPlan(own, planReplace(2, [0, 1], 0, [0], true), [other])).bytes);
  expect(replaced).toEqual({
    fields: [
      ["name", "/Helv 5 Tf", null],
      ["sum", null, null],
    ],
    fonts: ["/Helv: Courier"],
    drawn: [false, false],
    calculated: 1,
    defaults: ["(/Helv 7 Tf)", "undefined", "true"],
  });
});

test("a form that doesn't list its fields keeps what it says for them", async () => {
  // The field is only on the page, and the form has no /Fields. An empty list must not be taken
  // for a form without fields.
  const own = testPdf(
    { 3: testPage("/Annots [4 0 R]"), 4: "<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] /FT /Btn /T (name) >>" },
    "/AcroForm << /DA (/Own 9 Tf) >>",
  );
  const other = formSheet("Courier", "/DA (/Helv 7 Tf) /NeedAppearances true");
  const { bytes } = await applyPlan(own, planInsertFrom(1, 1, 0, [0]), [other]);
  const form = dictEntry((await loadPdf(bytes)).catalog, "AcroForm")!;
  // The document's default stays and the request for new looks isn't taken over, since both would
  // change its unlisted field.
  expect([textEntry(form, "DA"), entryOf(form, "NeedAppearances")]).toEqual(["/Own 9 Tf", undefined]);
  // The unlisted field still counts when names are compared, so the inserted one becomes name_2.
  // It isn't added to the list itself.
  expect(Array.from(dictsEntry(form, "Fields"), (field) => textEntry(field, "T"))).toEqual(["name_2", "sum"]);
});

test("the layers of a replaced page go, where nothing else uses them", async () => {
  const sheet = (layers: string) => testPage(`/Resources << /Properties << ${layers} >> >>`);
  const layer = (name: string) => `<< /Type /OCG /Name (${name}) >>`;
  // A nested list holds the layers below the one before it. So layer 9 stands above the shared
  // layer 5, and layer 8 is alone under a heading of its own.
  const order = "[6 0 R [5 0 R] 7 0 R [(Inserted file 1) 8 0 R] 9 0 R [5 0 R]]";
  const note = `<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /OC 10 0 R >>`;
  // The first page uses layers 5, 7, 8, 9 and 10, the second only 5, and nothing uses 6.
  const file = testPdf(
    {
      3: testPage(`/Annots [${note}] /Resources << /Properties << /A 5 0 R /B 7 0 R /C 8 0 R /D 9 0 R /E 10 0 R >> >>`),
      4: sheet("/A 5 0 R"),
      5: layer("shared"),
      6: layer("for later"),
      7: layer("old"),
      8: layer("inserted"),
      9: layer("above the shared one"),
      10: layer("of the note"),
    },
    `/OCProperties << /OCGs [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 10 0 R] /D << /OFF [7 0 R 5 0 R] /Order ${order} >> >>`,
  );
  const namesAfter = async (plan: Parameters<typeof applyPlan>[1], sources?: Uint8Array[]) => {
    const { bytes } = await applyPlan(file, plan, sources);
    expect(faultsOf(bytes)).toBe("");
    const properties = dictEntry((await loadPdf(bytes)).catalog, "OCProperties")!;
    // The heading has to go along with the only layer under it.
    expect(String(properties).includes("Inserted file 1")).toBe(false);
    return Array.from(dictsEntry(properties, "OCGs"), (group) => textEntry(group, "Name"));
  };
  // The first is used by the second page. The next was used by no page before, so replacing one
  // gives no reason to drop it. The last was used by the replaced page alone, but the shared layer
  // stands below it in the order.
  const stay = ["shared", "for later", "above the shared one"];
  const plain = [testPdf({ 3: testPage() })];
  // The page has no resources of its own and takes them from the page tree, so its layer is found
  // only by looking there too.
  const inherited = testPdf(
    {
      2: "<< /Type /Pages /Kids [3 0 R] /Count 1 /Resources << /Properties << /A 5 0 R >> >> >>",
      3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] >>",
      5: layer("old"),
    },
    "/OCProperties << /OCGs [5 0 R] /D << >> >>",
  );
  const { bytes: revised } = await applyPlan(inherited, planReplace(1, [0], 0, [0], false), plain);
  // The layer goes even though the node of the page tree that named it isn't a page that was
  // replaced.
  expect([...dictsEntry(dictEntry((await loadPdf(revised)).catalog, "OCProperties")!, "OCGs")]).toEqual([]);
  expect(await namesAfter(planReplace(2, [0], 0, [0], false), plain)).toEqual(stay);
  // Here the note is carried over to the new page, and its layer has to stay with it.
  expect(await namesAfter(planReplace(2, [0], 0, [0], true), plain)).toEqual([...stay, "of the note"]);
});

test("sheets of another file bring their labels, and their layers stand under its name", async () => {
  const layers = "/OCProperties << /OCGs [5 0 R] /D << >> >>";
  // Counting starts at 103, so the second page, which is the one inserted, is S-104.
  const late = testPdf(
    { 3: testPage(), 4: testPage(), 5: "<< /Type /OCG /Name (Steel) >>" },
    `/PageLabels << /Nums [0 << /S /D /P (S-) /St 103 >>] >> ${layers}`,
  );
  const options = { sourceNames: ["late.PDF"] };
  // The numerals of the first file go on with ii after the inserted sheet, as labels stay with
  // their pages. The second file has no labels, so its last page is simply called by its new
  // place, 3.
  for (const [file, labels] of [
    [DRAWING, ["i", "S-104", "ii", "iii"]],
    [testPdf({ 3: testPage(), 4: testPage() }), ["1", "S-104", "3"]],
  ] as const) {
    // One of the labels belongs to the inserted page, so the document itself has one page fewer.
    const count = labels.length - 1;
    const document = await loadPdf((await applyPlan(file, planInsertFrom(count, 1, 0, [1]), [late], options)).bytes);
    expect(pageLabels(labels.length, readLabelRanges(document))).toEqual(labels);
    // The heading is the name of the source without its ending, which is in capitals here.
    expect(String(dictEntry(document.catalog, "OCProperties"))).toContain(`/Order [ [ ${textString("late")} `);
  }
});

test("configurations of layers keep names of their own", async () => {
  // Layers are off unless listed as on, and the one configuration has a name that will clash with
  // itself when the file is inserted into itself.
  const layers = "/OCProperties << /OCGs [4 0 R] /D << /BaseState /OFF >> /Configs [<< /Name (Print) >>] >>";
  const file = testPdf({ 3: testPage(), 4: "<< /Type /OCG /Name (A) >>" }, layers);
  // No name is given for the source, so a numbered one is used to tell the configurations apart.
  const { bytes } = await applyPlan(file, planInsertFrom(1, 1, 0, [0]), [file]);
  const properties = dictEntry((await loadPdf(bytes)).catalog, "OCProperties")!;
  const configs = properties.lookup(PDFName.of("Configs"), PDFArray);
  expect([0, 1].map((index) => textEntry(configs.lookup(index, PDFDict), "Name"))).toEqual([
    "Print",
    "Print (Inserted file 1)",
  ]);
  // Both files have their layers off from the start, so the inserted one needs no entry to switch
  // it on or off.
  expect(String(dictEntry(properties, "D"))).not.toContain("/ON [");
});

test("extracted pages are a file without the signatures of the old one", async () => {
  // The signature is reached in two ways, through the field on the page and through the
  // permissions in the catalog. Both have to be cut, or the extract would pass for a signed file.
  const signed = testPdf(
    {
      3: testPage("/Annots [5 0 R]"),
      4: testPage(),
      5: "<< /Subtype /Widget /FT /Sig /V 6 0 R >>",
      6: "<< /ByteRange [0 1] >>",
    },
    "/Perms << /DocMDP 6 0 R >> /AcroForm << /SigFlags 3 /Fields [5 0 R] >>",
  );
  const bytes = await extractFilePages(signed, [0]);
  expect([await isSignedFile(bytes), (await widths(bytes)).length]).toEqual([false, 1]);
  expect(String((await loadPdf(bytes)).catalog)).not.toMatch("Perms");
});

test("a plan that doesn't fit is refused", async () => {
  const [one, two] = [testPdf({ 3: testPage() }), testPdf({ 3: testPage(), 4: testPage() })];
  // Functions instead of promises, so that each call starts only when its refusal is awaited. Page
  // 2 of the plan is counted from 0, but the message counts from 1 and speaks of page 3. In the
  // last case the plan asks for source 1, where only source 0 is given.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => applyPlan(one, planSubset(5, [0])), "The plan was made for 5 pages but the document has 1."],
    [() => applyPlan(one, { oldCount: 1, slots: [] }), "A document needs at least one page."],
    [() => applyPlan(one, planInsertFrom(1, 0, 0, [2]), [two]), "The other file has no page 3 (it has 2)."],
    [() => applyPlan(one, planInsertFrom(1, 0, 1, [0]), [two]), "A file to insert pages from is missing."],
  ];
  for (const [refused, sentence] of refusals) await expect(refused()).rejects.toThrow(sentence);
});

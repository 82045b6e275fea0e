/*
 * Builds small PDFs as text, runs the destination and link functions on them and compares the
 * results, largely as serialised text. Object numbers 3, 4 and 5 are the pages with indexes 0, 1
 * and 2, which is how expected page numbers and references relate. Resolving, name trees, claimed
 * names, remapping and removal of dead links are tried in turn. Each test loads its own document,
 * because several of these functions change it in place.
 */
import { PDFDict, type PDFDocument, PDFName, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { severReferences } from "../../frame/collectGarbage";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf } from "../../testPdfs";
import { DestinationLookup, listWithView, resolveDest } from "./destination";
import { NameClaims } from "./nameClaims";
import { buildNameTree, flattenNameTree } from "./nameTree";
import { namedDestinationsOf, remapPageLinks, removeDeadLinks } from "./remapLinks";

const ref = (num: number) => PDFRef.of(num);
const text = (value: unknown) => String(value).replace(/\s+/g, " ");
const dests = (document: PDFDocument) =>
  text(document.catalog.lookup(PDFName.of("Names"), PDFDict).lookup(PDFName.of("Dests")));

const PAGES = { 3: testPage(), 4: testPage(), 5: testPage() };

// The zoom 0 of /XYZ comes back as null, and /FitR 1 2 3 4 gives left 1 and top 4, its first and
// last numbers. A view that isn't known, such as /toString, falls back to Fit.
test.each([
  ["[5 0 R /XYZ 10 700 0]", { page: 2, left: 10, top: 700, zoom: null, fit: "XYZ" }],
  ["[4 0 R /FitR 1 2 3 4]", { page: 1, left: 1, top: 4, zoom: null, fit: "FitR" }],
  ["[1 /FitH 9]", { page: 1, left: null, top: 9, zoom: null, fit: "FitH" }],
  ["<< /D [3 0 R /toString] >>", { page: 0, left: null, top: null, zoom: null, fit: "Fit" }],
  ["[3 0 R]", { page: 0, left: null, top: null, zoom: null, fit: "Fit" }],
  ["/c4", { page: 0, fit: "Fit" }],
  ["/c5", null],
  ["(both)", { page: 1 }],
  ["/both", { page: 0 }],
  ["[9 /Fit]", null],
  ["[null /Fit]", null],
  ["[]", null],
])("where %s leads", async (value, expected) => {
  // The chain tests how many names are followed: /c4 passes four names before it reaches the array
  // and still resolves, /c5 passes five and gives null.
  const names = "/Dests << /c1 [3 0 R] /c2 /c1 /c3 /c2 /c4 /c3 /c5 /c4 /both [3 0 R] >>";
  // The string appears twice in the tree, and the first entry, page index 1, has to win. The name
  // /both is looked up in the other place and gives index 0.
  const tree = "/Names << /Dests << /Kids [<< /Names [(both) [4 0 R] (both) [5 0 R]] >>] >> >>";
  const document = await loadPdf(testPdf(PAGES, `/Value ${value} ${names} ${tree}`));
  const found = resolveDest(new DestinationLookup(document), document.catalog.lookup(PDFName.of("Value")));
  if (expected) expect(found).toMatchObject(expected);
  else expect(found).toBeNull();
});

test("a name tree that is written again keeps its keys as they were, in the order of their bytes", async () => {
  const names = "/Names << /Dests << /Kids [6 0 R] >> >>";
  // Node 6 is its own kid, so reading must stop at a visited node and still count as whole. The
  // pair 7 4 is skipped, as a number is no key.
  const document = await loadPdf(
    testPdf({ ...PAGES, 6: "<< /Names [(b) 1 <FEFF0061> 2 (a) 3 7 4] /Kids [6 0 R] >>" }, names),
  );
  const root = document.context.lookup(ref(6), PDFDict);
  const { entries, isWhole } = flattenNameTree(root);
  expect([entries.map(({ name }) => name), isWhole]).toEqual([["b", "a", "a"], true]);
  // The UTF-16 key also reads as "a", yet it comes last: its first byte FE is greater than 61 and
  // 62.
  expect(text(buildNameTree(document.context, entries))).toBe("<< /Names [ (a) 3 (b) 1 <FEFF0061> 2 ] >>");
  expect(() => buildNameTree(document.context, [entries[0], entries[0]])).toThrow("the same key twice");
});

test("names from other files take none that is in use", async () => {
  const names = "/Dests << /sec [3 0 R /Fit] >> /Names << /Dests << /Names [(sec) [3 0 R /Fit]] >> >>";
  const document = await loadPdf(testPdf(PAGES, names));
  const claims = new NameClaims(document);
  const claim = (name: string, asName: boolean, page: number) =>
    text(claims.claim(0, name, asName, listWithView(document, ref(page), [])));
  // Both names already lead to page object 3, so the stored keys are given back and nothing is
  // added.
  expect([claim("sec", false, 3), claim("sec", true, 3)]).toEqual(["(sec)", "/sec"]);
  expect([claims.added, claims.renamed]).toEqual([0, 0]);
  // Claims are remembered by source, kind and name, not by destination. The first object would
  // answer "sec" of source 0 with the old key.
  const other = new NameClaims(document);
  // Here "sec" is taken by another page, so the claim moves on to "sec_2".
  const key = other.claim(0, "sec", false, listWithView(document, ref(4), []));
  other.claim(1, "Ü #1", true, listWithView(document, ref(4), []));
  expect([other.added, other.renamed]).toEqual([2, 1]);
  other.write();
  expect(dests(document)).toBe(`<< /Names [ (sec) [ 3 0 R /Fit ] ${key} [ 4 0 R /Fit ] ] >>`);
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  const lookup = new DestinationLookup(await loadPdf(saved));
  expect([lookup.names.names.get("Ü #1"), lookup.names.strings.get("sec_2")]).not.toContain(undefined);
});

const link = (target: string) => `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] ${target} >>`;

test("links go with their pages, whichever way they tell them", async () => {
  const shared = "/A 8 0 R";
  const links = [
    link("/Dest [4 0 R /FitH 5]"),
    link("/Dest (four)"),
    link("/Dest [5 0 R /Fit]"),
    link("/Dest /unknown"),
    link(shared),
    link(shared),
    link("/A << /S /URI /URI (https://a.example) >>"),
    link("/A << /S /GoToR /F (x.pdf) /D [0 /Fit] >>"),
    "<< /Subtype /Widget /A << /S /GoTo /D [5 0 R] >> >>",
  ];
  const names = "/Names << /Dests << /Names [(four) << /D [4 0 R /XYZ 1 2 3] >>] >> >>";
  const document = await loadPdf(
    testPdf(
      {
        ...PAGES,
        3: testPage(`/Annots [${links.join(" ")}] /AA << /O << /S /GoTo /D (four) >> /C << /S /GoTo /D (five) >> >>`),
        8: "<< /S /GoTo /D [4 0 R] >>",
      },
      names,
    ),
  );
  // This has to run before the remapping: it turns page references in the links into indexes, 4 0
  // R into 1, and remapping looks for those numbers.
  const named = namedDestinationsOf(document);
  const [page] = document.getPages();
  // The page is given twice on purpose. Remapping a link again would find a reference instead of a
  // number and take the link for dead.
  remapPageLinks(document, [page.node, page.node], {
    pageRef: (index) => (index === 1 ? ref(3) : undefined),
    named: (name) => named.get(name),
    remote: (file) => document.context.obj([file]),
  });
  expect(text(page.node.get(PDFName.of("AA")))).toBe("<< /O << /S /GoTo /D [ 3 0 R /XYZ 1 2 3 ] >> >>");
  const left = text(page.node.lookup(PDFName.of("Annots"))).split("/Rect [ 0 0 9 9 ] ");
  expect(left.slice(1).map((entry) => entry.split(/ >> (?:<<|\])/)[0])).toEqual([
    "/Dest [ 3 0 R /FitH 5 ]",
    "/Dest [ 3 0 R /XYZ 1 2 3 ]",
    "/A << /S /GoTo /D [ 3 0 R /Fit ] >>",
    "/A << /S /GoTo /D [ 3 0 R /Fit ] >>",
    "/A << /S /URI /URI (https://a.example) >>",
    expect.stringMatching("/S /GoTo /D"),
  ]);
  expect(left.at(-1)).toMatch(/Subtype \/Widget >> \]$/);
});

test("links to a page that is gone go too, but not those with an unknown name", async () => {
  const links = [link("/Dest [5 0 R /Fit]"), link("/Dest (gone)"), link("/Dest (unknown)"), link("/Dest [4 0 R]")];
  const names = "/Dests << /five [5 0 R /Fit] >> /Names << /Dests << /Names [(gone) /five] >> >>";
  const actions = "/AA << /O << /S /GoTo /D [5 0 R /Fit] >> /C << /S /GoTo /D [4 0 R /Fit] >> >>";
  const document = await loadPdf(testPdf({ ...PAGES, 3: testPage(`/Annots [${links.join(" ")}] ${actions}`) }, names));
  // A destination counts as dead when its first element looks up to null or nothing, so page 5
  // must be cut off first.
  severReferences(document, new Set([ref(5)]));
  removeDeadLinks(document);
  const left = text(document.getPages()[0].node.lookup(PDFName.of("Annots")));
  expect(left.match(/\/Dest (\(\w+\)|\[.*?\])/g)).toEqual(["/Dest (unknown)", "/Dest [ 4 0 R ]"]);
  // Many programs would go to the first page whenever this one is opened.
  expect(text(document.getPages()[0].node.get(PDFName.of("AA")))).toBe("<< /C << /S /GoTo /D [ 4 0 R /Fit ] >> >>");
});

/*
 * Tests the frame modules on small PDFs written out as text: loading and refusing files,
 * signatures, cutting links, garbage collection, page order, copying and paper sizes. testPdf
 * takes the objects by their numbers and, as its second argument, further entries of the catalog,
 * so numbers in the assertions refer to the objects written there. Several tests save the document
 * and load it again, in order to check what was written and not only what is in memory.
 */
import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFName,
  PDFRef,
  PDFStream,
  type PDFString,
} from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../testPdfs";
import { collectGarbage, severReferences } from "./collectGarbage";
import { literalString } from "./dictionaryEntries";
import { isSignedFile, loadPdf, loadPdfToChange, savePdf } from "./loadAndSavePdf";
import { ObjectCopier } from "./objectCopier";
import { matchPaperSize, validPageSize } from "./pageSizes";
import { blankPage, ensureContents, setPages } from "./pageTree";
import { emptySignatureFields, isSignedPdf } from "./signatures";

/**
 * The sets of dead references and the toBe checks compare by identity, which works because
 * PDFRef.of gives the same object for the same number.
 */
const ref = (num: number) => PDFRef.of(num);

test("a file that can't be changed is refused with a sentence", async () => {
  // One catalog without a page tree and one whose page tree is an empty dictionary. Together with
  // the empty file they must all end in the same kind of refusal.
  const catalogs = ["<< /Type /Catalog >>", "<< /Type /Catalog /Pages << >> >>"];
  for (const damaged of [new Uint8Array(), ...catalogs.map((catalog) => testPdf({ 1: catalog, 3: testPage() }))]) {
    await expect(loadPdf(damaged)).rejects.toMatchObject({
      code: "unreadable",
      message: expect.stringMatching(/^The PDF could not be read: ./),
    });
  }
  // Nodes 4 to 3003 each have the next one as their only kid, and the last leads to page 3004. The
  // tree is valid apart from its depth, so the refusal has to come from the nesting.
  const nodes = Array.from({ length: 3000 }, (_, depth) => 4 + depth);
  const deep = nodes.map((num) => [num, `<< /Type /Pages /Kids [${num + 1} 0 R] /Count 1 >>`]);
  const nested = testPdf({ 1: "<< /Type /Catalog /Pages 4 0 R >>", ...Object.fromEntries(deep), 3004: testPage() });
  await expect(loadPdf(nested)).rejects.toMatchObject({ message: expect.stringContaining("nested too deeply") });
  const encrypted = testPdf({ 3: testPage(), 4: "<< /Filter /Standard /V 1 /R 2 /P -4 >>" }, "", "/Encrypt 4 0 R");
  await expect(loadPdf(encrypted)).rejects.toMatchObject({ code: "encrypted" });
});

test("nothing new is made of a file that could only be read in part", async () => {
  const file = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R >>")
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .object(3, testPage("/Annots [5 0 R]"));
  // The object stream announces object 5 at offset 0 after a header of four bytes, but "]]]" can't
  // be parsed as an object. Page 3 names it as an annotation, so something the page uses is lost.
  file.stream(4, "/Type /ObjStm /N 1 /First 4", "5 0 ]]]");
  const start = file.text.length;
  // Each row is number, type, then two fields. Type 1 gives a byte offset, type 2 the object
  // stream and the index in it: object 5 is the first in stream 4. The last row is the
  // cross-reference stream itself.
  const stored = [1, 2, 3, 4].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  file.crossReferences(6, [...stored, [5, 2, 4, 0], [6, 1, start, 0]], "/Size 7 /Root 1 0 R").end(start);
  // Loading still succeeds; only saving and copying, which would make the loss permanent, are
  // refused.
  const document = await loadPdf(file.bytes());
  const refusal = { code: "unreadable", message: "The PDF is damaged, and parts of it would be lost." };
  await expect(savePdf(document)).rejects.toMatchObject(refusal);
  expect(() => new ObjectCopier(document, document, [0])).toThrow(refusal.message);
});

test("a field whose signature went tells of no signer, and those that nobody signed keep their look", async () => {
  const look = "/AP << /N 9 0 R >>";
  // Field 4 is signed and has widget 5, while 7 is an unsigned field and its own widget. Both
  // widgets share the appearance stream 9, so changing the look of 5 inside that stream would
  // change 7 as well.
  const document = await loadPdf(
    testPdf(
      {
        3: testPage("/Annots [5 0 R 7 0 R]"),
        4: "<< /FT /Sig /T (a) /Kids [5 0 R] /V 6 0 R >>",
        5: `<< /Subtype /Widget /Parent 4 0 R ${look} /QVSeal true /QVSealSheet (0a) /Rect [1 2 3 4] >>`,
        6: "<< /Type /Sig /ByteRange [0 1 2 3] >>",
        7: `<< /Subtype /Widget /FT /Sig /T (b) ${look} >>`,
        9: testStream("0 g"),
      },
      "/AcroForm << /Fields [4 0 R 7 0 R] >>",
    ),
  );
  // Only field 4 has a value, so 7 isn't counted.
  expect(emptySignatureFields(document)).toBe(1);
  const [field, signed, unsigned] = [4, 5, 7].map((num) => document.context.lookup(ref(num), PDFDict));
  // The value goes from the field, and the two QVSeal entries go from its widget; everything else
  // keeps its order.
  expect(field.keys().map(String)).toEqual(["/FT", "/T", "/Kids"]);
  expect(signed.keys().map(String)).toEqual(["/Subtype", "/Parent", "/AP", "/Rect"]);
  const contentsOf = (widget: PDFDict) =>
    widget.lookup(PDFName.of("AP"), PDFDict).lookup(PDFName.of("N"), PDFStream).getContentsString();
  expect([signed, unsigned].map(contentsOf)).toEqual(["", "0 g"]);
});

test("a signature is still found once our own save has packed it away", async () => {
  // The value stands on the kid 5 and not on the field 4 itself, so the search has to go below the
  // listed fields.
  const signed = testPdf(
    {
      3: testPage(),
      4: "<< /FT /Sig /T (a) /Kids [5 0 R] >>",
      5: "<< /Parent 4 0 R /V 6 0 R >>",
      6: "<< /ByteRange [0 1 2 3] >>",
    },
    "/AcroForm << /Fields [4 0 R] >>",
  );
  await expect(loadPdfToChange(signed)).rejects.toMatchObject({ code: "signed" });
  // The second argument lets a signed file through, which the line above shows is refused without
  // it.
  const packed = await savePdf(await loadPdfToChange(signed, true));
  // The check of the bare bytes no longer sees the signature in the packed file, whereas
  // isSignedFile still does. loadPdfToChange must therefore refuse the packed file too.
  expect(isSignedPdf(packed)).toBe(false);
  expect(await isSignedFile(packed)).toBe(true);
  await expect(loadPdfToChange(packed)).rejects.toMatchObject({ code: "signed" });
  expect(await isSignedFile(testPdf({ 3: testPage() }))).toBe(false);
});

test("a literal string survives its own brackets", async () => {
  // Holds what literalString has to escape: brackets that don't pair up, a backslash, a letter
  // beyond ASCII and a line feed. The closing bracket becomes \051, and é becomes its two UTF-8
  // bytes, \303\251.
  const address = "https://a.example/(x)\\y)?q=é\n";
  const document = await loadPdf(testPdf({ 3: testPage() }));
  document.catalog.set(PDFName.of("URI"), literalString(address));
  const read = (await loadPdf(await savePdf(document))).catalog.lookup(PDFName.of("URI")) as PDFString;
  expect(new TextDecoder().decode(read.asBytes())).toBe(address);
});

test("severed links leave the rest in its place", async () => {
  const document = await loadPdf(
    testPdf(
      {
        3: testPage("/Annots [5 0 R 6 0 R 7 0 R]"),
        4: testPage(),
        5: "<< /Dest [4 0 R /XYZ 0 0 null] /Popup 6 0 R >>",
        6: "<< >>",
        7: "<< >>",
        8: "[4 0 R /Fit]",
      },
      "/Names << /Dests << /Names [(a) 8 0 R (b) 6 0 R (c) 7 0 R] >> >>",
    ),
  );
  // Page 4 and annotation 6 go. A destination keeps its length with null in the page's place, a
  // plain list closes up, and a dictionary loses the entry, as /Popup does.
  severReferences(document, new Set([ref(4), ref(6)]));
  const page = document.context.lookup(ref(3), PDFDict);
  expect(String(page.get(PDFName.of("Annots")))).toBe("[ 5 0 R 7 0 R ]");
  expect(String(document.context.lookup(ref(5)))).toBe("<<\n/Dest [ null /XYZ 0 0 null ]\n>>");
  // The key (b) has to go with its value, or (c) would be read as the value of (b).
  expect(String(document.catalog.get(PDFName.of("Names")))).toContain("[ (a) 8 0 R (c) 7 0 R ]");
  expect(String(document.context.lookup(ref(8)))).toBe("[ null /Fit ]");
});

test("what a changed document no longer uses is deleted", async () => {
  // Objects 4 and 5 refer to each other, so they count as unused only because nothing leads to
  // them from outside once the catalog entry is gone.
  const document = await loadPdf(
    testPdf({ 3: testPage(), 4: "<< /First 5 0 R >>", 5: "<< /Parent 4 0 R >>" }, "/Outlines 4 0 R"),
  );
  expect(collectGarbage(document)).toBe(0);
  document.catalog.delete(PDFName.of("Outlines"));
  const font = await document.embedFont("Helvetica");
  expect(collectGarbage(document)).toBe(2);
  // The font has its number but is written only with the save. collectGarbage must not let the
  // counter fall back, or the next object would take that number.
  expect(document.context.nextRef()).not.toBe(font.ref);
});

test("pages are put in any order, and keep what they had from the page tree", async () => {
  // The right values can be found only by going down through Kids: 4 names page 3 as its parent,
  // and 6 names none at all.
  const bytes = testPdf({
    2: "<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R] /Resources << /Font << >> >> /Rotate 90 >>",
    3: testPage(),
    4: "<< /Type /Pages /Count 2 /Kids [5 0 R 6 0 R] /Parent 3 0 R /MediaBox [0 0 50 50] >>", // the wrong parent
    5: "<< /Type /Page /Parent 4 0 R /Rotate 0 >>",
    6: "<< /Type /Page >>",
  });
  const document = await loadPdf(bytes);
  setPages(document, [ref(6), blankPage(document, { width: 30, height: 40 }).ref, ref(3), ref(5)]);
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  const pages = (await loadPdf(saved)).getPages();
  // Page 6 takes its width from node 4 and its rotation from node 2, and page 5 keeps its own
  // rotation of 0. The blank page must not pick up the 90 degrees of the tree it is put into.
  expect(pages.map((page) => [page.getWidth(), page.getRotation().angle])).toEqual([
    [50, 90],
    [30, 0],
    [200, 90],
    [50, 0],
  ]);
  // After loading again this holds only if both pages refer to one shared object; two written
  // copies would be different ones.
  expect(pages[0].node.get(PDFName.of("Resources"))).toBe(pages[3].node.get(PDFName.of("Resources")));
});

test("a copied page brings what it shows and no other page", async () => {
  // Link 6 leads to page 4, so a copier that followed it would bring the text of that page along.
  const source = await loadPdf(
    testPdf({
      3: testPage("/Contents 5 0 R /Annots [6 0 R 7 0 R]"),
      4: testPage("/Contents 8 0 R"),
      5: testStream("0 0 9 9 re f"),
      6: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /P 3 0 R /Dest [4 0 R /Fit] >>",
      7: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /P 3 0 R /Dest [3 0 R /Fit] >>",
      8: testStream("(secret) Tj"),
    }),
  );
  const target = await PDFDocument.create({ updateMetadata: false });
  const copier = new ObjectCopier(source, target, [0]);
  const copy = copier.copyPage(0);
  // A second call gives the reference of the first copy, so a page isn't doubled.
  expect(copier.copyPage(0)).toBe(copy);
  expect(() => copier.copyPage(1)).toThrow("not among those to copy");
  setPages(target, [copy]);
  const annotations = target.getPages()[0].node.lookup(PDFName.of("Annots"), PDFArray);
  const [outside, inside] = [0, 1].map((index) => annotations.lookup(index, PDFDict));
  expect([outside, inside].map((link) => link.get(PDFName.of("P")))).toEqual([copy, copy]);
  expect([outside, inside].map((link) => String(link.get(PDFName.of("Dest"))))).toEqual([
    "[ null /Fit ]",
    `[ ${copy} /Fit ]`,
  ]);
  expect(collectGarbage(target)).toBe(0);
  // The catalog, the page tree, the page, its content and two annotations: nothing of page 4 is
  // there.
  expect(target.context.enumerateIndirectObjects()).toHaveLength(6);
});

test("a page without content can be drawn on another", async () => {
  const document = await loadPdf(testPdf({ 3: testPage(), 4: testPage() }));
  const [empty, sheet] = document.getPages();
  // Has to come before embedPage, since page 3 has no Contents entry to embed.
  ensureContents(empty.node);
  sheet.drawPage(await document.embedPage(empty));
  expect(faultsOf(await savePdf(document))).toBe("");
});

test("paper sizes are recognised as drawings use them", () => {
  const match = (width: number, height: number) => {
    const found = matchPaperSize(width, height);
    return found && `${found.size.label} ${found.orientation}`;
  };
  // A4 is about 595.28 by 841.89 points, so rounded sizes have to match as well.
  expect([match(595.3, 841.9), match(841.9, 595.3)]).toEqual(["A4 portrait", "A4 landscape"]);
  expect([match(612, 792), match(1224, 792), match(2, 2)]).toEqual(["ANSI A portrait", "ANSI B landscape", null]);
  // Both limits, 3 and 14,400, are still valid; 2.99 lies just below, and an infinite side is
  // refused.
  expect([validPageSize(3, 14_400), validPageSize(2.99, 100), validPageSize(100, Number.POSITIVE_INFINITY)]).toEqual([
    true,
    false,
    false,
  ]);
});

/*
 * Builds small PDF files in memory and checks which parts differencesBesideMarkups names for a
 * pair of them. The first test makes one kind of change per file, and the other two set a mere
 * rewriting, which must give an empty list, against a real change of the same thing.
 */
import { makeOutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import { writeOutline } from "@quorvel/editing/pages/navigation/outlines/writing";
import { cropFilePages } from "@quorvel/editing/pages/sequence/pageGeometry";
import { writeLabels } from "@quorvel/editing/pages/sequence/pageLabels";
import { PDFDocument, PDFName, PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { differencesBesideMarkups } from "./besideMarkups";

test("what differs besides the markups of a file is told, however it was written", async () => {
  const document = await PDFDocument.create();
  for (const text of ["a", "b"]) document.addPage([300, 200]).drawText(text);
  // These bytes stay as they are while the document goes on being changed below, so they serve as
  // the common base.
  const plain = await document.save();
  // A function, so that the two writings below start from items made separately: ids that differ
  // must not count as a change.
  const bookmarks = () => [makeOutlineItem("Sections", { page: 1, left: null, top: null, zoom: null, fit: "Fit" })];
  const bookmarked = await writeOutline(plain, bookmarks());
  const labelled = await writeLabels(plain, [{ start: 1, style: "decimal", prefix: "A-", first: 1 }]);
  const cropped = await cropFilePages(plain, [0], {
    kind: "margins",
    margins: { left: 9, right: 0, top: 0, bottom: 0 },
  });
  const { context } = document;
  document.getPage(0).node.addAnnot(context.register(context.obj({ Type: "Annot", Subtype: "Square" })));
  // Stored without object streams, the file is laid out in another way than the base, and still
  // only a markup is new.
  const marked = await document.save({ useObjectStreams: false });
  const link = { Type: "Annot", Subtype: "Link", Rect: [0, 0, 9, 9], Dest: [document.getPage(1).ref, "Fit"] };
  document.getPage(0).node.addAnnot(context.register(context.obj(link)));
  // The square is still in the document, yet only the link may be told.
  const linked = await document.save();
  const differences = [marked, linked, bookmarked, labelled, cropped].map((bytes) =>
    differencesBesideMarkups(plain, bytes),
  );
  expect(await Promise.all(differences)).toEqual([[], ["links"], ["bookmarks"], ["page labels"], ["pages"]]);
  expect(await differencesBesideMarkups(bookmarked, await writeOutline(bookmarked, bookmarks()))).toEqual([]);
});

test("a page has changed when it shows something else, not when another program stored it anew", async () => {
  const withText = async (text: string, isPacked: boolean) => {
    const document = await PDFDocument.create();
    const { context } = document;
    // The same operators, compressed or not: the stored bytes differ, so the comparison has to go
    // on to the joined content.
    const content = isPacked ? context.flateStream(text) : context.stream(text);
    document.addPage([300, 200]).node.set(PDFName.of("Contents"), context.register(content));
    return document.save();
  };
  const plain = await withText("0 0 104 9 re f", false);
  expect(await differencesBesideMarkups(plain, await withText("0 0 104 9 re f", true))).toEqual([]);
  // A rectangle 105 wide instead of 104 is enough to change the page.
  expect(await differencesBesideMarkups(plain, await withText("0 0 105 9 re f", false))).toEqual(["pages"]);
});

test("a scale has changed when a point stands for something else, not when it is written in another way", async () => {
  const withScale = async (scaleText: string, unit: string, factor: number, isTurned = false) => {
    const document = await PDFDocument.create();
    // The factor turns points into the unit: 8 ft to an inch of 72 points is 8 / 72 = 0.1111 ft a
    // point.
    const format = { U: PDFString.of(unit), C: factor };
    const measure = { Type: "Measure", R: PDFString.of(scaleText), X: [format], D: [{ ...format, C: 1 }] };
    const parts = [
      [0, 0, 300, 200],
      [10, 10, 90, 90],
    ].map((BBox) => ({ Type: "Viewport", BBox, Measure: measure }));
    // The order of the parts in the file must not matter, as scalesOf sorts what it reads of them.
    if (isTurned) parts.reverse();
    document.addPage([300, 200]).node.set(PDFName.of("VP"), document.context.obj(parts));
    return document.save();
  };
  const plain = await withScale("1 in = 8 ft", "ft", 0.11111);
  // 0.11111 and 0.111111 ft are both about 0.03387 m, the same in four digits; 0.055556 ft is half
  // of that.
  expect(await differencesBesideMarkups(plain, await withScale('1" = 8\'-0"', "ft", 0.111111, true))).toEqual([]);
  expect(await differencesBesideMarkups(plain, await withScale("1 in = 4 ft", "ft", 0.055556))).toEqual(["scales"]);
});

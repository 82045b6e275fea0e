/*
 * Checks the listing and the kept page state against small drawings written as content streams.
 * Ids count operations from 0, so the expected ones depend on each operator in the strings, and
 * adding one moves the ids behind it. Whether a read was reused is told by comparing item lists by
 * identity.
 */
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../../pages/testPdfs";
import { editablePageResources, pageByIndex } from "../../stream/pageContents";
import { testDrawing } from "../testDrawings";
import { listPageObjects, openPageObjects } from "./listPageObjects";
import { findObject, takePageState } from "./pageState";

test("texts and pictures are listed as they are drawn", async () => {
  // Counted from the first q at 0, Tf is 4, TJ is 7 and the lone space is 8.
  const document = await testDrawing(
    "q 2 0 0 2 10 10 cm 1 0 0 rg BT /F 10 Tf 3 Ts 5 5 Td [(A ) -500 (b)] TJ ( ) Tj 0 1 0 0 k 3 Tr (c) ' ET Q " +
      "q 20 0 0 10 50 50 cm BI /W 1 /H 1 /BPC 8 /CS /G ID x EI Q",
  );
  const [text, hidden, picture, ...others] = listPageObjects(document, 0);
  // The origin is 5, 5 raised by 3, then doubled and moved by 10: 20, 26. Three letters of 6 and
  // the shift of 5 make 23, doubled 46, so the text ends at 66.
  expect(text).toMatchObject({
    id: "t7",
    text: "A b",
    origin: { x: 20, y: 26 },
    bounds: { x1: 20, x2: 66 },
    fontName: "F",
    baseFont: "Courier",
    fontSize: 10,
    pageSize: 20,
    colour: { r: 255, g: 0, b: 0, a: 1 },
    standardFont: true,
    invisible: false,
    spaceGaps: 1,
  });
  // The shift of 500 thousandths at size 10 is 5, all of it on one space: 5 / 10.
  expect(text).toHaveProperty("spaceExtra", expect.closeTo(0.5));
  expect(hidden).toMatchObject({ text: "c", invisible: true, colour: { r: 255, g: 0, b: 255 } });
  expect(picture).toMatchObject({ kind: "image", inline: true, bounds: { x1: 50, y1: 50, x2: 70, y2: 60 } });
  expect(others).toEqual([]);
  // The lone space isn't listed, yet its operation can still be found by id.
  expect(findObject(takePageState(document, 0), "t8", "text").glyphs).toHaveLength(1);
  // Operation 4 sets the font and draws nothing, and the other id has no number.
  for (const id of ["t4", "t"]) {
    expect(() => findObject(takePageState(document, 0), id, "text")).toThrow(
      `content object ${id} is not on this page (the page changed; list it again)`,
    );
  }
});

test("words over a scan can be filled with nothing in place of being invisible", async () => {
  const states = "/ExtGState << /Clear << /ca 0 >> /Solid << /ca 1 >> >>";
  // The clear state hides filled text only, so the outlined word stays visible; b does too, as the
  // second state puts the opacity back.
  const content =
    "q /Clear gs BT /F 10 Tf (found) Tj 1 Tr (outlined) Tj ET Q BT /F 10 Tf (a) Tj /Clear gs /Solid gs (b) Tj ET";
  const document = await testDrawing(content, states);
  const texts = listPageObjects(document, 0).map((text) => "text" in text && [text.text, text.invisible]);
  expect(texts).toEqual([
    ["found", true],
    ["outlined", false],
    ["a", false],
    ["b", false],
  ]);
});

test("a page that was left is not read again until something changes", async () => {
  const document = await testDrawing("BT /F 10 Tf (a) Tj ET");
  const open = openPageObjects(document, 0);
  // Nothing was left yet, so this is a fresh read.
  expect(takePageState(document, 0).items).not.toBe(open.items);
  open.leave();
  expect(takePageState(document, 0).items).toBe(open.items);
  // Taking a page that was left also forgets it, so it serves one call.
  expect(takePageState(document, 0).items).not.toBe(open.items);
  open.leave();
  // The contents stay the same; the new resource category alone makes the key differ.
  editablePageResources(pageByIndex(document, 0)).set(PDFName.of("Pattern"), document.context.obj({}));
  expect(takePageState(document, 0).items).not.toBe(open.items);
});

test("letters of a font whose glyphs are content are as large as they are drawn", async () => {
  // The box is 50 high, from -10 to 40, and 0.24 times 50 is the expected 12.
  const shapes = "/FontMatrix [1 0 0 1 0 0] /FontBBox [0 -10 30 40] /CharProcs << >>";
  const codes = "/Encoding << /Differences [97 /a /b] >> /FirstChar 97 /Widths [25 25]";
  const page = testPage("/Contents 4 0 R /Resources << /Font << /T 5 0 R >> >>");
  const font = `<< /Type /Font /Subtype /Type3 ${shapes} ${codes} >>`;
  const content = testStream("BT /T 0.24 Tf 10 50 Td (ab) Tj ET");
  const document = await loadPdf(testPdf({ 3: page, 4: content, 5: font }));
  expect(listPageObjects(document, 0)).toMatchObject([{ text: "ab", fontSize: 0.24, pageSize: 12 }]);
});

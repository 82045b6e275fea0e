/*
 * Builds small PDFs in memory, runs them through buildPrintPdf and reads the result back, to check
 * which annotations, boxes and contents reach the printer. Annotations are counted per printed
 * page, while watermark and comment list are checked in the drawn content streams. The last test
 * works on raw pixels and needs no PDF. Most PDF tests share one drawing, so a change to it shifts
 * the expected numbers in several of them.
 */
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { annotationsOf } from "../../frame/pageTree";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { drawnContents } from "../testContent";
import type { CommentSummaryEntry } from "./commentSummary";
import { boxToFractions, inkBounds } from "./inkBounds";
import { printable } from "./printable";
import { buildPrintPdf } from "./printPdf";

/**
 * Two pages of 200 by 100 points. The first has a note, a link and a form field near its lower
 * left corner; the second is turned by 90 degrees and has no annotations.
 */
const DRAWING = testPdf({
  3: testPage("/Contents 6 0 R /Annots [7 0 R 8 0 R 9 0 R]"),
  4: testPage("/Rotate 90"),
  6: testStream("q 0 0 5 5 re f"),
  7: "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] >>",
  8: "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] >>",
  9: "<< /Type /Annot /Subtype /Widget /Rect [0 0 9 9] >>",
});

test("only what was asked for is printed", async () => {
  // Positions count in the print: with pages 1, 0, 0 this is the first of the two printings of
  // page 0.
  const clip = { position: 1, box: { x1: 50, y1: 50, x2: 900, y2: 60 } };
  const bytes = await buildPrintPdf(DRAWING, { pages: [1, 0, 0], annotations: "forms-only", clip });
  expect(faultsOf(bytes)).toBe("");
  const pages = (await loadPdf(bytes)).getPages();
  // The clipped printing loses its link and field, which lie outside the box, while the unclipped
  // one keeps both. The note is gone from each.
  expect(pages.map(({ node }) => annotationsOf(node).length)).toEqual([0, 0, 2]);
  // The right edge at 900 is cut to the page's 200, which leaves a width of 150.
  expect(pages[1].getCropBox()).toEqual({ x: 50, y: 50, width: 150, height: 10 });
  const all = await loadPdf(await buildPrintPdf(DRAWING, { pages: [0, 0], annotations: "all" }));
  expect(all.getPages().map(({ node }) => annotationsOf(node).length)).toEqual([3, 3]);
  // Position 1 exists in the drawing, but this print has only one page.
  const outside = buildPrintPdf(DRAWING, { pages: [0], annotations: "all", clip });
  await expect(outside).rejects.toThrow("The page to clip is not in the print.");
});

test("a printed part takes along no answers to notes beside it, no bookmarks and no attached files", async () => {
  const objects = {
    3: testPage("/Annots [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 10 0 R]"),
    5: "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /Contents (inside) /Popup 6 0 R >>",
    6: "<< /Type /Annot /Subtype /Popup /Rect [90 90 99 99] /Parent 5 0 R >>",
    7: "<< /Type /Annot /Subtype /Text /Rect [90 90 99 99] /Contents (answer inside) /IRT 5 0 R >>",
    8: "<< /Type /Annot /Subtype /Text /Rect [90 90 99 99] /Contents (beside) >>",
    9: "<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /Contents (answer beside) /IRT 8 0 R >>",
    10: "<< /Type /Annot /Subtype /Text /Rect [90 90 99 99] /Contents (grouped beside) /IRT 5 0 R /RT /Group >>",
    11: "<< /First 12 0 R /Last 12 0 R /Count 1 >>",
    12: "<< /Title (bookmark beside) /Parent 11 0 R >>",
    13: "<< /Type /Filespec /F (file beside) >>",
  };
  const drawing = testPdf(objects, "/Outlines 11 0 R /Names << /EmbeddedFiles << /Names [(a) 13 0 R] >> >>");
  const clip = { position: 0, box: { x1: 0, y1: 0, x2: 50, y2: 50 } };
  const document = await loadPdf(await buildPrintPdf(drawing, { pages: [0], annotations: "all", clip }));
  // The popup and the answer lie outside the part but stay, because they are judged by the note at
  // 5. The answer to the note beside goes although its own place is inside, and the grouped note
  // is judged by its own place.
  const left = annotationsOf(document.getPage(0).node).map((entry) => String(document.context.lookup(entry)));
  expect(left.map((annotation) => /\(.*\)|\/Popup/.exec(annotation)?.[0])).toEqual([
    "(inside)",
    "/Popup",
    "(answer inside)",
  ]);
  // Searches all the objects of the file, since a text that no page shows any more could still be
  // stored in it.
  expect(document.context.enumerateIndirectObjects().join()).not.toContain("beside");
});

test("a watermark runs up the diagonal that is seen", async () => {
  const watermark = { text: "“Copy”\n", size: 20 };
  const bytes = await buildPrintPdf(DRAWING, { pages: [0, 1], annotations: "all", watermark });
  expect(faultsOf(bytes)).toBe("");
  const [straight, turned] = await drawnContents(bytes);
  const angles = [straight, turned].map((content) => {
    // Takes the first two numbers of the page matrix and of the text matrix. Each pair is the
    // cosine and sine of a turn, and the sum of both turns is the angle on the unturned page.
    const [, a, b, cos, sin] = /gs (\S+) (\S+) .* cm .*rg (\S+) (\S+) .* \("Copy"\) Tj/s.exec(content) ?? [];
    const angle = (x: string, y: string) => (Math.atan2(Number(y), Number(x)) * 180) / Math.PI;
    return Math.round(angle(a, b) + angle(cos, sin));
  });
  // The turned page is twice as high as wide.
  expect(angles).toEqual([27, 63 + 90]);
  // A blank text must leave the page content exactly as it was.
  const blank = { text: " ", size: 20 };
  expect(
    (await drawnContents(await buildPrintPdf(DRAWING, { pages: [0], annotations: "all", watermark: blank })))[0],
  ).toBe("q 0 0 5 5 re f");
});

test("comments are listed behind the drawing", async () => {
  // Type and subject are alike and the status is empty, so the line must read just "Note".
  const comment = { page: "A-1", type: "Note", subject: "Note", status: "", author: "Ann", date: "1 May", replies: [] };
  const long: CommentSummaryEntry = { ...comment, text: "x".repeat(3000), page: "2" };
  const listed = async (summary: CommentSummaryEntry[]) =>
    (await drawnContents(await buildPrintPdf(DRAWING, { pages: [0], annotations: "all", summary }))).slice(1);
  const [one] = await listed([{ ...comment, text: "Check — “this”…" }]);
  for (const text of ["Comments", "1 comment", "Page A-1", "Note", "Ann  1 May", 'Check - "this"...']) {
    expect(one).toContain(`(${text}) Tj`);
  }
  const pages = await listed(Array.from({ length: 9 }, () => long));
  expect(pages.length).toBeGreaterThan(1);
  // 9 texts of 3000 letters: none may be lost where words are cut or pages end.
  expect(pages.join("").match(/x/g)).toHaveLength(27_000);
  expect(printable("a\u00a0b\t−Ω\n")).toBe("a b -Ω\n");
});

test("the drawn part of a picture", () => {
  const pixels = new Uint8Array(4 * 20 * 10).fill(255);
  expect(inkBounds(pixels, 20, 10)).toBeNull();
  // Column 5 of row 3, with green just under the threshold of 245.
  pixels.set([255, 244, 255, 255], 4 * (3 * 20 + 5));
  pixels.set([0, 0, 0, 7], 0); // too transparent to be seen
  pixels.set([245, 245, 245, 255], 4);
  expect(inkBounds(pixels, 20, 10)).toEqual({ left: 5, top: 3, right: 6, bottom: 4 });
  // 10 / 20 + 0.1 gives 0.6 on the right and 5 / 10 - 0.1 gives 0.4 at the top; the other two
  // would leave the picture and are held at 0 and 1.
  expect(boxToFractions({ left: 0, top: 5, right: 10, bottom: 10 }, 20, 10, 0.1)).toEqual({
    ...{ left: 0, top: 0.4, right: 0.6, bottom: 1 },
  });
});

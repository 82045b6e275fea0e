/*
 * Checks the queries on small documents and hand-made paths, with glyph places worked out by hand.
 */
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import type { PathObject } from "../objects/page-objects/pageObject";
import { glyphsInRects, pageGlyphQuads, pathsInsideRect } from "./pageQueries";

test("finds the text of a page inside its forms, and of forms that draw themselves", async () => {
  const form = (content: string, form: number) =>
    testStream(content, `/Subtype /Form /Matrix [1 0 0 1 10 0] /Resources << /XObject << /X ${form} 0 R >> >>`);
  const page = (form: number) => testPage(`/Contents 9 0 R /Resources << /XObject << /X ${form} 0 R >> >>`);
  const document = await loadPdf(
    testPdf({
      3: page(5),
      4: page(7),
      5: form("/X Do", 6),
      6: form("BT /F 10 Tf (A) Tj ET", 6),
      7: form("BT /F 10 Tf (A) Tj ET /X Do", 7),
      9: testStream("2 0 0 2 0 0 cm /X Do"),
    }),
  );
  // Each form moves its content by 10, so the glyph starts at 20, and the page's doubling puts it
  // at 40. Its box from 20 to 25 and from -2 to 8 becomes 40 to 50 and -4 to 16.
  expect(pageGlyphQuads(document, 0)).toEqual([quadFromRect(rectFromCoords(40, -4, 50, 16))]);
  // The form draws itself without end. Reading stops at depth 12, and each depth from 1 on gives
  // one glyph.
  expect(pageGlyphQuads(document, 1)).toHaveLength(12);
});

test("areas without a size cover nothing; paths inside a box are counted up to a limit", () => {
  const box = rectFromCoords(0, 0, 10, 10);
  // The area runs from x 5 to x 5, so it is dropped although it crosses the glyph.
  expect(glyphsInRects([quadFromRect(box)], [rectFromCoords(5, 0, 5, 10)])).toEqual([]);
  const path = (x2: number, tile = {}) => ({ bounds: rectFromCoords(0, 0, x2, 10), ...tile }) as PathObject;
  const paths = [path(10), path(11), path(9, { tile: {} }), path(5), path(6)];
  // The second path sticks out by 1 and the third belongs to a pattern.
  expect(pathsInsideRect(paths, box)).toEqual([paths[0], paths[3], paths[4]]);
  expect(pathsInsideRect(paths, box, 2)).toHaveLength(2);
});

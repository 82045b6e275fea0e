/*
 * Checks which annotations go with a redaction, first by giving `annotationUnderRedaction` bare
 * boxes, then by running `removeAnnotationsUnderAreas` on small documents built in place. The
 * document tests judge by the returned count, and one also reads the page's list and the form's
 * fields back to see what is left.
 */
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import { pageByIndex } from "../stream/pageContents";
import { annotationUnderRedaction, type JudgedAnnotation, removeAnnotationsUnderAreas } from "./annotationsUnderAreas";

type Coords = readonly [number, number, number, number];

// The cases sit close to the thresholds of a 10 by 10 box. [10, 0, 20, 10] only touches a link's
// edge, which is no overlap. [1, 1, 9, 9] covers 64 of 100 but lies inside the box, so the
// annotation stays. [-1, 0, 6, 10] covers 60 and removes it, while [-1, 0, 5, 10] covers exactly
// half and does not. The pair of areas adds up to 30 + 30.
test.each<[JudgedAnnotation["kind"], Coords[], boolean]>([
  ["link", [[9, 0, 20, 10]], true],
  ["link", [[10, 0, 20, 10]], false],
  ["redact", [[-5, -5, 20, 20]], false],
  ["other", [[0, 0, 10, 10]], true],
  ["other", [[1, 1, 9, 9]], false],
  ["note", [[4, 4, 6, 6]], true],
  ["note", [[0, 0, 4, 10]], false],
  ["other", [[-1, 0, 6, 10]], true],
  ["other", [[-1, 0, 5, 10]], false],
  [
    "other",
    [
      [-1, 0, 3, 11],
      [7, 0, 11, 11],
    ],
    true,
  ],
  ["textMarkup", [[-1, 0, 2, 10]], true],
])("an annotation of the kind %s under %j goes: %s", (kind, areas, isRemoved) => {
  const box = rectFromCoords(0, 0, 10, 10);
  // The centre is at (1, 5). The text markup's area covers just 20 of 100, so that case depends on
  // this glyph lying in the box.
  const glyph = quadFromRect(rectFromCoords(0, 0, 2, 10));
  const rects = areas.map((coords) => rectFromCoords(...coords));
  expect(annotationUnderRedaction({ kind, box }, rects, [glyph])).toBe(isRemoved);
});

test("fields lose their widgets, and go with the last one", async () => {
  const widget = (parent: number, x: number) =>
    `<< /Subtype /Widget /Parent ${parent} 0 R /Rect [${x} 0 ${x + 5} 5] >>`;
  const document = await loadPdf(
    testPdf(
      {
        3: testPage("/Annots [5 0 R 6 0 R 7 0 R 9 0 R 10 0 R]"),
        5: widget(8, 0),
        6: widget(8, 50),
        7: widget(11, 0),
        8: "<< /T (two) /Kids [5 0 R 6 0 R] >>",
        9: "<< /Subtype /Popup /Parent 10 0 R >>",
        10: "<< /Subtype /Link /Rect [0 0 5 5] /Popup 9 0 R >>",
        11: "<< /T (one) /Kids [7 0 R] >>",
      },
      "/AcroForm << /Fields [8 0 R 11 0 R] >>",
    ),
  );
  const page = pageByIndex(document, 0);
  // Widgets 5 and 7, link 10 and its popup 9 make four. Field 11 goes as well but is not counted,
  // and field 8 stays because widget 6 lies outside the area.
  expect(removeAnnotationsUnderAreas(document, page, [rectFromCoords(0, 0, 20, 20)]).count).toBe(4);
  expect(String(lookupEntry(page, "Annots"))).toBe("[ 6 0 R ]");
  const form = lookupEntry(document.catalog, "AcroForm") as PDFDict;
  expect(String(lookupEntry(form, "Fields"))).toBe("[ 8 0 R ]");
});

test("an annotation whose forms draw one another without end goes if it lies under an area", async () => {
  const form = (next: number, content: string) =>
    testStream(content, `/Subtype /Form /BBox [0 0 90 90] /Resources << /XObject << /X ${next} 0 R >> >>`);
  // Forms 10 to 19 each draw the next one ten times, so following every draw would reach form 20
  // ten billion times.
  const levels = Object.fromEntries(
    Array.from({ length: 10 }, (_, level) => [10 + level, form(11 + level, "/X Do ".repeat(10))]),
  );
  const stamp = "<< /Subtype /Stamp /Rect [0 0 90 90] /AP << /N 10 0 R >> >>";
  const document = await loadPdf(testPdf({ 3: testPage("/Annots [5 0 R]"), 5: stamp, ...levels, 20: form(21, "") }));
  const page = pageByIndex(document, 0);
  // Nothing is removed here, so the same page serves for the second call. That area covers 64 of
  // 8100 and lies inside the stamp, so its removal comes from looking into the drawing.
  expect(removeAnnotationsUnderAreas(document, page, [rectFromCoords(100, 0, 109, 9)]).count).toBe(0);
  expect(removeAnnotationsUnderAreas(document, page, [rectFromCoords(1, 1, 9, 9)]).count).toBe(1);
});

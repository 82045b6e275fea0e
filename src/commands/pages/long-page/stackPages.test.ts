/*
 * Checks stacking on small files built in memory: form fields, geographic maps and the limit on
 * length. The expected numbers follow from the layout, in which the first sheet is on top and a
 * narrower one is centred below it. Results are read back from the changed document, and the form
 * test also saves it to look for faults in the file.
 */
import { readGeoMeasures } from "@quorvel/annotations/pdf/page-measures/geoMeasures";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { arrayEntry } from "@quorvel/editing/pages/frame/dictionaryEntries";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { GeoRegion } from "@quorvel/measure/geo/regions/geoRegion";
import { PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { keepLongPage } from "./longPageFile";
import { stackPages } from "./stackPages";

/** A field that stands on two sheets, the second of them cut and turned, and one on the third. */
const FORM = testPdf(
  {
    3: testPage("/Contents 13 0 R /Annots [7 0 R]"),
    4: testPage("/Contents 13 0 R /Annots [8 0 R] /CropBox [50 0 200 100] /Rotate 90"),
    5: testPage("/Contents [13 0 R 13 0 R] /Annots [9 0 R]"),
    6: "<< /FT /Tx /T (Name) /V (Ann) /Kids [7 0 R 8 0 R] >>",
    7: "<< /Type /Annot /Subtype /Widget /Rect [10 10 60 20] /Parent 6 0 R /P 3 0 R /AP << /N 12 0 R >> >>",
    8: "<< /Type /Annot /Subtype /Widget /Rect [60 10 110 20] /Parent 6 0 R /P 4 0 R /AP << /N 12 0 R >> >>",
    9: "<< /Type /Annot /Subtype /Widget /Rect [10 10 60 20] /FT /Tx /T (Date) /P 5 0 R >>",
    12: testStream("0 0 5 5 re f", "/Type /XObject /Subtype /Form /BBox [0 0 50 10]"),
    13: testStream("0 0 150 50 re f"),
  },
  "/AcroForm << /Fields [6 0 R 9 0 R] >>",
);

// The field Name has a widget on each of the two stacked sheets, so it must stay one field with
// two widgets on the same page.
test("fields stay one on the long page, and turn with their sheet", async () => {
  const document = await loadPdf(FORM);
  // The first two pages have no new place of their own, as they are now parts of the long page.
  // The third one moves up to index 1.
  expect(await stackPages(document, [0, 1])).toMatchObject({ at: 0, map: { oldToNew: [null, null, 1] } });
  expect(faultsOf(await savePdf(document))).toBe("");
  const [page] = document.getPages();
  // The height is 100 for the first sheet and 150 for the turned one.
  expect([page.getWidth(), page.getHeight(), page.getRotation().angle]).toEqual([200, 250, 0]);
  const annotations = arrayEntry(page.node, "Annots")!;
  // The first widget only rises by 150. On the second sheet (x, y) goes to (y + 50, 200 - x), so
  // the corners (60, 10) and (110, 20) land on (60, 140) and (70, 90).
  const widgets = [0, 1].map((index) => annotations.lookup(index, PDFDict));
  // The cut sheet is 100 wide and 150 high, under the middle of the first one.
  expect(widgets.map((widget) => String(arrayEntry(widget, "Rect")))).toEqual([
    "[ 10 160 60 170 ]",
    "[ 60 90 70 140 ]",
  ]);
  expect(widgets.map((widget) => String(dictEntry(widget, "MK")?.get(PDFName.of("R"))))).toEqual(["undefined", "270"]);
  const looks = widgets.map((widget) => dictEntry(widget, "AP")!.lookup(PDFName.of("N")));
  // Both widgets start with the same appearance stream. Turning it for the second one must not
  // turn it for the first, so only one of them may show the matrix.
  expect(looks.map((look) => String(look).includes("/Matrix [ 0 -1 1 0 0 0 ]"))).toEqual([false, true]);

  // The field Date has its widget on the third sheet, and is gone from the form after this call.
  expect(await keepLongPage(document, 0)).toEqual([]);
  expect(faultsOf(await savePdf(document))).toBe("");
  const fields = arrayEntry(dictEntry(document.catalog, "AcroForm")!, "Fields")!;
  expect([fields.size(), String(fields.lookup(0, PDFDict))]).toEqual([1, expect.stringContaining("(Name)")]);
});

test.each([
  ["by its corners", "/GPTS [51 0 51.1 0 51.1 0.2 51 0.2] /LPTS [0 0 0 1 1 1 1 0] /GCS << /Type /GEOGCS /EPSG 4326 >>"],
  ["by a matrix", "/GPTS [] /PCSM [2 0 0 0 2 0 0 0 1 400000 5540000 0] /GCS << /Type /PROJCS /EPSG 32633 >>"],
])("a map that is told %s goes along with its sheet, also a turned one", async (_, entries) => {
  // The box is told in the page's own coordinates, before the cut and the turn.
  const viewport = `<< /Type /Viewport /BBox [60 20 190 90] /Measure << /Subtype /GEO ${entries} >> >>`;
  const document = await loadPdf(
    testPdf({ 3: testPage(""), 4: testPage(`/CropBox [50 0 200 100] /Rotate 90 /VP [${viewport}]`) }),
  );
  const positionAt = (page: number, { x, y }: Point) =>
    GeoRegion.from(readGeoMeasures(document).get(page)![0])!.at(x, y)!;
  const place = { x: 100, y: 30 };
  // This has to be read before the stacking, which takes the page with index 1 away.
  const before = positionAt(1, place);
  const { parts } = await stackPages(document, [0, 1]);
  // The place (100, 30) is (80, 100) on the long page, and must still have the same position on
  // earth.
  const after = positionAt(0, transformPoint(parts.get(1)!.way, place));
  expect([after.lat, after.lon]).toEqual([expect.closeTo(before.lat, 8), expect.closeTo(before.lon, 8)]);
  // The corners (60, 20) and (190, 90) go to (70, 140) and (140, 10), which gives this box once
  // the smaller values stand first.
  expect(readGeoMeasures(document).get(0)![0].bbox).toEqual([70, 10, 140, 140]);
});

test("more pages than a page can hold are refused", async () => {
  // Each of the eleven pages is 14400 high, so that together they are 158400.
  const tall = testPdf(
    Object.fromEntries(Array.from({ length: 11 }, (_, at) => [3 + at, testPage("", "0 0 9 14400")])),
  );
  const document = await loadPdf(tall);
  await expect(stackPages(document, [...document.getPages().keys()])).rejects.toThrow(
    "The pages are too long to stack",
  );
  const two = await loadPdf(tall);
  const { parts } = await stackPages(two, [0, 1]);
  // Two pages are 28800 high. With a user unit of 2 each number halves, so a sheet takes 4.5 by
  // 7200, and the first one is the upper half.
  expect(parts.get(0)?.box).toEqual({ x1: 0, y1: 7200, x2: 4.5, y2: 14400 });
  const [{ node }] = two.getPages();
  expect([node.MediaBox().toString(), String(node.get(PDFName.of("UserUnit")))]).toEqual(["[ 0 0 4.5 14400 ]", "2"]);
});

import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import { pageByIndex, pageContentBytes } from "../stream/pageContents";
import { listPageObjects } from "./page-objects/listPageObjects";
import { listPagePaths } from "./path-listing/pagePaths";

/** A page with that content. Its font F is Courier, 6 points wide at size 10. Objects are numbered from 5. */
export function testDrawing(
  content: string,
  resources = "",
  objects: Readonly<Record<number, string>> = {},
  entries = "",
): Promise<PDFDocument> {
  const fonts = "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Courier /Encoding /WinAnsiEncoding >> >>";
  const page = testPage(`/Contents 4 0 R /Resources << ${fonts} ${resources} >> ${entries}`);
  return loadPdf(testPdf({ 3: page, 4: testStream(content), ...objects }));
}

/** A test form that draws with a box of its own size. */
export function testForm(content: string, entries = ""): string {
  return testStream(content, `/Type /XObject /Subtype /Form /BBox [0 0 200 100] ${entries}`);
}

/** What the page shows and where each begins, in the order of listing. */
export function shownOn(document: PDFDocument): string[] {
  const round = (value: number) => Math.round(value * 1000) / 1000 || 0;
  const objects = listPageObjects(document, 0).map((object) => {
    const { x, y } = object.kind === "text" ? object.origin : object.quad[0];
    return `${object.kind === "text" ? object.text : "picture"} ${round(x)} ${round(y)}`;
  });
  const paths = listPagePaths(document, 0).paths.map(({ paint, rings: [{ points }] }) => {
    return `${paint} ${round(points[0].x)} ${round(points[0].y)}`;
  });
  return [...objects, ...paths];
}

export function contentOf(document: PDFDocument): string {
  return latin1Text(pageContentBytes(pageByIndex(document, 0)))
    .trim()
    .replaceAll("\n", " ");
}

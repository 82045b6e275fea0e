/*
 * Crops a page, or copies a part of it onto a new page. Cropping rewrites boxes of the page and
 * leaves its content alone. Snipping wraps the page in a form, inserts a page that draws this form
 * shifted, lets the page labels follow, and then has hidden content removed from the new page.
 * Whatever depends on the old page order is read before the insertion, since page indexes may
 * shift with it.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords, rectHeight, rectIntersection, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type PDFDocument, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";
import { listNeededCMaps } from "../../../pages/content/font-metrics/cmaps";
import { settleNumberedPages } from "../../../pages/navigation/destinations/numberedPages";
import { pageForm } from "../../../pages/output/imposition";
import { contentNumbers } from "../../../pages/output/pageDrawing";
import { pageInfoOf } from "../../../pages/sequence/pageGeometry";
import { readLabelRanges, remapLabelRanges, writeLabelRanges } from "../../../pages/sequence/pageLabels";
import { mapOfPlan, planInsertFrom } from "../../../pages/sequence/pagePlan";
import type { JpegCodec } from "../../pictures/samples/decodedPicture";
import { cutToPage } from "../../redaction/page-redaction/redactPages";
import { checkContentIsWhole, pageByIndex } from "../../stream/pageContents";
import { removeHiddenContent } from "../hiddenContent";

const LEAST_SIDE = 1;
/**
 * MediaBox is left out: it stays the outer bound that later crops are cut to.
 */
const SHOWN_BOXES = ["CropBox", "TrimBox", "BleedBox", "ArtBox"];

/** Narrows what a page shows, and gives the box that it has then. */
export function cropPage(document: PDFDocument, index: PageIndex, rect: Rect): Rect {
  const page = pageByIndex(document, index);
  const { mediaBox } = pageInfoOf(document)[index];
  // A crop from x 500 to 700 on a media box that ends at 612 keeps 500 to 612.
  const box = rectIntersection(rectFromCoords(rect.x1, rect.y1, rect.x2, rect.y2), mediaBox);
  if (!box || !isLargeEnough(box)) throw new RangeError("the crop area is empty");
  for (const key of SHOWN_BOXES) page.set(PDFName.of(key), document.context.obj([box.x1, box.y1, box.x2, box.y2]));
  return box;
}

/**
 * Puts a part of a page onto a new page of its size, right behind the page or where it is told to, and gives its index. What
 * lies beyond that part stays behind; pictures are cut where the codec reads them.
 */
export async function snipToNewPage(
  document: PDFDocument,
  index: PageIndex,
  rect: Rect,
  insertAt: PageIndex = index + 1,
  codec: JpegCodec | null = null,
): Promise<PageIndex> {
  const { context } = document;
  const page = pageByIndex(document, index);
  if (!isLargeEnough(rect)) throw new RangeError("the snip area is empty");
  checkContentIsWhole(page);
  const info = pageInfoOf(document)[index];
  // The form stays in the same document, so its objects are passed on as they are instead of being
  // copied.
  const form = pageForm(document, { copy: (value) => value }, document.getPages()[index], { ...info, cropBox: rect });
  const labels = readLabelRanges(document);
  settleNumberedPages(document);
  const before = document.getPageCount();
  const { node } = document.insertPage(insertAt, [rectWidth(rect), rectHeight(rect)]);
  // A part whose lower left corner lies at 100, 200 is moved by -100, -200, which puts that corner
  // at the origin of the new page.
  const drawing = `q 1 0 0 1 ${contentNumbers([-rect.x1, -rect.y1], 5)} cm /Snip Do Q`;
  node.set(PDFName.of("Contents"), context.register(context.flateStream(drawing)));
  node.set(PDFName.of("Resources"), context.obj({ XObject: { Snip: context.register(form) } }));
  node.set(PDFName.of("Rotate"), PDFNumber.of(info.rotation));
  if (info.userUnit !== 1) node.set(PDFName.of("UserUnit"), PDFNumber.of(info.userUnit));
  if (labels.length > 0) {
    // Labels belong to page indexes, so their ranges have to follow the pages that the insertion
    // pushed back.
    const map = mapOfPlan(planInsertFrom(before, insertAt, 0, [index]));
    writeLabelRanges(document, remapLabelRanges(labels, map));
  }
  // What lies outside would go out with the part, unseen.
  removeHiddenContent(document, insertAt, { covered: false });
  if (listNeededCMaps(document).length === 0) await cutToPage(document, insertAt, codec);
  return insertAt;
}

/**
 * A side that is NaN fails the comparison, so such an area is refused, too.
 */
function isLargeEnough(rect: Rect): boolean {
  return rectWidth(rect) >= LEAST_SIDE && rectHeight(rect) >= LEAST_SIDE;
}

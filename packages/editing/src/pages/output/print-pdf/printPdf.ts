/** The file that is sent to a printer. */

import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectOverlap, rectsOverlap } from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName, type PDFPageLeaf, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { boxEntry } from "../../content/pictures/appearancePlacement";
import { collectGarbage, severReferences } from "../../frame/collectGarbage";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { setPages } from "../../frame/pageTree";
import { removeAnnotations } from "../../hidden-information/annotations";
import { removeTextsOf } from "../../hidden-information/structureTexts";
import { applyPlanToDoc } from "../../sequence/apply-plan/applyPlan";
import { pruneEmptyFields } from "../../sequence/apply-plan/copiedFields";
import { pageInfoOf } from "../../sequence/pageGeometry";
import { planSubset } from "../../sequence/pagePlan";
import { type CommentSummaryEntry, summaryPages } from "./commentSummary";
import { drawWatermark, type PrintWatermark } from "./printWatermark";

export interface PrintRequest {
  /** Counted from 0, in the order in which they are printed. */
  readonly pages: readonly number[];
  /**
   * With "forms-only", form fields and links stay and other annotations go.
   */
  readonly annotations: "all" | "forms-only";
  /** The only part that is printed of a page, which is told by its position in the print. The box is in page space. */
  readonly clip?: { readonly position: number; readonly box: Rect };
  readonly watermark?: PrintWatermark;
  readonly summary?: readonly CommentSummaryEntry[];
  readonly summaryTitle?: string;
}

/** What the document and its names have of bookmarks, attached files and scripts: none of it belongs to a part of a page. */
const BESIDE_PAGES = ["Outlines", "Collection", "AF", "EmbeddedFiles", "JavaScript"];
/**
 * The type admits null because the subtype looked up in it may be missing.
 */
const FORM_SUBTYPES: readonly (string | null)[] = ["Widget", "Link"];

/**
 * The steps depend on their order: pages are chosen and repeated, annotations filtered, one page
 * clipped, and only then are watermark and comment list added.
 */
export async function buildPrintPdf(bytes: Uint8Array, request: PrintRequest): Promise<Uint8Array> {
  const { clip, watermark, summary = [], summaryTitle = "Comments" } = request;
  const document = await loadPdf(bytes);
  // From here on the document holds the pages in print order, so an index into them is a position
  // in the print.
  await applyPlanToDoc(document, planSubset(document.getPageCount(), request.pages), []);
  const pages = document.getPages().map(({ node }) => node);
  // Must come before the clip, or a second printing would copy only what the clip left on the
  // first.
  repeatAnnotations(document, pages, request.pages);
  if (request.annotations === "forms-only") {
    for (const page of pages) keepFormsOnly(page);
    collectGarbage(document);
  }
  if (clip) clipPage(document, clip);
  // Measured after the clip, which gives its page a new CropBox.
  const infos = pageInfoOf(document);
  if (watermark) {
    await drawWatermark(
      document,
      pages.map((page, index) => [page, infos[index]]),
      watermark,
    );
  }
  // Added after the watermark, which is therefore drawn on the pages of the drawing but not on the
  // list.
  if (summary.length > 0) {
    const drawing = document.getPages().map(({ ref }) => ref);
    setPages(document, [...drawing, ...(await summaryPages(document, summaryTitle, summary))]);
  }
  // Asks the viewer to print at true size, so that the scale of the drawing holds on paper. Other
  // viewer preferences of the document are replaced.
  document.catalog.set(PDFName.of("ViewerPreferences"), document.context.obj({ PrintScaling: "None" }));
  return savePdf(document);
}

/** A page that is printed twice shows its markups both times, though a document has them only once. */
function repeatAnnotations({ context }: PDFDocument, pages: readonly PDFPageLeaf[], indices: readonly number[]): void {
  // The first printing of a page keeps the original annotations. With pages 1, 0, 0 only position
  // 2 is handled, and it copies from position 1.
  for (const [position, index] of indices.entries()) {
    const first = pages[indices.indexOf(index)];
    const annotations = arrayEntry(first, "Annots");
    if (first === pages[position] || !annotations) continue;
    // Each copy becomes an object of its own, so removing an annotation from one printing leaves
    // the other as it is. Entries that are no references to dictionaries are passed on unchanged.
    const copies = annotations.asArray().map((entry) => {
      const annotation = context.lookup(entry);
      return entry instanceof PDFRef && annotation instanceof PDFDict ? context.register(annotation.clone()) : entry;
    });
    pages[position].set(PDFName.of("Annots"), context.obj(copies));
  }
}

/**
 * Only the page's list is replaced here; the objects dropped from it are left to the garbage
 * collection that follows in buildPrintPdf.
 */
function keepFormsOnly(page: PDFPageLeaf): void {
  const annotations = arrayEntry(page, "Annots");
  if (!annotations) return;
  const kept = annotations.asArray().filter((entry) => {
    const annotation = page.context.lookup(entry);
    return annotation instanceof PDFDict && FORM_SUBTYPES.includes(nameEntry(annotation, "Subtype"));
  });
  page.set(PDFName.of("Annots"), page.context.obj(kept));
}

function clipPage(document: PDFDocument, { position, box }: NonNullable<PrintRequest["clip"]>): void {
  const info = pageInfoOf(document)[position];
  if (!info) throw new PagesError("range", "The page to clip is not in the print.");
  // A box that reaches over the edge of the page is cut to it.
  const visible = rectOverlap(box, info.mediaBox);
  if (!visible) return;
  const { x1, y1, x2, y2 } = visible;
  const { node } = document.getPages()[position];
  node.set(PDFName.of("CropBox"), document.context.obj([x1, y1, x2, y2]));
  // The stored thumbnail can show the whole page.
  node.delete(PDFName.of("Thumb"));
  const names = dictEntry(document.catalog, "Names");
  // Some of these keys belong to the catalog and others to its name dictionary. Both are tried for
  // each key, as deleting a missing one does nothing.
  for (const key of BESIDE_PAGES) for (const holder of [document.catalog, names]) holder?.delete(PDFName.of(key));
  removeAnnotationsBeside(document, node, visible);
}

/** Their texts would go out with the part, unseen. */
function removeAnnotationsBeside(document: PDFDocument, page: PDFPageLeaf, part: Rect): void {
  const { context } = document;
  // Holds the annotations themselves and not their references, so that isBeside can look up the
  // dictionary it is given.
  const ofPage = new Set(
    arrayEntry(page, "Annots")
      ?.asArray()
      .map((entry) => context.lookup(entry)),
  );
  // Limited to this page, because the removal runs over the whole document and other pages stay
  // complete. An annotation without a readable box is kept.
  const isBeside = (annotation: PDFDict) => {
    const box = boxEntry(placeOf(annotation), "Rect");
    return ofPage.has(annotation) && box !== null && !rectsOverlap(box, part);
  };
  // Carries the removed annotations from the first step to the two after it. Garbage is collected
  // last, when nothing refers to them any more.
  const dead = new Set<PDFRef>();
  removeAnnotations(document, isBeside, dead);
  removeTextsOf(document, dead);
  severReferences(document, dead);
  pruneEmptyFields(document);
  collectGarbage(document);
}

/** Answers and the windows of notes go with what they belong to, wherever they lie themselves. */
function placeOf(annotation: PDFDict): PDFDict {
  // Ends the walk when answers refer to each other in a circle.
  const visited = new Set<PDFDict>();
  for (let place = annotation; ; ) {
    // A member of a group is no answer: it is judged by its own place, though it also has an IRT
    // entry.
    const isInGroup = nameEntry(place, "RT") === "Group";
    const owner = dictEntry(place, nameEntry(place, "Subtype") === "Popup" ? "Parent" : "IRT");
    if (!owner || isInGroup || visited.has(owner)) return place;
    visited.add(owner);
    place = owner;
  }
}

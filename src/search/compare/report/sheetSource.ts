import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { markupEntries } from "@quorvel/annotations/pdf/reading/markupEntries";
import { type PdfAnnotations, readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { writeMarkupAnnotations } from "@quorvel/annotations/pdf/writing/writeMarkupAnnotations";
import { readXfdfTree } from "@quorvel/annotations/xfdf/documents";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { Matrix, Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { ObjectCopier } from "@quorvel/editing/pages/frame/objectCopier";
import { flattenDoc } from "@quorvel/editing/pages/output/flatten/flatten";
import { pageForm } from "@quorvel/editing/pages/output/imposition";
import { uprightMatrix } from "@quorvel/editing/pages/output/pageDrawing";
import { type PageInfo, pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** A page that can be drawn on others. */
export interface SheetForm extends Size {
  readonly form: PDFRef;
  /** Draws it upright with its lower left corner at the origin. */
  readonly matrix: Matrix;
}

/** A file whose sheets come into a report, with their markups drawn onto them. */
export class SheetSource {
  private constructor(
    private readonly document: PDFDocument,
    private readonly copier: ObjectCopier,
    private readonly target: PDFDocument,
    private readonly infos: readonly PageInfo[],
  ) {}

  static async open(
    bytes: Uint8Array,
    pages: readonly PageIndex[],
    markups: boolean,
    target: PDFDocument,
  ): Promise<SheetSource> {
    const document = markups ? await withAppearances(bytes, new Set(pages)) : await loadPdf(bytes);
    const there = pages.filter((page) => page < document.getPageCount());
    if (markups) await flattenDoc(document, { pages: there });
    await document.flush();
    // No page comes along as such: what leads to one ends there.
    return new SheetSource(document, new ObjectCopier(document, target, []), target, pageInfoOf(document));
  }

  sheet(page: PageIndex): SheetForm {
    const [found, info] = [this.document.getPages()[page], this.infos[page]];
    if (!found || !info) throw new RangeError(`The file has no page ${page + 1}.`);
    const form = this.target.context.register(pageForm(this.target, this.copier, found, info));
    return { form, width: info.width, height: info.height, matrix: uprightMatrix(info) };
  }
}

/** Some programs leave it to others how their markups look: these are drawn as they would be here. */
async function withAppearances(bytes: Uint8Array, pages: ReadonlySet<PageIndex>): Promise<PDFDocument> {
  const document = await loadPdf(bytes);
  const lacking = new Set(
    markupEntries(document)
      .filter(({ page, annotation }) => pages.has(page) && dictEntry(annotation, "AP") === null)
      .map(({ id }) => id),
  );
  if (lacking.size === 0) return document;
  const { tree }: PdfAnnotations = await readPdfAnnotations(bytes);
  const { annotations } = tree ? await readXfdfTree(tree, {}, yieldToLoop) : { annotations: [] };
  const markups = annotations.filter(({ id }) => lacking.has(id));
  return writeMarkupAnnotations(bytes, markups, { heldIds: lacking });
}

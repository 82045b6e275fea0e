import { withMissingLooks } from "@quorvel/annotations/pdf/writing/missingLooks";
import type { Matrix, Size } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { ObjectCopier } from "@quorvel/editing/pages/frame/objectCopier";
import { flattenDoc } from "@quorvel/editing/pages/output/flatten/flatten";
import { pageForm } from "@quorvel/editing/pages/output/imposition";
import { uprightMatrix } from "@quorvel/editing/pages/output/pageDrawing";
import { carryOptionalContent } from "@quorvel/editing/pages/sequence/apply-plan/carriedLayers";
import { type PageInfo, pageInfoOf } from "@quorvel/editing/pages/sequence/pageGeometry";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** A page that can be drawn on others. */
export interface SheetForm extends Size {
  readonly form: PDFRef;
  /** Draws it upright with its lower left corner at the origin. */
  readonly matrix: Matrix;
}

/** A file whose sheets come into a report. */
export interface SheetFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly noMarkups?: boolean;
}

/** Its sheets as they are seen: with their markups drawn onto them, and with its layers. */
export class SheetSource {
  private constructor(
    private readonly document: PDFDocument,
    private readonly copier: ObjectCopier,
    private readonly target: PDFDocument,
    private readonly infos: readonly PageInfo[],
  ) {}

  static async open(
    { bytes, name, noMarkups = false }: SheetFile,
    pages: readonly PageIndex[],
    target: PDFDocument,
  ): Promise<SheetSource> {
    const markups = !noMarkups;
    const read = await loadPdf(bytes);
    const document = (markups && (await withMissingLooks(bytes, read, new Set(pages)))) || read;
    const there = pages.filter((page) => page < document.getPageCount());
    await flattenDoc(document, { pages: there, markups }); // what is filled in counts as printed
    await document.flush();
    // No page comes along as such: what leads to one ends there.
    const copier = new ObjectCopier(document, target, []);
    carryOptionalContent(target, document, copier, name);
    return new SheetSource(document, copier, target, pageInfoOf(document));
  }

  sheet(page: PageIndex): SheetForm {
    const [found, info] = [this.document.getPages()[page], this.infos[page]];
    if (!found || !info) throw new RangeError(`The file has no page ${page + 1}.`);
    const form = this.target.context.register(pageForm(this.target, this.copier, found, info));
    return { form, width: info.width, height: info.height, matrix: uprightMatrix(info) };
  }
}

/*
 * Turns the page geometry of an open document into what the interface lists and asks for. The
 * document counts pages from 0, the interface from 1, and the step between them is made here.
 */
import type { SheetRecord } from "@app/state/app-store/appState";
import type { SheetBoxes } from "@app/state/engine-access/operations/lifecycle";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import type { Adapter } from "../../engine/adapter";

/** The pages as the interface lists them. Their own labels come later. */
export function sheetRecords(backend: PdfDocument): SheetRecord[] {
  return Array.from({ length: backend.pageCount }, (_, index) =>
    sheetRecord(backend.geometry(index), `Sheet ${index + 1}`),
  );
}

export function sheetRecord(page: PageGeometry, label: string): SheetRecord {
  const { width, height } = readerSpace(page);
  return { number: page.index + 1, width, height, label };
}

/** The sheet that a markup lies on, of the drawing or the preview in front; null for one outside it. */
export function geometryUnder(
  { state }: Pick<Adapter, "state">,
  { page }: Pick<Annotation, "page">,
): PageGeometry | null {
  // A drawing wins over a preview. With three pages, 0 to 2 find a sheet and 3 gives null, as does
  // having nothing open.
  const backend = state.doc?.backend ?? state.preview?.backend;
  return backend && page >= 0 && page < backend.pageCount ? backend.geometry(page) : null;
}

export function sheetBoxesOf(backend: PdfDocument, pageNumber: PageNumber): SheetBoxes | null {
  // Whole numbers only: 2.5 lies between 1 and 3, but would ask for the geometry of page 1.5.
  if (!Number.isInteger(pageNumber) || pageNumber < 1 || pageNumber > backend.pageCount) return null;
  // Boxes that the page lacks become null; the crop box is taken as given.
  const { cropBox, trimBox = null, artBox = null, bleedBox = null, rotation } = backend.geometry(pageNumber - 1);
  return { crop: cropBox, trim: trimBox, art: artBox, bleed: bleedBox, rotation };
}

import type { SheetRecord } from "@app/state/app-store/appState";
import type { SheetBoxes } from "@app/state/engine-access/operations/lifecycle";
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";

/** The pages as the interface lists them. Their own labels come later. */
export function sheetRecords(backend: PdfDocument): SheetRecord[] {
  return Array.from({ length: backend.pageCount }, (_, index) =>
    sheetRecord(backend.geometry(index), `Sheet ${index + 1}`),
  );
}

export function sheetRecord({ index, cropBox, rotation }: PageGeometry, label: string): SheetRecord {
  const [width, height] = [rectWidth(cropBox), rectHeight(cropBox)];
  const lies = rotation % 180 !== 0;
  return { number: index + 1, width: lies ? height : width, height: lies ? width : height, label };
}

export function sheetBoxesOf(backend: PdfDocument, pageNumber: PageNumber): SheetBoxes | null {
  if (!Number.isInteger(pageNumber) || pageNumber < 1 || pageNumber > backend.pageCount) return null;
  const { cropBox, trimBox = null, artBox = null, bleedBox = null, rotation } = backend.geometry(pageNumber - 1);
  return { crop: cropBox, trim: trimBox, art: artBox, bleed: bleedBox, rotation };
}

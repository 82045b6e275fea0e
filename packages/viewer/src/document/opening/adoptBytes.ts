import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { loadDocumentCMaps } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { logEvent } from "../eventLog";
import { cMapLoader } from "./dataFolders";
import type { DocumentFile } from "./documentFile";

/** The open drawing whose file arrives as a whole. */
export interface AdoptingDocument {
  readonly destroyed: boolean;
  readonly file: DocumentFile;
  readonly cMapUrl?: string;
  /** Of every page, as it is shown now. */
  readonly geometry: readonly PageGeometry[];
  /** Whether the renderer has read the page, so that its geometry is certain. */
  isRead(page: number): boolean;
  /** Every page's geometry by the file's own objects; null when they don't tell. */
  geometryFrom(objects: PdfObjects): Promise<readonly PageGeometry[] | null>;
  /** Takes every page's geometry, and tells the listeners of the pages not read yet that look different now. */
  takeGeometry(geometry: readonly PageGeometry[]): void;
}

/**
 * Gives an open drawing the whole of its file, so that a preview can go on as the drawing itself. False, with nothing
 * changed, when the file can't be read or its pages aren't those that are shown.
 */
export async function adoptBytes(document: AdoptingDocument, bytes: Uint8Array, password?: string): Promise<boolean> {
  const refuses = () => document.destroyed || document.file.objects !== null;
  if (refuses()) return false;
  const objects = PdfObjects.open(bytes, { password });
  if (!objects.trailer) return false;
  const geometry = await document.geometryFrom(objects);
  if (!geometry || refuses() || !showsSamePages(document, geometry)) return false;
  if (document.cMapUrl) await loadDocumentCMaps(objects, cMapLoader(document.cMapUrl));
  // Pages may have been read, turned or moved while the maps were loading.
  if (refuses() || !showsSamePages(document, geometry)) return false;

  document.file.adoptObjects(objects, bytes);
  document.takeGeometry(geometry);
  logEvent("__coarseLog", "adoptBytes: the file's objects arrived");
  return true;
}

function showsSamePages(document: AdoptingDocument, geometry: readonly PageGeometry[]): boolean {
  const shown = document.geometry;
  if (geometry.length !== shown.length) return false;
  return geometry.every((page, index) => !document.isRead(index) || looksSame(page, shown[index]));
}

/** To the last digit: markups were placed by what is shown. */
function looksSame(page: PageGeometry, shown: PageGeometry): boolean {
  const [box, shownBox] = [page.cropBox, shown.cropBox];
  return (
    page.rotation === shown.rotation &&
    page.userUnit === shown.userUnit &&
    box.x1 === shownBox.x1 &&
    box.y1 === shownBox.y1 &&
    box.x2 === shownBox.x2 &&
    box.y2 === shownBox.y2
  );
}

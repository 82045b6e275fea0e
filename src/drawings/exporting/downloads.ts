import { appStore } from "@app/state/app-store";
import { type Drawing, frontDrawing } from "@app/state/drawing";
import { isGuardedDownload, sessionRefuses } from "@app/state/engine-access";

export const PDF_TYPE = "application/pdf";
export const XFDF_TYPE = "application/vnd.adobe.xfdf";
const CSV_TYPE = "text/csv;charset=utf-8";

/** Without it spreadsheet programs take the letters of other languages for others. */
const BYTE_ORDER_MARK = "\uFEFF";
/** The browser reads the address a moment after the click. */
const RELEASE_MS = 1000;

export type DownloadData = Uint8Array | Blob | string | readonly (Uint8Array | Blob | string)[];

/** Hands a file to the browser's downloads. False when the drawing's live session forbids it, which the person was told. */
export function downloadBlob(
  data: DownloadData,
  fileName: string,
  mimeType: string,
  drawing: Drawing | null = frontDrawing(),
): boolean {
  if (isGuardedDownload(mimeType) && sessionRefuses("saveCopy", drawing)) return false;
  const parts = (Array.isArray(data) ? data : [data]) as BlobPart[];
  const address = URL.createObjectURL(new Blob(parts, { type: mimeType }));
  const link = document.createElement("a");
  link.href = address;
  link.download = fileName;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(address), RELEASE_MS);
  return true;
}

export function downloadCsv(text: string, fileName: string): boolean {
  return downloadBlob(`${BYTE_ORDER_MARK}${text}`, fileName, CSV_TYPE);
}

/** What files of the drawing are named after. */
export function drawingBaseName(name = appStore.get().doc.name): string {
  return name.replace(/\.pdf$/i, "") || "drawing";
}

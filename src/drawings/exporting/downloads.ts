import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { isGuardedDownload, sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { FileState, FileToken } from "@quorvel/core/bridge/files";

export const PDF_TYPE = "application/pdf";
export const XFDF_TYPE = "application/vnd.adobe.xfdf";
const CSV_TYPE = "text/csv;charset=utf-8";

/** Without it spreadsheet programs take the letters of other languages for others. */
const BYTE_ORDER_MARK = "\uFEFF";
/** The browser reads the address a moment after the click. */
const RELEASE_MS = 1000;

export type DownloadData = Uint8Array | Blob | string | readonly (Uint8Array | Blob | string)[];

/**
 * Hands a file to the browser's downloads. False when the live session of the drawing that it is from forbids it, which the
 * person was told.
 */
export function downloadBlob(data: DownloadData, fileName: string, mimeType: string, drawing: Drawing | null): boolean {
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

/** A file that was given to the person. */
export interface KeptFile {
  readonly name: string;
  readonly token?: FileToken;
  readonly seen?: FileState;
}

/**
 * As `downloadBlob`, for whoever tells the person that the file was saved: the desktop window asks them for its place, and
 * doesn't tell the page when they cancel a download. A copy that `lacksHidden` markups of the drawing can't take the place of
 * its file, where those would be lost. Null when they have no such file.
 */
export async function keepFile(
  data: DownloadData,
  fileName: string,
  mimeType: string,
  drawing: Drawing | null,
  lacksHidden = false,
): Promise<KeptFile | null> {
  const desktop = globalThis.window?.quorvelDesktop;
  if (!desktop) return downloadBlob(data, fileName, mimeType, drawing) ? { name: fileName } : null;
  if (isGuardedDownload(mimeType) && sessionRefuses("saveCopy", drawing)) return null;
  const parts = (Array.isArray(data) ? data : [data]) as BlobPart[];
  const bytes = data instanceof Uint8Array ? data : new Uint8Array(await new Blob(parts).arrayBuffer());
  // People name drawings as they like, also without an ending.
  const kind = mimeType === PDF_TYPE ? "pdf" : fileName.split(".").at(-1)!.toLowerCase();
  const saved = await desktop.saveAs(bytes, fileName, kind, drawing?.token ?? null, lacksHidden);
  return saved && { name: saved.name, token: saved.token, seen: saved.state };
}

export function keepCsv(text: string, fileName: string, drawing: Drawing | null): Promise<KeptFile | null> {
  return keepFile(`${BYTE_ORDER_MARK}${text}`, fileName, CSV_TYPE, drawing);
}

/** What files of the drawing are named after. */
export function drawingBaseName(name = appStore.get().doc.name): string {
  return name.replace(/\.pdf$/i, "") || "drawing";
}

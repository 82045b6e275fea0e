/*
 * Carries bookmarks out of the list on screen: into the drawing as one step that can be undone, or
 * into a CSV file. It also makes the destination that a bookmark for the page in view needs.
 * Saving tries to append the change first and rewrites the whole file only when that was not done.
 */
import { drawingBaseName, keepCsv } from "@app/drawings/exporting/downloads";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import type { Destination } from "@quorvel/editing/pages/navigation/destinations/destination";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines/outlineItem";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { bytesForEdit } from "../command-frame/drawingBytes";
import { op } from "../command-frame/op";
import { replaceBytes } from "../command-frame/reopening";
import { appendChange } from "../rangedEdits";
import { bookmarksCsv } from "./bookmarksCsv";
import { withOutline } from "./outlineStore";

/** Writes the bookmarks into the drawing, as a step that can be undone under the name `what`. */
export function saveOutline(items: readonly OutlineItem[], what: string): Promise<boolean> {
  return op("Bookmarks", async () => {
    const [{ loadPdf, savePdf }, { writeOutlineTo }] = await Promise.all([
      import("@quorvel/editing/pages/frame/loadAndSavePdf"),
      import("@quorvel/editing/pages/navigation/outlines/writing"),
    ]);
    // Both ways of saving use this one function, so they write the same bookmarks.
    const write = (document: PDFDocument) => writeOutlineTo(document, items, { keepNames: true });
    await withOutline(items, async () => {
      // True means that the change is already in the drawing; going on would write it a second
      // time.
      if (await appendChange(what, write, { bookmarks: true })) return;
      const document = await loadPdf(await bytesForEdit());
      write(document);
      await replaceBytes(what, await savePdf(document));
    });
  });
}

/** Leads to the whole of the page in view. */
export function destForCurrentPage(): Destination {
  // The app counts pages from 1, a destination from 0: page 3 becomes 2.
  return { page: appStore.get().page - 1, left: null, top: null, zoom: null, fit: "Fit" };
}

export async function exportBookmarksCsv(items: readonly OutlineItem[]): Promise<void> {
  if (items.length === 0) return;
  const isKept = await keepCsv(bookmarksCsv(items), `${drawingBaseName()}-bookmarks.csv`, frontDrawing());
  // Said only if the file was really kept.
  if (isKept) showToast("Bookmarks saved as CSV.");
}

/** Printing the drawing in front. */

import { damagedPagesText } from "@app/drawings/exporting/damagedPages";
import { drawingBaseName, keepFile, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { allMarkupsHidden, hiddenLeftOutText } from "@app/drawings/exporting/hiddenMarkups";
import { countText } from "@app/model/wording";
import { showToast, showToastAfterwards } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { op } from "../command-frame/op";
import { toIndexes } from "../command-frame/reopening";
import { printPages } from "../cropLabelsSelection";
import { buildPrint, type PrintOptions } from "./buildPrint";
import { canPrintPdf, printOnOwnPaper, printPdfInFrame } from "./hiddenFrame";

/** Hands the drawing to the browser's own print dialog, or saves the print as a PDF. */
export async function print(options: PrintOptions): Promise<boolean> {
  // A refused print answers false before op starts, so nothing is built and no toast comes from
  // here.
  if (sessionRefuses("print")) return false;
  return op("Print", async () => {
    const { layout, download, paperByPdf } = options;
    const { bytes, sheets } = await buildPrint(options);
    // Hidden markups are worth a word only where markups were asked for; a print without them
    // counts none as left out.
    const left = options.markups
      ? engineInFront().hiddenMarkupCount(allMarkupsHidden(), toIndexes(printPages(options)))
      : 0;
    if (download) {
      const name = `${drawingBaseName()} (print).pdf`;
      // When no file is kept, the return skips the toasts and the look for damage, and the dialog
      // stays open.
      if (!(await keepFile(await engineInFront().lockBytes(bytes), name, PDF_TYPE, frontDrawing()))) return;
    } else {
      const isOnePaper = layout !== null || paperByPdf === false;
      // One paper for all goes out as a PDF where the browser can show one. Without a viewer, even
      // a poster is tried as pictures first. If printOnOwnPaper answers false, as for too many
      // pages, nothing was printed and the PDF in a frame is the last resort.
      if ((isOnePaper && canPrintPdf()) || !(await printOnOwnPaper(bytes))) printPdfInFrame(bytes);
    }
    // Only one of these toasts is shown, so with a layout the count of hidden markups goes
    // unmentioned.
    if (layout?.kind === "booklet") showToast(`Booklet: ${countText(sheets ?? 0, "sheet")}, printed on both sides`);
    else if (layout) showToast("Poster sheets ready");
    else if (left > 0) showToast(hiddenLeftOutText(left));
    // Another dialog may have opened during the work, and that one stays.
    if (pagePanelStore.get().dialog?.kind === "print") pagePanelStore.set({ dialog: null });
    const { backend } = engineInFront().engineHandles() ?? {};
    // Not awaited, so op can finish first; tellOfDamage catches a failed look itself.
    if (backend) void tellOfDamage(backend, toIndexes(printPages(options)));
  });
}

/** It takes a moment for each page, which the print doesn't wait for. */
async function tellOfDamage(backend: PdfDocument, pages: readonly PageIndex[]): Promise<void> {
  const text = await damagedPagesText(backend, pages).catch(() => ""); // the drawing was left meanwhile
  // The text is empty after a failed look too, and then nothing is shown.
  if (text) showToastAfterwards(text, "error");
}

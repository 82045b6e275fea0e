/** Printing the drawing in front. */
import { drawingBaseName, keepFile } from "@app/drawings/exporting";
import { PDF_TYPE } from "@app/drawings/exporting/downloads";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store";
import { sessionRefuses } from "@app/state/engine-access";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { op, sess } from "../command-frame";
import { buildPrint, type PrintOptions } from "./buildPrint";
import { printOnOwnPaper, printPdfInFrame } from "./hiddenFrame";

export { buildPrint, type PrintLayout, type PrintOptions } from "./buildPrint";
export { printSheets } from "./printSheets";

/** Hands the drawing to the browser's own print dialog, or saves the print as a PDF. */
export async function print(options: PrintOptions): Promise<boolean> {
  // A refused print answers false before op starts, so nothing is built.
  if (sessionRefuses("print")) return false;
  return op("Print", async () => {
    const { layout, download, paperByPdf } = options;
    const { bytes, sheets } = await buildPrint(options);
    // The conditions run left to right: printOnOwnPaper is tried only without a layout and while
    // paperByPdf isn't false. Its false means that nothing was printed yet, so the PDF goes to a
    // frame instead.
    if (download) {
      // When no file is kept, the return skips the toast and leaves the dialog open.
      if (!(await keepFile(await sess().lockBytes(bytes), `${drawingBaseName()} (print).pdf`, PDF_TYPE))) return;
    } else if (layout || paperByPdf === false || !(await printOnOwnPaper(bytes))) printPdfInFrame(bytes);
    if (layout?.kind === "booklet") showToast(`Booklet: ${countText(sheets ?? 0, "sheet")}, printed on both sides`);
    else if (layout) showToast("Poster sheets ready");
    // Another dialog may be open by now, and that one stays.
    if (pagePanelStore.get().dialog?.kind === "print") pagePanelStore.set({ dialog: null });
  });
}

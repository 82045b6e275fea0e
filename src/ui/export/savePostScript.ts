/*
 * Turns pages of the open drawing into one PostScript file and saves it. The bytes go through a
 * chain: a copy for print, a flattened version of it, pages made from that, and the written file.
 * Vector output needs the flattened bytes, while the opened document can fall back on the plain
 * copy. The same signal is checked again between writing and saving, so a stopped run keeps no
 * file.
 */
import { notesOnPages } from "@app/drawings/exporting/damagedPages";
import { drawingBaseName, keepFile } from "@app/drawings/exporting/downloads";
import { copyOfOpenPdf, hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { withOpenFile } from "@quorvel/convert/pictures/openFile";
import { writeRasterPostScript } from "@quorvel/convert/pictures/rasterPostScript";
import { flattenPdf } from "@quorvel/editing/pages/output/flatten/flatten";
import type { ExportRun } from "./exportDrawing";
import { openVectorSource, type PostScriptChoice, postScriptPages } from "./postScriptPages";

const POSTSCRIPT_TYPE = "application/postscript";

/** Saves pages of the drawing in front for printers. False when nothing was, which the person was told unless they stopped it. */
export async function saveAsPostScript(options: PostScriptChoice, run: ExportRun): Promise<boolean> {
  const drawing = frontDrawing();
  if (!drawing || appStore.get().doc.phase !== "ready" || sessionRefuses("saveCopy", drawing)) return false;
  const { signal } = run;
  const title = drawingBaseName(drawing.name);
  // Null stands for a PDF without layers, as opposed to one whose layers were asked about. It is
  // read before the first await, so it belongs to the moment of the call.
  const hiddenLayers = appStore.get().pdfLayers.length > 0 ? hiddenPdfLayers() : null;
  try {
    const { bytes, left } = await copyOfOpenPdf({ forPrint: true, drawing });
    // Printers get what is to be printed: no buttons that are only for the screen.
    const printed = await flattenPdf(bytes, { allowSigned: true, forPrint: true }).catch(() => null);
    // Three outcomes reach postScriptPages: undefined when vectors were not asked for, null when
    // they were but flattening failed, and otherwise what openVectorSource gives.
    const source = options.vector ? printed && (await openVectorSource(printed.bytes, hiddenLayers)) : undefined;
    // If flattening failed, the unflattened copy is opened, so the export can go on.
    const { pages, notes } = await withOpenFile(printed?.bytes ?? bytes, signal, async (document) => ({
      pages: await postScriptPages(document, source, options, run),
      notes: await notesOnPages(document, options.range, left),
    }));
    const file = await writeRasterPostScript(pages, { level: options.level, title });
    signal.throwIfAborted();
    if (!(await keepFile(file, `${title}.ps`, POSTSCRIPT_TYPE, drawing))) return false;
    if (notes.length > 0) showToast(["PostScript saved.", ...notes].join(" "));
    return true;
  } catch (error) {
    if (signal.aborted) return false;
    showToast((error as Error | null)?.message || "The PostScript file could not be saved", "error");
    return false;
  }
}

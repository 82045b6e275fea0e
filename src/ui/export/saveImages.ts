/*
 * Renders pages of the open drawing to picture files and saves them as one file or as a zip. A
 * copy of the PDF is taken first and opened, and inside that opening the pictures are rendered and
 * the notes about the pages gathered. Saving starts once both are there, and a toast follows if
 * something needs saying. The signal of the run goes to the opener and the renderer, and is looked
 * at again before anything is saved.
 */
import { notesOnPages } from "@app/drawings/exporting/damagedPages";
import { drawingBaseName, keepFile } from "@app/drawings/exporting/downloads";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { copyOfOpenPdf } from "@app/drawings/exporting/pdfCopies";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { PageImageFile, PageImageOptions } from "@quorvel/convert/pictures/pageImages";
import { storedZip } from "@quorvel/core/zip/storedZip";
import type { ExportRun } from "./exportDrawing";

const REDUCED = "A very large page was saved at a lower resolution to stay under 40 megapixels.";

/** Saves pages of the drawing in front as pictures. False when there are none, which the person was told unless they stopped it. */
export async function saveAsImages(options: PageImageOptions, { signal, onProgress }: ExportRun): Promise<boolean> {
  const drawing = frontDrawing();
  if (!drawing || appStore.get().doc.phase !== "ready" || sessionRefuses("saveCopy", drawing)) return false;
  try {
    // The two modules load while the copy is being made, since neither waits for the other. A
    // failure of any of the three lands in the catch below.
    const [{ withOpenFile }, { renderPagesToImages }, { bytes, left }] = await Promise.all([
      import("@quorvel/convert/pictures/openFile"),
      import("@quorvel/convert/pictures/pageImages"),
      copyOfOpenPdf({ markups: options.markups, forPictures: true }),
    ]);
    const base = drawingBaseName(drawing.name);
    const { pictures, notes } = await withOpenFile(bytes, signal, async (document) => ({
      // Without markups, too, there is what people typed into fields.
      pictures: await renderPagesToImages(document, { ...options, markups: true }, base, { signal, onProgress }),
      notes: await notesOnPages(document, options.range, left),
    }));
    // Stops a run that was aborted after its last picture, before a file is kept. The catch then
    // returns false without a toast.
    signal.throwIfAborted();
    if (!(await savePictures(pictures, options, drawing, base))) return false;
    const isReduced = pictures.some(({ reduced }) => reduced);
    // The note on resolution takes the place of "Images saved.", and page notes follow either.
    // With neither, no toast is shown here.
    if (isReduced || notes.length > 0) showToast([isReduced ? REDUCED : "Images saved.", ...notes].join(" "));
    return true;
  } catch (error) {
    if (signal.aborted) return false;
    showToast((error as Error | null)?.message || "The images could not be saved", "error");
    return false;
  }
}

async function savePictures(
  pictures: readonly PageImageFile[],
  { format }: PageImageOptions,
  drawing: Drawing,
  base: string,
): Promise<boolean> {
  // The list must hold at least one picture, because the first is taken apart before the count is
  // looked at.
  const [{ name, bytes }] = pictures;
  if (pictures.length === 1) return (await keepFile(bytes, name, `image/${format}`, drawing)) !== null;
  return (await keepCopy(drawing, storedZip(pictures), `${base} images.zip`, "zip")) !== null;
}

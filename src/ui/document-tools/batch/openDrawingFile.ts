import type { BatchFile } from "@app/commands/document-tools/batch-runner/runBatch";
import { copyOfOpenPdf } from "@app/drawings/exporting/pdfCopies";
import { frontDrawing } from "@app/state/drawing/front";

/** The drawing in front with the markups that show, as a file of a batch. Fails with a sentence. */
export async function openDrawingFile(): Promise<BatchFile> {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("No drawing is open");
  // What is made of it has no password.
  if (drawing.lock) throw new Error("Password protected: save an unprotected copy first");
  const { bytes } = await copyOfOpenPdf();
  if (frontDrawing() !== drawing) throw new Error("Another drawing was opened, so nothing was run");
  return { name: "Open drawing.pdf", size: bytes.length, load: async () => bytes };
}

import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";

/** Opens a file that isn't shown, with workers of its own, for as long as the work with it takes. */
export async function withOpenFile<Result>(
  bytes: Uint8Array,
  signal: AbortSignal | undefined,
  work: (document: PdfDocument) => Promise<Result>,
): Promise<Result> {
  const document = await openPdfWithRenderer(bytes, {
    cMapUrl: cmapBaseUrl(),
    rendererSrc: RENDERER_WORKER_SCRIPT,
    signal,
  });
  try {
    return await work(document);
  } finally {
    await document.destroy().catch(() => {}); // its workers end by themselves
  }
}

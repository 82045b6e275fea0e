/*
 * Opens a drawing's bytes in the viewer, waits for the first paint, and then lays the markups read
 * from those bytes over the pages. Without any xfdf the viewer's markup source stays as it was.
 */
import { AnnotationStore } from "@quorvel/annotations/model/store";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { cmapBaseUrl, openPdfWithRenderer } from "@quorvel/viewer/document/opening";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import type { Drawing } from "./firstDrawing";

/** Shows the pages at once, and the markups over them as soon as they are read. */
export async function showDrawing(viewer: PdfViewer, { bytes }: Drawing): Promise<void> {
  // The renderer gets a copy, because `bytes` is read again below and a buffer transferred to a
  // worker is empty afterwards.
  const document = await openPdfWithRenderer(bytes.slice(), {
    cMapUrl: cmapBaseUrl(),
    rendererSrc: RENDERER_WORKER_SCRIPT,
  });
  await viewer.open(document);
  await viewer.whenFirstPainted;
  const { xfdf } = await readPdfAnnotations(bytes);
  if (!xfdf) return;
  const store = new AnnotationStore();
  store.add(readXfdf(xfdf).annotations, { origin: "import", keepDates: true });
  viewer.markup.setSource({ annotationsOn: (page) => store.onPage(page) });
}

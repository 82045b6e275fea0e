import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";

/** Waits until the drawing is before the person's eyes, but not for ever: a heavy sheet may take long. */
export function awaitFirstPaint(viewer: Pick<PdfViewer, "whenFirstPainted">, limitMs = 2000): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, limitMs);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    viewer.whenFirstPainted.then(end, end);
  });
}

/*
 * Makes a PDF that is slow to paint and opens it in a viewer. heavySheets writes the file object
 * by object, with one content stream that all its pages refer to. show puts such bytes, or any
 * other PDF, into a fixed host element and hands back the viewer with a close function that the
 * caller has to call.
 */
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";
import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";

export const SEGMENTS = 500_000;
const A0 = { width: 2384, height: 3370 };

/** Short lines all over each sheet, each painted by itself. The sheets share their content, to keep the file small. */
export function heavySheets(count = 1, segments = SEGMENTS): Uint8Array {
  const lines = Array.from({ length: segments }, (_, i) => {
    const [x, y] = [(i * 37) % A0.width, (i * 101) % A0.height];
    return `${x} ${y} m ${x + (i % 41) - 20} ${y + (i % 37) - 18} l S`;
  });
  const file = new TestFile();
  // Objects 1 to 3 are the catalogue, the page tree and the content. Two sheets are objects 4 and
  // 5, with a Size of 6.
  const pages = Array.from({ length: count }, (_, index) => index + 4);
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Count ${count} /Kids [${pages.map((num) => `${num} 0 R`).join(" ")}] >>`);
  file.stream(3, "", `0.5 w\n${lines.join("\n")}`);
  for (const num of pages) {
    file.object(
      num,
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${A0.width} ${A0.height}] /Contents 3 0 R /Resources << >> >>`,
    );
  }
  return file.table([...file.offsets.keys()], `/Size ${count + 4} /Root 1 0 R`).bytes();
}

/** Opens a drawing in a viewer of a usual size. */
export async function show(bytes: Uint8Array) {
  const host = document.createElement("div");
  host.style.cssText = "position:fixed;inset:0;width:1440px;height:900px";
  document.body.append(host);
  const drawing = await openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl(), rendererSrc: RENDERER_WORKER_SCRIPT });
  const viewer = new PdfViewer(host);
  await viewer.open(drawing);
  const close = async () => {
    viewer.destroy();
    host.remove();
    await drawing.destroy();
  };
  return { viewer, close };
}

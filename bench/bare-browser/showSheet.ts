// All that a browser needs to show a drawing: the renderer library, as it comes, and one canvas.
import { GlobalWorkerOptions, getDocument } from "pdfjs-dist";
import workerSrc from "pdfjs-dist/build/pdf.worker.min.mjs?url";

/** The application's bars take as much, so that both draw the sheet at the same size. */
const BARS_HEIGHT = 155;

GlobalWorkerOptions.workerSrc = workerSrc;
const pdf = await getDocument({ url: "/sheet.pdf" }).promise;
const page = await pdf.getPage(1);
const { width, height } = page.getViewport({ scale: 1 });
const scale = Math.min(innerWidth / width, (innerHeight - BARS_HEIGHT) / height);
const viewport = page.getViewport({ scale });
const canvas = Object.assign(document.createElement("canvas"), { width: viewport.width, height: viewport.height });
document.body.append(canvas);
await page.render({ canvas, viewport }).promise;

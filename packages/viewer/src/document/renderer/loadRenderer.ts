import drawingScript from "pdfjs-dist/build/pdf.renderer.min.mjs?url";
import parsingScript from "./mainWorker?worker&url";
import preludeScript from "./preludes/runPreludes?worker&url";
import { drawFineDashesSolid } from "./preludes/visibleDashes";
import type { RendererLibrary } from "./rendererLibrary";

/** Address of the script of the worker that draws pages. */
export const RENDERER_WORKER_SCRIPT: string = drawingScript;

/** Address of the script that must run in that worker before it. */
export const RENDERER_PRELUDES: string = preludeScript;

/** Address of the script of the worker that parses files. */
export const PARSING_WORKER_SCRIPT: string = parsingScript;

/** The renderer's module, loaded when the first drawing opens. */
export async function loadRenderer(): Promise<RendererLibrary> {
  // The page begins with next to nothing, so what only the renderer needs comes along with it.
  const [module, { drawScans }] = await Promise.all([import("pdfjs-dist"), import("./scans/drawScans")]);
  const library = module as unknown as RendererLibrary; // the package's own types leave most of what we use open
  library.GlobalWorkerOptions.workerSrc = parsingScript;
  const contexts = [globalThis.CanvasRenderingContext2D, globalThis.OffscreenCanvasRenderingContext2D];
  drawFineDashesSolid(...contexts);
  drawScans(...contexts);
  return library;
}

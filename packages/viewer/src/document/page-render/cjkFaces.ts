import { cjkFaceFolder, loadCjkFallbackFaces } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/fallbackFaces";
import { annotationCjkFonts, pageCjkFonts } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/pageCjkFonts";
import type { RendererPage } from "../renderer/rendererLibrary";
import type { DrawnDocument } from "./drawnDocument";

type FacedDocument = Pick<DrawnDocument, "file" | "cMapUrl" | "renderState">;

/**
 * Puts faces into the page's fonts that stand in for the CJK fonts which a page of the drawing names and doesn't hold.
 * True when it is to be drawn with them, which the renderer worker can't do.
 */
export function loadCjkFaces(document: FacedDocument, rendererPage: RendererPage): Promise<boolean> {
  return loadFaces(document, rendererPage, document.renderState.usesCjkFaces, pageCjkFonts);
}

/** As `loadCjkFaces`, for the annotations of a page. */
export function loadAnnotationFaces(document: FacedDocument, rendererPage: RendererPage): Promise<boolean> {
  return loadFaces(document, rendererPage, document.renderState.annotationsUseCjkFaces, annotationCjkFonts);
}

function loadFaces(
  { file, cMapUrl }: FacedDocument,
  rendererPage: RendererPage,
  answers: WeakMap<RendererPage, Promise<boolean>>,
  fontsOf: typeof pageCjkFonts | typeof annotationCjkFonts,
): Promise<boolean> {
  const { objects } = file;
  const { ref } = rendererPage;
  const folder = cMapUrl ? cjkFaceFolder(cMapUrl) : null;
  if (isSwitchedOff() || !objects || !folder || !ref) return Promise.resolve(false);
  const known = answers.get(rendererPage);
  if (known) return known;
  const load = async () => {
    const page = objects.dict(objects.get(ref.num));
    const fonts = page ? await fontsOf(objects, page) : [];
    const isComplete = await loadCjkFallbackFaces(fonts, folder);
    // Faces that couldn't be had are asked for again at the next render.
    if (!isComplete && fonts.length > 0) answers.delete(rendererPage);
    return isComplete;
  };
  const loading = load().catch((error) => {
    answers.delete(rendererPage);
    throw error;
  });
  answers.set(rendererPage, loading);
  return loading;
}

/** By whoever looks into a drawing. */
function isSwitchedOff(): boolean {
  return (globalThis as { __noCjkFallback?: unknown }).__noCjkFallback === true;
}

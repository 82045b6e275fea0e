import { cjkFaceFolder, loadCjkFallbackFaces } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/fallbackFaces";
import { pageCjkFonts } from "@quorvel/fonts/pdf-fonts/vertical-and-cjk/pageCjkFonts";
import type { RendererPage } from "../renderer/rendererLibrary";
import type { DrawnDocument } from "./drawnDocument";

/**
 * Puts faces into the page's fonts that stand in for the CJK fonts which a page of the drawing names and doesn't hold.
 * True when it is to be drawn with them, which the renderer worker can't do.
 */
export async function loadCjkFaces(
  { file, cMapUrl, renderState }: DrawnDocument,
  rendererPage: RendererPage,
): Promise<boolean> {
  const { objects } = file;
  const { ref } = rendererPage;
  const folder = cMapUrl ? cjkFaceFolder(cMapUrl) : null;
  if (isSwitchedOff() || !objects || !folder || !ref) return false;
  const known = renderState.usesCjkFaces.get(rendererPage);
  if (known !== undefined) return known;
  const page = objects.dict(objects.get(ref.num));
  const fonts = page ? pageCjkFonts(objects, page) : [];
  const isComplete = await loadCjkFallbackFaces(fonts, folder);
  // Faces that couldn't be had are asked for again at the next render.
  if (isComplete || fonts.length === 0) renderState.usesCjkFaces.set(rendererPage, isComplete);
  return isComplete;
}

/** By whoever looks into a drawing. */
function isSwitchedOff(): boolean {
  return (globalThis as { __noCjkFallback?: unknown }).__noCjkFallback === true;
}

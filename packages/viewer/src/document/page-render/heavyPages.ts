import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { hasLongPath } from "../../rendering/coarse-pass/longPaths";
import { contentSize } from "../../rendering/coarse-pass/pageStreams";
import type { RendererPage } from "../renderer/rendererLibrary";

/** In bytes of content. A page with less is drawn before a coarse picture of it would be. */
const MIN_HEAVY_BYTES = 262_144;

/** The object of a page that takes long to draw; null for any other, and while the file's objects aren't known. */
export function heavyPage(objects: PdfObjects | null, { ref }: RendererPage): PdfDict | null {
  const page = objects && ref && objects.dict(objects.get(ref.num));
  return page && contentSize(objects, page, MIN_HEAVY_BYTES) >= MIN_HEAVY_BYTES ? page : null;
}

/** Whether a page may keep the thread that draws it from everything else, also one whose objects aren't known yet. */
export function mayBlock(objects: PdfObjects | null, rendererPage: RendererPage): boolean {
  if (!objects || heavyPage(objects, rendererPage)) return true;
  const page = rendererPage.ref && objects.dict(objects.get(rendererPage.ref.num));
  return page ? hasLongPath(objects, page) : false;
}

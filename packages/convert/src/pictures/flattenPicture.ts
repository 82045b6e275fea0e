import { ANNOTATION_MODE } from "@quorvel/viewer/document/renderer/types";
import { withOpenFile } from "./openFile";

interface FlattenRequest {
  /** A file of one page. */
  readonly pdf: Uint8Array;
  readonly widthPx: number;
  readonly heightPx: number;
}

/** Draws a page on nothing, as a PNG file that can stand in place of what it was drawn from; null when that can't be done. */
export function renderFlattenPicture({ pdf, widthPx, heightPx }: FlattenRequest): Promise<Uint8Array | null> {
  return withOpenFile(pdf, undefined, async (document) => {
    const page = await document.readPage(0);
    const canvas = new OffscreenCanvas(widthPx, heightPx);
    const canvasContext = canvas.getContext("2d");
    if (!page || !canvasContext) return null;
    const viewport = page.getViewport({ scale: widthPx / page.getViewport({ scale: 1 }).width });
    const options = { annotationMode: ANNOTATION_MODE.none, background: "rgba(0,0,0,0)" };
    await page.render({ canvasContext, viewport, ...options }).promise;
    const picture = await canvas.convertToBlob({ type: "image/png" }).catch(() => null);
    return picture && new Uint8Array(await picture.arrayBuffer());
  });
}

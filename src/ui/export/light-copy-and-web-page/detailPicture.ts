import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { DetailRenderRequest } from "@quorvel/editing/content/clean-up/dense-detail/flattenDenseDetail";
import { ANNOTATION_MODE } from "@quorvel/viewer/document/renderer/rendererLibrary";

const CLEAR = "rgba(0,0,0,0)";

/** Draws the one page of a file over nothing, as a PNG. */
export async function detailPicture({ pdf, box, widthPx, heightPx }: DetailRenderRequest): Promise<Uint8Array | null> {
  const [{ withOpenFile }, { encodePicture }] = await Promise.all([
    import("@quorvel/convert/pictures/openFile"),
    import("@quorvel/convert/pictures/drawnPages"),
  ]);
  return withOpenFile(pdf, undefined, async (document) => {
    const page = await document.readPage(0);
    if (!page) return null;
    const canvas = Object.assign(globalThis.document.createElement("canvas"), { width: widthPx, height: heightPx });
    const canvasContext = canvas.getContext("2d");
    if (!canvasContext) return null;
    // Both sides are whole pixels, so the scales of the two directions differ a little.
    const [scaleX, scaleY] = [widthPx / rectWidth(box), heightPx / rectHeight(box)];
    await page.render({
      canvasContext,
      viewport: page.getViewport({ scale: scaleX, rotation: 0 }),
      transform: [1, 0, 0, scaleY / scaleX, 0, 0],
      annotationMode: ANNOTATION_MODE.none,
      background: CLEAR,
    }).promise;
    return (await encodePicture(canvas, "png")).bytes;
  });
}

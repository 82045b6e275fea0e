/** Parts of a scanned page as pictures. */

import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { composeMatrices, invertMatrix, rotationAboutPoint, translationMatrix } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PixelBox, ScanPicture } from "@quorvel/text/scan/scanPixels";

export interface ScanArea extends ScanPicture {
  /** Pixels a page unit. */
  readonly scale: number;
}

/**
 * Page y runs up and picture y runs down, so the box's top edge `y2` becomes the smaller `y1`.
 * With `rect.y2` 100 and scale 4, a box from y 35.5 to 54 covers rows 184 to 258. The result is
 * neither rounded nor clipped to the picture.
 */
export function toPixels({ rect, scale }: ScanArea, box: Rect): PixelBox {
  return {
    x1: (box.x1 - rect.x1) * scale,
    y1: (rect.y2 - box.y2) * scale,
    x2: (box.x2 - rect.x1) * scale,
    y2: (rect.y2 - box.y1) * scale,
  };
}

/**
 * Undoes `toPixels` for the same area, the swap of the y edges included.
 */
export function toPage({ rect, scale }: ScanArea, box: PixelBox): Rect {
  return {
    x1: rect.x1 + box.x1 / scale,
    y1: rect.y2 - box.y2 / scale,
    x2: rect.x1 + box.x2 / scale,
    y2: rect.y2 - box.y1 / scale,
  };
}

export type DrawArea = (rect: Rect, scale: number) => Promise<ScanArea>;

/**
 * Gives work the means to draw areas of a page as it is now, seen so that text at that angle is level (`levelText`). Markups
 * would become part of the paper: they are left out.
 */
export async function withPagePictures<Result>(
  page: PageIndex,
  angle: number,
  work: (draw: DrawArea) => Promise<Result>,
): Promise<Result> {
  const [{ openPlainDocument }, { drawPageForOcr, releaseCanvases }, bytes] = await Promise.all([
    import("@quorvel/viewer/document/opening/plainDocument"),
    import("@quorvel/text/ocr/engine"),
    engineInFront().readDocumentBytes(),
  ]);
  if (!bytes) throw new Error("no drawing is open");
  const { document, close } = await openPlainDocument(bytes);
  try {
    // `page` counts from 0, `getPage` from 1.
    const drawn = await document.getPage(page + 1);
    // Awaited here, or `finally` would close the document while `work` still draws. For the same
    // reason `draw` can't be used once `work` has settled.
    return await work(async (rect, scale) => {
      const viewport = drawn.getViewport({ scale: scale / drawn.userUnit, rotation: 0 });
      // Leads from viewport pixels back to page units, turns the text level, brings the rect's top
      // left corner to 0, 0 and last scales, with y turned to run down.
      const transform = composeMatrices(
        invertMatrix(viewport.transform as unknown as Matrix),
        rotationAboutPoint(-degToRad(angle), ORIGIN),
        translationMatrix(-rect.x1, -rect.y2),
        [scale, 0, 0, -scale, 0, 0],
      );
      const size = { width: rectWidth(rect) * scale, height: rectHeight(rect) * scale };
      const canvas = await drawPageForOcr(drawn, viewport, size, transform);
      const { width, height } = canvas;
      const { data } = canvas.getContext("2d")!.getImageData(0, 0, width, height);
      releaseCanvases([canvas]);
      // A canvas has whole pixels where `size` may have fractions, so `x2` and `y1` are worked out
      // again from the real size. `toPixels` and `toPage` then agree with the pixels.
      return {
        width,
        height,
        data,
        rect: { ...rect, x2: rect.x1 + width / scale, y1: rect.y2 - height / scale },
        scale,
      };
    });
  } finally {
    await close();
  }
}

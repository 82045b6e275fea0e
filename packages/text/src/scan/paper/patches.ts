/** Parts of scans that are drawn anew. */
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PixelBox, RgbPicture, ScanPixels } from "../scanPixels";

/** The box has whole coordinates inside the scan. */
export interface ScanPatch extends RgbPicture {
  readonly box: PixelBox;
}

/** A part of the scan as it is. */
export function scanPatch({ width, data }: ScanPixels, box: PixelBox): ScanPatch {
  const size = { width: rectWidth(box), height: rectHeight(box) };
  const rgb = new Uint8Array(3 * size.width * size.height);
  let to = 0;
  for (let y = box.y1; y < box.y2; y++) {
    for (let x = box.x1; x < box.x2; x++) {
      const from = 4 * (y * width + x);
      rgb[to++] = data[from]!;
      rgb[to++] = data[from + 1]!;
      rgb[to++] = data[from + 2]!;
    }
  }
  return { ...size, box, rgb };
}

/** A part of a picture. The box has whole coordinates inside it. */
export function cutPicture({ width, rgb }: RgbPicture, { x1, y1, x2, y2 }: PixelBox): RgbPicture {
  const size = { width: x2 - x1, height: y2 - y1 };
  const cut = new Uint8Array(3 * size.width * size.height);
  for (let row = 0; row < size.height; row++) {
    const from = 3 * ((y1 + row) * width + x1);
    cut.set(rgb.subarray(from, from + 3 * size.width), 3 * row * size.width);
  }
  return { ...size, rgb: cut };
}

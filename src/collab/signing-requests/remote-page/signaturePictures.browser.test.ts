/*
 * Checks that a photo with a sideways mark comes back upright, even if redrawing makes it outgrow
 * the size limit.
 */
import { expect, test } from "vitest";
import { readSignaturePicture } from "./signaturePictures";

/** Says that the camera was held sideways. */
const SIDEWAYS = Uint8Array.of(
  ...[0xff, 0xe1, 0, 34, ...new TextEncoder().encode("Exif\0\0MM"), 0, 42, 0, 0, 0, 8],
  ...[0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0],
);

test("a photo of a signature that was taken sideways is taken, and upright, though it is larger then", async () => {
  const canvas = new OffscreenCanvas(2700, 1800);
  const context = canvas.getContext("2d")!;
  const paper = context.createImageData(canvas.width, canvas.height);
  let grain = 1;
  // Noise compresses badly, which keeps the JPEG large where plain paper would shrink to little.
  for (let at = 0; at < paper.data.length; at++) {
    grain = (grain * 16807) % 2147483647;
    paper.data[at] = at % 4 === 3 ? 255 : 150 + (grain % 60);
  }
  context.putImageData(paper, 0, 0);
  const photo = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.7 });
  // The mark goes in behind the first two bytes, which open every JPEG.
  const picture = await readSignaturePicture(new Blob([photo.slice(0, 2), SIDEWAYS, photo.slice(2)]));
  const { width, height } = await createImageBitmap(await (await fetch(picture!)).blob());
  // Upright, 2700 by 1800 becomes 1800 by 2700: 1.5, also when scaled down.
  expect(height / width).toBeCloseTo(1.5, 2);
});

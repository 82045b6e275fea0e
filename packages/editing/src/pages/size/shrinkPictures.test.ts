/*
 * Checks the picture shrinker in three parts: the run over a whole file, the estimate made without
 * changing it, and the texts written for people. The file for the first two comes from `drawing`,
 * while the text tests use reports and places written by hand, so their expected numbers can be
 * worked out from the values beside them.
 */
import { expect, test } from "vitest";
import { testPage, testPdf, testStream } from "../testPdfs";
import {
  describeImage,
  estimateShrink,
  formatShrinkReport,
  keptImages,
  type ShrinkReport,
  shrinkImagesOnly,
} from "./shrinkPictures";

/** A page with a noisy picture of 120 by 120 pixels, one inch wide. */
function drawing(filler = 0): Uint8Array {
  // Three samples for each pixel make 43,200 positions. Each is written below as two hex digits,
  // so the stream takes over 86,000 bytes, well above the 4096 under which pictures are left
  // alone.
  const pixels = Array.from({ length: 120 * 120 * 3 }, (_, at) => String.fromCharCode(97 + ((at * at) % 13)));
  // 120 pixels are drawn across 72 points by the `cm` below, which makes 120 dpi. The estimate
  // test depends on that number.
  const entries = "/Subtype /Image /Width 120 /Height 120 /BitsPerComponent 8 /ColorSpace /DeviceRGB";
  return testPdf({
    3: testPage("/Contents 4 0 R /Resources << /XObject << /I 5 0 R >> >>"),
    4: testStream(`72 0 0 72 0 0 cm /I Do ${" ".repeat(filler)}`),
    5: testStream(
      `${pixels.map((_, at) => ((at * 31) % 256).toString(16).padStart(2, "0")).join("")}>`,
      `${entries} /Filter [/FlateDecode]`,
    ),
  });
}

test("a file whose pictures can't be shrunk comes back as it is", async () => {
  const bytes = drawing();
  const { bytes: same, report } = await shrinkImagesOnly(bytes);
  // The same array must come back, since no picture was recompressed and so nothing was saved.
  expect(same).toBe(bytes);
  expect(report).toMatchObject({ images: 1, changed: 0, skipped: 1, saved: 0, savedPercent: 0 });
  // One reason, counted once; its wording is left open here.
  expect(Object.values(report.skippedBecause)).toEqual([1]);
  expect(formatShrinkReport(report)).not.toContain("Changed images");
});

test("the estimate counts what is finer than the target", async () => {
  const estimate = (targetDpi: number, jpegQuality: number) => estimateShrink(drawing(), { targetDpi, jpegQuality });
  const { images, imageBytes, saveAbout } = await estimate(60, 75);
  expect(images).toBe(1);
  // Going from 120 to 60 dpi leaves 60 by 60 pixels. Quality 75 is taken as 1.6 bits for each, so
  // the new picture takes 720 bytes.
  expect(saveAbout).toBe(imageBytes - (60 * 60 * 1.6) / 8);
  // The estimate stops growing at quality 95, so 100 gives the same number.
  expect((await estimate(60, 95)).saveAbout).toBe((await estimate(60, 100)).saveAbout);
});

/**
 * In points: 72 are one inch, so a width of 144 is 2 in or 50.8 mm, and the height of 36 is 0.5 in
 * or 12.7 mm.
 */
const at = (width: number) => ({ page: 2, left: 72, top: 0, width, height: 36 });

// Without a place the unit has no effect. In the last row the width of 1.2 m turns "metric" to
// metres for all four lengths, so 25.4 mm is rounded to 0.03 m and 12.7 mm to 0.01 m.
test.each([
  [{ id: "12 0" }, "mm", "Image 12 0"],
  [{ id: "inline", inline: true }, "mm", "Inline image"],
  [{ id: "1 0", at: at(144) }, "in", "Page 2, left 1 in, top 0 in, 2 x 0.5 in"],
  [{ id: "inline", inline: true, at: at(144) }, "metric", "Page 2, left 25.4 mm, top 0 mm, 50.8 x 12.7 mm (inline)"],
  [{ id: "1 0", at: at((1.2 / 0.0254) * 72) }, "metric", "Page 2, left 0.03 m, top 0 m, 1.2 x 0.01 m"],
] as const)("the place of %j in %s", (image, unit, text) => expect(describeImage(image, unit)).toBe(text));

test("the report as a text", () => {
  // 12,595 bytes are 12.3 KB, and 2 ** 21 are exactly 2.00 MB.
  const sizes = { width: 600, height: 400, newWidth: 150, newHeight: 100, before: 2 ** 21, after: 12_595 };
  const report: ShrinkReport = {
    before: 3 * 2 ** 20,
    after: 2 ** 20,
    saved: 2 ** 21,
    savedPercent: 66.7,
    images: 3,
    changed: 1,
    skipped: 2,
    skippedBecause: { "already small": 2 },
    largest: { id: "5 0", before: 2 ** 21, after: 12_595 },
    details: [{ id: "5 0", ...sizes, status: "changed", kind: "JPEG", psnr: 41.2 }],
    options: { jpegQuality: 75, targetDpi: 150 },
  };
  expect(formatShrinkReport(report, "plan.pdf")).toBe(`Shrink images only - plan.pdf
Settings: JPEG quality 75, maximum 150 dpi. Text, fonts, vectors, annotations, fields, bookmarks and layers were not touched.
Size: 3.00 MB before, 1.00 MB after, saved 66.7% (2.00 MB).
Images: 3 found, 1 changed, 2 left as they were.
  - 2 left: already small
Largest image (Image 5 0): 2.00 MB before, 12.3 KB after.
Changed images (quality is PSNR in dB on a small copy; above 40 is hard to tell from the original):
  - Image 5 0: 600x400 to 150x100, 2.00 MB to 12.3 KB, JPEG, quality 41.2 dB
`);
});

test("no savings are told of pictures that stay as they were", () => {
  // The two recompressed pictures move to the skipped ones, beside the one mask, so the reasons
  // still add up to three.
  const counts = { images: 3, downsampled: 1, recompressed: 2, bytesBefore: 900, bytesAfter: 400 };
  expect(keptImages({ ...counts, skipped: { "image mask": 1 } })).toEqual({
    ...{ images: 3, downsampled: 0, recompressed: 0, bytesBefore: 900, bytesAfter: 900 },
    skipped: { "image mask": 1, "the whole file did not get smaller": 2 },
    details: undefined,
  });
});

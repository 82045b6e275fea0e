/*
 * Checks how a picture's header is read and how the picture becomes a page, with a one-pixel PNG
 * and JPEG bytes that hold little more than headers, so that sizes and resolutions can be set at
 * will.
 */
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { imagePagePdf, readImageFacts } from "./picturePages";

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DQAAAEgQGALFXOsAAAAABJRU5ErkJggg==",
  "base64",
);

/** With a chunk that gives its pixels per metre. The library doesn't check the sums behind the chunks. */
function pngOf(perMetre: number): Uint8Array {
  const chunk = Buffer.alloc(21);
  chunk.writeUInt32BE(9, 0);
  chunk.write("pHYs", 4, "latin1");
  chunk.writeUInt32BE(perMetre, 8);
  chunk.writeUInt32BE(perMetre, 12);
  chunk[16] = 1;
  // The first 33 bytes are the signature and the IHDR chunk. The new chunk goes right behind them
  // because the search for a resolution stops at IDAT.
  return Buffer.concat([PNG.subarray(0, 33), chunk, PNG.subarray(33)]);
}

function jpegOf(width: number, height: number, units: number, density: number): Uint8Array {
  const bytes = Buffer.from([
    ...[0xff, 0xd8, 0xff, 0xe0, 0, 16, 0x4a, 0x46, 0x49, 0x46, 0, 1, 1, units, 0, density & 255, 0, 0, 0, 0],
    ...[0xff, 0xff, 0xc0, 0, 17, 8, 0, 0, 0, 0, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0],
  ]);
  bytes.writeUInt16BE(density, 14);
  bytes.writeUInt16BE(height, 26);
  bytes.writeUInt16BE(width, 28);
  return bytes;
}

test("pictures tell their size and resolution", () => {
  expect([11_811, 7874, 23_622].map((perMetre) => readImageFacts(pngOf(perMetre)).dpi)).toEqual([300, 200, 600]);
  expect(readImageFacts(PNG)).toEqual({ type: "png", width: 1, height: 1, dpi: null });
  expect(readImageFacts(jpegOf(2480, 3508, 1, 300))).toEqual({ type: "jpg", width: 2480, height: 3508, dpi: 300 });
  // Unit 2 counts per centimetre: 118 * 2.54 = 299.72, rounded to 300.
  expect(readImageFacts(jpegOf(8, 8, 2, 118)).dpi).toBe(300);
  expect(() => readImageFacts(Buffer.from("GIF89a, which is another format altogether"))).toThrow(
    "Only PNG and JPEG pictures can be inserted.",
  );
  expect(() => readImageFacts(jpegOf(20_000, 20_000, 0, 1))).toThrow("over 100 million pixels");
  // Zeros are no picture either, so this message shows that the length is checked before the
  // format.
  expect(() => readImageFacts(new Uint8Array(40_000_001))).toThrow("over 40 MB");
});

test("a picture becomes a page of its size on paper", async () => {
  // One pixel at 12 dpi is 72 / 12 = 6 points wide: the resolution given wins over the file's 300.
  const { bytes, width, height } = await imagePagePdf(pngOf(11_811), 12);
  expect([faultsOf(bytes), width, height]).toEqual(["", 6, 6]);
  // Neither the resolution given nor a page this small is possible.
  expect(await imagePagePdf(pngOf(11_811), 5)).toMatchObject({ width: 3, height: 3 });
  // The cut falls right behind the width, so the size can still be read and it is the embedding
  // that fails.
  await expect(imagePagePdf(jpegOf(1, 1, 0, 0).slice(0, 30))).rejects.toThrow("The picture could not be read");
});

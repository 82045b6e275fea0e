/*
 * Checks in a real browser how pictures are made smaller and how their originals are kept and
 * brought back. The first test feeds fitJpeg made-up encoder answers, the second uses real JPEG
 * coding, and the third fills the store past its limits.
 */
import { expect, test } from "vitest";
import { keepOriginal, OriginalsStore, restoreOriginalJpeg } from "./originals";
import { fitJpeg, recodeJpeg } from "./shrinkToolPictures";

test("a large picture gets smaller until it fits, or is given up", async () => {
  const asked: [number, number, number][] = [];
  // Too large, empty, then small enough. After these the encoder gives null, so the second fitJpeg
  // call fails at every try.
  const answers = [2_000_000, 0, 700_000];
  const encode = async (_: Uint8Array, { width, height }: { width: number; height: number }, quality: number) => {
    asked.push([width, height, quality]);
    const size = answers.shift();
    return size === undefined ? null : new Uint8Array(size);
  };
  const picture = { index: 0, bytes: new Uint8Array(2_000_000), width: 4000, height: 3000 };
  expect((await fitJpeg(picture, encode))?.length).toBe(700_000);
  // The pixel limit decides: sqrt(1,000,000 / 12,000,000) is about 0.2887, and 4000 times that is
  // 1155.
  expect(asked[0]).toEqual([1155, 866, 0.86]);
  // The 2,000,000 byte answer scales by 0.9 * sqrt(0.4), about 0.569, to 657; the empty one by 0.7
  // to 460.
  expect(asked.map(([width]) => width)).toEqual([1155, 657, 460]);
  expect(await fitJpeg(picture, encode)).toBeNull();
  // Three tries of the first call and five of the second.
  expect(asked).toHaveLength(8);
});

test("the original of a picture comes back for placing", async () => {
  const canvas = new OffscreenCanvas(400, 200);
  canvas.getContext("2d")!.fillRect(0, 0, 200, 200);
  const original = new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg" })).arrayBuffer());
  const smaller = (await recodeJpeg(original, { width: 100, height: 50 }, 0.8))!;
  expect(await createImageBitmap(new Blob([smaller as BlobPart]))).toMatchObject({ width: 100, height: 50 });
  expect(await recodeJpeg(new Uint8Array(9), { width: 1, height: 1 }, 0.8)).toBeNull();

  const shapeOf = (bytes: Uint8Array) =>
    `<xfdf image="data:image/jpeg;base64,${btoa(String.fromCharCode(...bytes))}"/>`;
  expect(await restoreOriginalJpeg(shapeOf(smaller))).toBeNull();
  await keepOriginal(smaller, original);
  expect(await restoreOriginalJpeg(shapeOf(smaller))).toBe(shapeOf(original));
  expect(await restoreOriginalJpeg("<xfdf/>")).toBeNull();
});

test("the oldest originals make room", async () => {
  const store = new OriginalsStore();
  for (let index = 0; index < 17; index++) {
    await store.put(`${index}`, new Uint8Array(8));
    // Age is kept in milliseconds, so a pause gives each entry its own time.
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  const kept = await Promise.all(["0", "1", "16"].map((key) => store.get(key)));
  expect(kept.map((bytes) => bytes?.length)).toEqual([undefined, 8, 8]);
  await store.put("large", new Uint8Array(31_999_990));
  // 31,999,990 bytes leave room for 10 more, which is one original of 8 bytes: the newest.
  expect([await store.get("15"), (await store.get("16"))?.length]).toEqual([null, 8]);
});

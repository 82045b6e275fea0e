/*
 * Loads the real fonts and draws with them, so it needs a browser's FontFace and OffscreenCanvas.
 * Each test awaits loadScanFaces first, since a canvas falls back to another font without an error
 * while a family isn't loaded. The promise is shared, so later calls load nothing again. Masks are
 * then judged by their size, their ink and the rows it reaches.
 */
import { expect, test } from "vitest";
import type { CoverageMask } from "../scanPixels";
import { faceLetterMask, loadScanFaces, measureFaceShapes, scanFaceFont, typedWordMask } from "./scanFaces";
import { rankScanFaces } from "./scanShape";

function inkedRows({ width, coverage }: CoverageMask): [number, number] {
  const inked = [...coverage.keys()].filter((pixel) => coverage[pixel]! >= 0.5);
  return [Math.floor(inked[0]! / width), Math.floor(inked.at(-1)! / width)];
}

test("all typefaces load, once, and each is told from the others", async () => {
  const faces = await loadScanFaces();
  expect(faces.join()).toBe("Caladea,Caladea Bold,Carlito,Carlito Bold,Open Sans,Roboto,Roboto Mono,Inter,Nunito");
  expect(await loadScanFaces()).toBe(faces);
  expect(scanFaceFont("Caladea Bold", 20)).toBe('700 20px "QuorvelScan58 Caladea Bold"');

  const words = ["Ground", "floor", "3/4", "--"];
  const shapes = measureFaceShapes(faces, words, 30);
  expect(shapes.map(({ id }) => id)).toEqual(faces);
  // A face scores 0 against itself, and ties keep their order, so an earlier face that also rounds
  // to 0 would take first place and fail here.
  for (const { id, shape } of shapes) expect(rankScanFaces(shape, shapes)[0]?.id).toBe(id);
  expect(measureFaceShapes(faces, ["--"], 30)).toEqual([]);
});

test("a word is as high as the old one, narrowed a little where it has to be", async () => {
  await loadScanFaces();
  const draw = (word: string, width: number, options = {}) =>
    typedWordMask("Roboto", word, { width, height: 40 }, { reference: "HALL", ...options });
  const { mask, need, above } = draw("FLOOR", 400);
  expect([above, mask!.height]).toEqual([1, 42]); // an O is a little higher than an H, on both sides
  // A box of 0.9 of the need is above the usual limit of 0.88, so the word is squeezed; 0.85 is
  // below it and gives no mask until leastCondensing lowers the limit.
  expect(draw("FLOOR", Math.ceil(0.9 * need)).mask).not.toBeNull();
  expect(draw("FLOOR", Math.floor(0.85 * need))).toEqual({ mask: null, above: 0, need });
  expect(draw("FLOOR", Math.floor(0.85 * need), { leastCondensing: 0.5 }).mask).not.toBeNull();
  expect(draw("Page", 400).mask!.height).toBeGreaterThan(45);

  const ink = (stroke: number) => draw("HALL", 400, { stroke }).mask!.coverage.reduce((sum, value) => sum + value, 0);
  expect(ink(8)).toBeGreaterThan(1.25 * ink(5));
});

test("letters tell how high their kind is", async () => {
  await loadScanFaces();
  const capital = faceLetterMask("Inter", "B")!;
  const small = faceLetterMask("Inter", "a")!;
  const digit = faceLetterMask("Inter", "4")!;
  expect(capital.unit).toBe(capital.capHeight);
  expect(digit.unit).toBe(capital.unit);
  expect(small.unit).toBeLessThan(0.85 * capital.unit);
  // The base is the row just under the letter's foot, so a B's last inked row is one less.
  expect(inkedRows(capital)[1]).toBe(capital.base - 1);
  expect(faceLetterMask("Inter", " ")).toBeNull();
});

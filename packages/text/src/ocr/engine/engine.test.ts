import { degToRad } from "@quorvel/core/geometry/numbers";
import { expect, test } from "vitest";
import type { ScanPixels } from "../../scan/scanPixels";
import { withFootMark } from "./footMarks";
import { OcrEngine, ocrEngineParams } from "./ocrEngine";
import { lineInkShare, ocrModeFor, pageKindFromLines } from "./pageKind";
import { ocrRenderScale } from "./readPage";
import { otsuThreshold, skewAngle, unrotateOcrPoint } from "./scanPreparation";

const SIDE = 400;

/** A white picture with ink where `isInk` says so. */
function grey(isInk: (x: number, y: number) => boolean): Uint8Array {
  return Uint8Array.from({ length: SIDE * SIDE }, (_, at) => (isInk(at % SIDE, Math.floor(at / SIDE)) ? 20 : 250));
}

/**
 * One level goes into all four bytes of a pixel, alpha too, which `greyAt` doesn't read.
 */
const rgba = (levels: Uint8Array) => Uint8Array.from({ length: 4 * levels.length }, (_, at) => levels[at >> 2]!);

test("a page of lines is a drawing, one of specks is not", () => {
  const share = (isInk: (x: number, y: number) => boolean) => lineInkShare(rgba(grey(isInk)), SIDE, SIDE);
  const lines = (x: number, y: number) => x % 50 === 0 || y % 50 === 0;
  // A speck fills just one cell of 4 by 4 pixels, while a run must have 4 of the 100 cells of a
  // side to count as a line. So the share is 0.
  const specks = (x: number, y: number) => x % 16 < 4 && y % 16 < 4;
  expect([share(lines), share(specks), share(() => false)].map(pageKindFromLines)).toEqual([
    "drawing",
    "document",
    "document",
  ]);
  // The left part has 580 cells on lines and the right one 375 in specks: a share of about 0.61,
  // between the limits of 0.3 and 0.7.
  expect(pageKindFromLines(share((x, y) => (x < 150 ? lines(x, y) : specks(x, y))))).toBe("both");
  expect([ocrModeFor(5, 5), ocrModeFor(5, 6)]).toEqual(["document", "drawing"]);
});

test.each([2, -3.4, 0])("lines that lie %d degrees askew are found out, and points go back", (askew) => {
  const slope = Math.tan(degToRad(askew));
  // The remainder is taken twice because `%` keeps the sign, and `y + x * slope` falls below zero
  // for -3.4 degrees.
  const picture = grey((x, y) => (((y + x * slope) % 40) + 40) % 40 < 3);
  expect(otsuThreshold(picture)).toBe(20);
  expect(skewAngle(picture, { width: SIDE, height: SIDE })).toBeCloseTo(askew, 0);
  const back = unrotateOcrPoint(90, { width: 100, height: 60 })({ x: 50, y: 40 });
  expect(back).toEqual({ x: expect.closeTo(60), y: expect.closeTo(30) });
});

test("large pages get fewer pixels for a point", () => {
  expect(ocrRenderScale(595, 842)).toBeCloseTo(300 / 72);
  // Here the limit on pixels decides, with a scale of about 2.23; for the long strip below it is
  // the limit on the longest side.
  expect(2384 * 3370 * ocrRenderScale(2384, 3370) ** 2).toBeCloseTo(40e6, 0);
  expect(14400 * ocrRenderScale(14400, 20)).toBeCloseTo(16000);
});

test("who reads when the engine ends hears of it, and its worker is asked nothing more", async () => {
  const asked: string[] = [];
  const worker = {
    setParameters: async () => asked.push("parameters"),
    recognize: async () => asked.push("text"),
    terminate: async () => {},
  };
  const engine = new OcrEngine(worker as unknown as ConstructorParameters<typeof OcrEngine>[0]);
  const picture = { convertToBlob: async () => new Blob() } as unknown as OffscreenCanvas;
  // Not awaited, so that the engine ends while the picture is still being converted. The timeout
  // further down gives the abandoned reading time to run on, and a late call to the worker would
  // show in `asked`.
  const reading = engine.recognise(picture, ocrEngineParams(1));
  void engine.end();
  await expect(reading).rejects.toThrow("the OCR engine was stopped");
  await new Promise((resolve) => setTimeout(resolve));
  expect(asked).toEqual([]);
});

/**
 * In a word 20 rows high. The degree sign ends as high up as a foot mark, so both are marks in the
 * picture, and the inch or minute marks have to tell lengths from angles.
 */
const SIGNS: Readonly<Record<string, readonly [width: number, top: number, bottom: number]>> = {
  ...{ d: [10, 0, 20], "'": [3, 0, 7], "°": [7, 0, 7], "-": [6, 10, 12], ".": [3, 17, 20] },
};

/** A word of plain blocks: digits, marks at the top and a hyphen. */
function wordOf(signs: string): ScanPixels {
  const width = 14 * signs.length;
  const levels = new Uint8Array(width * 20).fill(250);
  for (const [index, sign] of [...signs].entries()) {
    const [wide, top, bottom] = SIGNS[sign]!;
    for (let y = top; y < bottom; y++) levels.fill(20, y * width + 14 * index, y * width + 14 * index + wide);
  }
  return { width, height: 20, data: rgba(levels) };
}

test.each([
  ['3-0"', "d'-d''", "3'-0\""],
  ['127-6"', "dd'-d''", "12'-6\""],
  ['10°-11"', "dd'-dd''", "10'-11\""],
  ['6-01/2"', "d'-dddd''", "6'-01/2\""],
  ["6-0", "d'-d", "6'-0"],
  ['169"', "dd'd''", "16'9\""],
  ['12-6"', "dd-d''", '12-6"'], // up to six inches
  ["45°30'", "dd°dd'", "45°30'"],
  ["45°-10'", "dd°-dd'", "45°-10'"],
  ["2.50", "d.dd", "2.50"],
])("a length that was read as %s gets its marks from the picture alone", (text, signs, marked) => {
  expect(withFootMark(text, wordOf(signs))).toBe(marked);
});

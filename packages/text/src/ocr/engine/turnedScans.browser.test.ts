/*
 * Checks the turning of scans and the reading of drawings in several directions without running
 * real recognition. Ready-made words come back instead: for scans, the colour near the top left
 * decides how sure they are; for drawings, the picture's width and the order of calls pick the
 * words.
 */
import { expect, test } from "vitest";
import type { RecognisedBlock } from "../recognisedText";
import type { OcrEngine } from "./ocrEngine";
import { ocrReadPage } from "./readPage";
import { sureWords, turnUpright } from "./turnedScans";

const found = (count: number, confidence: number, text = "door"): RecognisedBlock[] => {
  const word = { text, confidence, bbox: { x0: 20, y0: 10, x1: 40, y1: 20 } };
  return [{ paragraphs: [{ lines: [{ words: Array(count).fill(word) }] }] }];
};

/** A picture of 200 by 100 pixels whose text is right when the red corner is at the top left. */
function scan(): OffscreenCanvas {
  // Painted at the lower right, the corner reaches the top left by a half turn alone; quarter
  // turns bring it to the lower left or top right.
  const canvas = new OffscreenCanvas(200, 100);
  const context = canvas.getContext("2d")!;
  context.fillStyle = "#f00";
  context.fillRect(180, 80, 20, 20);
  return canvas;
}

const read = async (picture: OffscreenCanvas) => {
  const [red] = picture.getContext("2d")!.getImageData(5, 5, 1, 1).data;
  return found(10, red === 255 ? 95 : 40);
};

test("a scan of which little is sure is turned until it reads well", async () => {
  const turned = await turnUpright(scan(), found(10, 40), read);
  expect([turned?.canvas.width, turned?.canvas.height]).toEqual([200, 100]);
  expect(turned?.back({ x: 5, y: 10 })).toEqual({ x: expect.closeTo(195), y: expect.closeTo(90) });
  // Ten sure words of ten are more than half, so nothing is read again; in the next case no turn
  // reaches the least of three sure words.
  expect(await turnUpright(scan(), found(10, 95), read)).toBeNull();
  expect(await turnUpright(scan(), found(10, 40), async () => found(10, 40))).toBeNull();
});

test("walls and sideways letters that pass for signs don't outnumber the words of a plan", () => {
  const misread = ["=", "O", ":", ">"].flatMap((sign) => found(5, 95, sign));
  expect(sureWords([...misread, ...found(8, 96)])).toBe(8);
});

test("a drawing is read level, up and down, and each place once", async () => {
  const viewport = { width: 200, height: 100, transform: [1, 0, 0, -1, 0, 100] };
  const page = { getViewport: () => viewport, render: () => ({ promise: Promise.resolve() }) };
  const word = (text: string, confidence: number, x: number, y: number) => {
    return { text, confidence, bbox: { x0: x, y0: y, x1: x + 30, y1: y + 10 } };
  };
  let sides = 0;
  const engine = {
    recognise: async ({ width }: OffscreenCanvas) => {
      const level = [word("Kitchen", 95, 10, 10), word("9", 90, 60, 10), word("TOL2", 75, 100, 40)];
      // 7.10 runs up the page at the place where the level reading saw something else; a line looks like a letter.
      const sideways = [word("7.10", 92, 40, 105), word("I", 92, 5, 5)];
      const down = [word("Garden", 90, 20, 60)];
      // Both turned pictures are narrower than 200, so only the order of calls tells them apart:
      // the reading for text that runs up has to come first.
      const words = width === 200 ? level : [sideways, down][sides++]!;
      return [{ paragraphs: [{ lines: [{ words }] }] }];
    },
  };
  // Turned back, the middle of 7.10 goes from (55, 110) to (110, 45), inside the box of TOL2, and
  // its confidence of 92 beats 75.
  const words = await ocrReadPage(page as never, engine as unknown as OcrEngine, { layout: "drawing" });
  expect(words.map(({ text, dx, dy }) => [text, Math.round(dx), Math.round(dy)])).toEqual([
    ["Kitchen", 1, 0],
    ["9", 1, 0],
    ["7.10", 0, 1],
    ["Garden", 0, -1],
  ]);
});

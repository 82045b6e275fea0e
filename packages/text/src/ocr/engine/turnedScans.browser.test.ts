import { expect, test } from "vitest";
import type { RecognisedBlock } from "../recognisedText";
import { turnUpright } from "./turnedScans";

const found = (count: number, confidence: number): RecognisedBlock[] => {
  const word = { text: "door", confidence, bbox: { x0: 20, y0: 10, x1: 40, y1: 20 } };
  return [{ paragraphs: [{ lines: [{ words: Array(count).fill(word) }] }] }];
};

/** A picture of 200 by 100 pixels whose text is right when the red corner is at the top left. */
function scan(): OffscreenCanvas {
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
  expect(await turnUpright(scan(), found(10, 95), read)).toBeNull();
  expect(await turnUpright(scan(), found(10, 40), async () => found(10, 40))).toBeNull();
});

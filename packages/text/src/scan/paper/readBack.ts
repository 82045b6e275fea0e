import { type OcrEngine, ocrEngineParams, startOcrEngine } from "../../ocr/engine/ocrEngine";
import type { RgbPicture } from "../scanPixels";

/** Letters of this height in pixels are read well. */
const GOOD_HEIGHT = 48;
const MOST_ENLARGED = 4;
/** What the engine is told; the enlarged letters are as high as in a print of this resolution. */
const PIXELS_A_POINT = 4;

/** Kept for the page's life, a failed start too: a missing engine isn't asked for again with every word. */
let starting: Promise<OcrEngine | null> | null = null;

/** What the picture of a single word says; null when it can't be read here. `paper` is the grey that is put round it. */
export async function readBackWord(patch: RgbPicture, paper: number): Promise<string | null> {
  starting ??= startOcrEngine("eng").catch(() => null);
  const engine = await starting;
  if (!engine) return null;
  try {
    const blocks = await engine.recognise(framedWord(patch, paper), ocrEngineParams(PIXELS_A_POINT, "word"));
    const lines = blocks.flatMap(({ paragraphs }) => paragraphs.flatMap((paragraph) => paragraph.lines));
    return lines
      .flatMap(({ words }) => words.map(({ text }) => text))
      .join(" ")
      .trim();
  } catch {
    return null;
  }
}

/** Round the word, in heights of it. With more room the engine sees strokes beside the letters. */
const MARGIN = 0.2;

function framedWord({ width, height, rgb }: RgbPicture, paper: number): OffscreenCanvas {
  const data = new Uint8ClampedArray(4 * width * height).fill(255);
  for (let pixel = 0; pixel < width * height; pixel++) data.set(rgb.subarray(3 * pixel, 3 * pixel + 3), 4 * pixel);
  const word = new OffscreenCanvas(width, height);
  word.getContext("2d")!.putImageData(new ImageData(data, width, height), 0, 0);
  const scale = Math.min(MOST_ENLARGED, Math.max(1, GOOD_HEIGHT / height));
  const margin = Math.ceil(MARGIN * height);
  const canvas = new OffscreenCanvas(Math.ceil((width + 2 * margin) * scale), Math.ceil((height + 2 * margin) * scale));
  const context = canvas.getContext("2d")!;
  context.fillStyle = `rgb(${paper} ${paper} ${paper})`;
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = "high";
  context.drawImage(word, margin * scale, margin * scale, width * scale, height * scale);
  return canvas;
}

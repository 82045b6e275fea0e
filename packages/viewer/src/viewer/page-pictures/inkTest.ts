import type { RenderResult } from "../../rendering/planning/renderRequest";

/** In pixels: what a picture is judged by. */
const SIDE = 48;
const SAMPLES = SIDE * SIDE;

/** A channel from here on looks like white paper. */
const PAPER = 250;

let scratch: CanvasRenderingContext2D | null = null;

/** Whether a picture shows nothing but white paper. Only a sure answer counts: a picture is never held back on a guess. */
export function isBlankPicture({ pixels }: RenderResult): boolean {
  try {
    const samples = pixels instanceof ImageData ? sampleOf(pixels) : reducedPixels(pixels);
    return samples !== null && !hasInk(samples);
  } catch {
    return false;
  }
}

function sampleOf({ data }: ImageData): Uint8ClampedArray {
  const step = Math.max(Math.floor(data.length / 4 / SAMPLES), 1);
  const samples = new Uint8ClampedArray(Math.ceil(data.length / 4 / step) * 4);
  for (let from = 0, to = 0; from < data.length; from += step * 4, to += 4) {
    samples.set(data.subarray(from, from + 4), to);
  }
  return samples;
}

function reducedPixels(canvas: HTMLCanvasElement | OffscreenCanvas): Uint8ClampedArray | null {
  if (!scratch) {
    const made = document.createElement("canvas");
    made.width = SIDE;
    made.height = SIDE;
    scratch = made.getContext("2d", { willReadFrequently: true });
  }
  if (!scratch) return null;
  scratch.clearRect(0, 0, SIDE, SIDE);
  scratch.drawImage(canvas, 0, 0, SIDE, SIDE);
  return scratch.getImageData(0, 0, SIDE, SIDE).data;
}

function hasInk(samples: Uint8ClampedArray): boolean {
  for (let i = 0; i < samples.length; i += 4) {
    const isDark = samples[i] < PAPER || samples[i + 1] < PAPER || samples[i + 2] < PAPER;
    if (isDark && samples[i + 3] > 0) return true;
  }
  return false;
}

/** Which pixels are ink, and how they hang together. */
import { type PixelMap, takeShape } from "./pixelMaps";
import { luminanceAt, type PixelBox, type ScanPixels } from "./scanPixels";

/** Pixels that touch each other, also at a corner. */
export interface InkComponent {
  /** From 1: its mark in the labels. */
  readonly id: number;
  readonly box: PixelBox;
  readonly pixels: number;
}

export interface InkComponents {
  /** For each pixel the component that it belongs to, or 0. */
  readonly labels: Int32Array;
  /** In the order in which their first pixels stand. */
  readonly components: readonly InkComponent[];
}

/** The pixels of a box with whole sides that are darker than the cut. What lies outside the picture is paper. */
export function inkMapOf(pixels: ScanPixels, box: PixelBox, cut: number): PixelMap {
  const [width, height] = [Math.max(0, box.x2 - box.x1), Math.max(0, box.y2 - box.y1)];
  const on = new Uint8Array(width * height);
  const [firstX, lastX] = [Math.max(0, box.x1), Math.min(pixels.width, box.x2)];
  for (let y = Math.max(0, box.y1); y < Math.min(pixels.height, box.y2); y++) {
    for (let x = firstX; x < lastX; x++) {
      if (luminanceAt(pixels, y * pixels.width + x) < cut) on[(y - box.y1) * width + x - box.x1] = 1;
    }
  }
  return { width, height, on };
}

export function inkPerRow({ width, height, on }: PixelMap): Uint32Array {
  const counts = new Uint32Array(height);
  for (let pixel = 0; pixel < on.length; pixel++) counts[Math.floor(pixel / width)]! += on[pixel]!;
  return counts;
}

export function inkPerColumn({ width, on }: PixelMap): Uint32Array {
  const counts = new Uint32Array(width);
  for (let pixel = 0; pixel < on.length; pixel++) counts[pixel % width]! += on[pixel]!;
  return counts;
}

/** How wide the ink of the rows is, from its first column to its last; 0 without ink. */
export function inkWidth({ width, height, on }: PixelMap, firstRow: number, endRow: number): number {
  let [left, right] = [width, -1];
  for (let y = Math.max(0, firstRow); y < Math.min(height, endRow); y++) {
    for (let x = 0; x < width; x++) {
      if (!on[y * width + x]) continue;
      left = Math.min(left, x);
      right = Math.max(right, x);
    }
  }
  return Math.max(0, right - left + 1);
}

export function inkComponents({ width, height, on }: PixelMap): InkComponents {
  const labels = new Int32Array(on.length);
  const components: InkComponent[] = [];
  const left = { width, height, on: on.slice() };
  for (let first = 0; first < on.length; first++) {
    if (!left.on[first]) continue;
    const id = components.length + 1;
    const shape = takeShape(left, first);
    let [x1, y1, x2, y2] = [width, height, 0, 0];
    for (const pixel of shape) {
      const [x, y] = [pixel % width, Math.floor(pixel / width)];
      labels[pixel] = id;
      x1 = Math.min(x1, x);
      y1 = Math.min(y1, y);
      x2 = Math.max(x2, x + 1);
      y2 = Math.max(y2, y + 1);
    }
    components.push({ id, box: { x1, y1, x2, y2 }, pixels: shape.length });
  }
  return { labels, components };
}

const LONGEST_RUN = 65_535;

/** For each pixel that is set, how long the runs of set pixels through it are, across and down. */
export function runLengths(width: number, height: number, set: Uint8Array): { across: Uint16Array; down: Uint16Array } {
  const across = new Uint16Array(set.length);
  const down = new Uint16Array(set.length);
  const measure = (lengths: Uint16Array, start: number, count: number, step: number) => {
    for (let i = 0; i < count; ) {
      let end = i;
      while (end < count && set[start + end * step]) end++;
      for (let at = i; at < end; at++) lengths[start + at * step] = Math.min(LONGEST_RUN, end - i);
      i = end + 1;
    }
  };
  for (let y = 0; y < height; y++) measure(across, y * width, width, 1);
  for (let x = 0; x < width; x++) measure(down, x, height, width);
  return { across, down };
}

/** The paper that can be reached from the map's edge without crossing ink, not even at a corner. */
export function openPaper({ width, height, on }: PixelMap): PixelMap {
  const open = new Uint8Array(on.length);
  const waiting: number[] = [];
  const reach = (pixel: number) => {
    if (on[pixel] || open[pixel]) return;
    open[pixel] = 1;
    waiting.push(pixel);
  };
  for (let pixel = 0; pixel < on.length; pixel++) {
    const x = pixel % width;
    if (x === 0 || x === width - 1 || pixel < width || pixel >= width * (height - 1)) reach(pixel);
  }
  for (let pixel = waiting.pop(); pixel !== undefined; pixel = waiting.pop()) {
    const x = pixel % width;
    if (x > 0) reach(pixel - 1);
    if (x < width - 1) reach(pixel + 1);
    if (pixel >= width) reach(pixel - width);
    if (pixel + width < on.length) reach(pixel + width);
  }
  return { width, height, on: open };
}

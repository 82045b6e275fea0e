/** Cleans up the picture of a scan before it is read: black and white alone, and upright. */

import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { clamp, degToRad, roundTo } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { greyAt } from "./pageKind";

export interface ScanPreparation {
  readonly threshold: boolean;
  readonly deskew: boolean;
}

export interface PreparedScan {
  readonly canvas: OffscreenCanvas;
  /** By how many degrees it was turned clockwise. */
  readonly angle: number;
}

/** Neither, since the engine does well without. `__ocrPre` on the page's global object tries them out. */
export function ocrPrepOptions(): ScanPreparation {
  const wanted = (globalThis as { __ocrPre?: Partial<ScanPreparation> }).__ocrPre;
  return { threshold: wanted?.threshold === true, deskew: wanted?.deskew === true };
}

/** May change the canvas, or give another one in its place and free it. */
export function prepareScanForOcr(canvas: OffscreenCanvas, { threshold, deskew }: ScanPreparation): PreparedScan {
  if (!threshold && !deskew) return { canvas, angle: 0 };
  const { width, height } = canvas;
  const context = contextOf(canvas);
  const picture = context.getImageData(0, 0, width, height);
  const grey = new Uint8Array(width * height);
  for (let pixel = 0; pixel < grey.length; pixel++) grey[pixel] = greyAt(picture.data, pixel);
  const angle = deskew ? skewAngle(grey, { width, height }) : 0;
  if (threshold) {
    const level = otsuThreshold(grey);
    new Uint32Array(picture.data.buffer).set(
      Uint32Array.from(grey, (value) => (value <= level ? 0xff000000 : 0xffffffff)),
    );
    context.putImageData(picture, 0, 0);
  }
  if (angle === 0) return { canvas, angle };
  const turned = new OffscreenCanvas(width, height);
  const target = contextOf(turned);
  target.fillStyle = "#fff";
  target.fillRect(0, 0, width, height);
  target.translate(width / 2, height / 2);
  target.rotate(degToRad(angle));
  target.drawImage(canvas, -width / 2, -height / 2);
  releaseCanvases([canvas]);
  return { canvas: turned, angle };
}

function contextOf(canvas: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const context = canvas.getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("there is no room for the picture of the page");
  return context;
}

/** Frees their pixels at once. */
export function releaseCanvases(canvases: readonly OffscreenCanvas[]): void {
  for (const canvas of canvases) {
    canvas.width = 1;
    canvas.height = 1;
  }
}

/** Takes a point of a picture that was turned by `angle` back to where it was before. */
export function unrotateOcrPoint(angle: number, { width, height }: Size): (point: Point) => Point {
  const centre = { x: width / 2, y: height / 2 };
  return (point) => rotatePoint(point, degToRad(-angle), centre);
}

/** The grey that parts ink from paper best; it counts as ink itself. */
export function otsuThreshold(grey: Uint8Array): number {
  const counts = new Float64Array(256);
  for (const value of grey) counts[value]!++;
  const total = counts.reduce((sum, count, level) => sum + count * level, 0);
  let best = { level: 128, variance: -1 };
  let [below, sum] = [0, 0];
  for (let level = 0; level < 256; level++) {
    below += counts[level]!;
    sum += counts[level]! * level;
    const above = grey.length - below;
    if (below === 0 || above === 0) continue;
    const variance = below * above * (sum / below - (total - sum) / above) ** 2;
    if (variance > best.variance) best = { level, variance };
  }
  return best.level;
}

const MOST_DEGREES = 5;
const LEAST_DEGREES = 0.3;
const MOST_CELLS_A_SIDE = 1000;
const MOST_POINTS = 200_000;

/** By how many degrees a scan has to be turned clockwise to stand upright; 0 where that isn't plain. */
export function skewAngle(grey: Uint8Array, { width, height }: Size): number {
  if (width < 16 || height < 16 || grey.length < width * height) return 0;
  const level = otsuThreshold(grey);
  const cell = Math.max(1, Math.ceil(Math.max(width, height) / MOST_CELLS_A_SIDE));
  const [columns, rows] = [Math.ceil(width / cell), Math.ceil(height / cell)];
  const isDark = new Uint8Array(columns * rows);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (grey[y * width + x]! <= level) isDark[Math.floor(y / cell) * columns + Math.floor(x / cell)] = 1;
    }
  }
  const dark = Array.from(isDark.keys()).filter((index) => isDark[index]);
  if (dark.length < 50 || dark.length > 0.6 * isDark.length) return 0;
  const every = Math.max(1, Math.ceil(dark.length / MOST_POINTS));
  const points = dark
    .filter((_, index) => index % every === 0)
    .map((index) => ({ x: (index % columns) - columns / 2, y: Math.floor(index / columns) - rows / 2 }));
  const bins = new Uint32Array(columns + rows + 4);
  const score = (degrees: number) => rowSharpness(points, degToRad(degrees), bins);
  const upright = score(0);
  let best = { degrees: 0, score: upright };
  const consider = (degrees: number) => {
    const found = score(degrees);
    if (found > best.score) best = { degrees, score: found };
  };
  for (let step = -10; step <= 10; step++) consider(step / 2);
  const rough = best.degrees;
  for (let step = -4; step <= 4; step++) consider(rough + step / 10);
  if (Math.abs(best.degrees) < LEAST_DEGREES || best.score < 1.02 * upright) return 0;
  return clamp(roundTo(best.degrees, 1), -MOST_DEGREES, MOST_DEGREES);
}

/** Greatest at the angle at which the ink gathers in the fewest rows. */
function rowSharpness(points: readonly Point[], radians: number, bins: Uint32Array): number {
  const [sin, cos] = [Math.sin(radians), Math.cos(radians)];
  const middle = bins.length >> 1;
  bins.fill(0);
  for (const { x, y } of points) bins[middle + Math.round(x * sin + y * cos)]!++;
  return bins.reduce((sum, count) => sum + count * count, 0);
}

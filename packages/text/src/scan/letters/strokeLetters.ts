/** Letters as they are drawn by hand on drawings: single strokes with round ends. */

import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import type { CoverageMask } from "../scanPixels";

/** In letter heights, x from the letter's left edge, y downwards: 0 is the top of capitals, 1 the baseline. */
interface StrokeLetter {
  /** Without the stroke's own width. */
  readonly width: number;
  /** A line of one point is a dot. */
  readonly lines: readonly (readonly Point[])[];
}

const BOWL_OF_P = "0,1 0,0 .26,0 arc(.26,.27,.26,.27,-90,90) 0,.54";
const CIRCLE_OF_O = "arc(.35,.5,.35,.5,0,360,36)";

/**
 * Each letter's width and lines. A line is a list of points and of arcs: centre, radii, the angles where it starts and ends
 * (growing ones run clockwise), and into how many steps it is cut.
 */
const LETTER_LINES: Readonly<Record<string, readonly [width: number, ...lines: string[]]>> = {
  A: [0.7, "0,1 .35,0 .7,1", ".14,.62 .56,.62"],
  B: [0.56, "0,0 .3,0 arc(.3,.25,.26,.25,-90,90) 0,.5", ".3,.5 arc(.3,.75,.26,.25,-90,90) 0,1 0,0"],
  C: [0.62, "arc(.33,.5,.33,.5,-40,-320,30)"],
  D: [0.62, "0,0 .26,0 arc(.26,.5,.36,.5,-90,90) 0,1 0,0"],
  E: [0.5, ".5,0 0,0 0,1 .5,1", "0,.5 .42,.5"],
  F: [0.5, ".5,0 0,0 0,1", "0,.5 .42,.5"],
  G: [0.66, "arc(.33,.5,.33,.5,-40,-360,30) .66,.95", ".38,.55 .66,.55"],
  H: [0.6, "0,0 0,1", ".6,0 .6,1", "0,.5 .6,.5"],
  I: [0, "0,0 0,1"],
  J: [0.45, ".45,0 arc(.225,.75,.225,.25,0,180)"],
  K: [0.56, "0,0 0,1", ".54,0 0,.62", ".18,.413 .56,1"],
  L: [0.48, "0,0 0,1 .48,1"],
  M: [0.76, "0,1 0,0 .38,.8 .76,0 .76,1"],
  N: [0.6, "0,1 0,0 .6,1 .6,0"],
  O: [0.7, CIRCLE_OF_O],
  P: [0.52, BOWL_OF_P],
  Q: [0.7, CIRCLE_OF_O, ".42,.7 .72,1"],
  R: [0.56, BOWL_OF_P, ".24,.54 .56,1"],
  S: [0.54, "arc(.27,.25,.26,.25,-25,-270) arc(.27,.75,.27,.25,-90,155)"],
  T: [0.6, "0,0 .6,0", ".3,0 .3,1"],
  U: [0.6, "0,0 arc(.3,.7,.3,.3,180,0) .6,0"],
  V: [0.66, "0,0 .33,1 .66,0"],
  W: [0.92, "0,0 .23,1 .46,.1 .69,1 .92,0"],
  X: [0.6, "0,0 .6,1", ".6,0 0,1"],
  Y: [0.6, "0,0 .3,.5 .6,0", ".3,.5 .3,1"],
  Z: [0.56, "0,0 .56,0 0,1 .56,1"],
  0: [0.54, "arc(.27,.5,.27,.5,0,360,36)"],
  1: [0.3, ".06,.18 .3,0 .3,1"],
  2: [0.52, "arc(.26,.27,.26,.27,-170,35) 0,1 .52,1"],
  3: [0.52, "arc(.25,.25,.24,.25,-150,90) arc(.25,.75,.27,.25,-90,150)"],
  4: [0.56, ".42,1 .42,0 0,.7 .56,.7"],
  5: [0.52, ".46,0 .07,0 arc(.24,.68,.28,.32,-135,150)"],
  6: [0.54, "arc(.27,.69,.27,.31,0,360,36)", ".4,0 .016,.584"],
  7: [0.52, "0,0 .52,0 .18,1"],
  8: [0.54, "arc(.27,.24,.23,.24,0,360)", "arc(.27,.74,.27,.26,0,360)"],
  9: [0.54, "arc(.27,.31,.27,.31,0,360,36)", ".14,1 .524,.416"],
  "&": [0.62, ".62,1 arc(.27,.2,.17,.2,160,380) arc(.24,.74,.24,.26,-120,-330) .6,.55"],
  ".": [0, "0,1"],
  ":": [0, "0,.4", "0,1"],
  ",": [0.08, ".08,.92 0,1.08"],
  "-": [0.32, "0,.55 .32,.55"],
  "'": [0, "0,0 0,.25"],
};

export const STROKE_LETTERS: ReadonlyMap<string, StrokeLetter> = new Map(
  Object.entries(LETTER_LINES).map(([name, [width, ...lines]]) => [name, { width, lines: lines.map(pointsOf) }]),
);

function pointsOf(line: string): Point[] {
  return line.split(" ").flatMap((part) => {
    const numbers = part
      .replace(/[a-z()]/g, "")
      .split(",")
      .map(Number);
    if (!part.startsWith("arc")) return { x: numbers[0]!, y: numbers[1]! };
    const [x, y, radiusX, radiusY, start, end, steps = 20] = numbers as [
      number,
      number,
      number,
      number,
      number,
      number,
    ];
    return Array.from({ length: steps + 1 }, (_, step) => {
      const angle = degToRad(start + ((end - start) * step) / steps);
      return { x: x + radiusX * Math.cos(angle), y: y + radiusY * Math.sin(angle) };
    });
  });
}

/** Draws a character with a height and a stroke in pixels; null where it has no shape. */
export type StrokeDrawer = (character: string, height: number, stroke: number, xHeight?: number) => CoverageMask | null;

/** Small letters are small capitals, as high as the share `xHeight` says. */
export const drawStrokeLetter: StrokeDrawer = (character, height, stroke, xHeight) => {
  const isSmall = /^[a-z]$/.test(character);
  const name = isSmall ? character.toUpperCase() : character;
  const shape = STROKE_LETTERS.get(name);
  if (!shape || !(height >= 4 && height <= 2000) || !(stroke > 0)) return null;

  const thickness = Math.max(1, Math.min(height / 4, stroke));
  const half = thickness / 2;
  const share = isSmall && xHeight !== undefined && xHeight > 0.3 && xHeight < 0.9 ? xHeight : 1;
  const drawnHeight = (height - thickness) * share;
  const size = { width: Math.max(1, Math.ceil(shape.width * drawnHeight + thickness)), height: Math.ceil(height) };
  const top = size.height - half - drawnHeight;
  const mask: CoverageMask = { ...size, coverage: new Float32Array(size.width * size.height) };
  for (const line of shape.lines) {
    const points = line.map(({ x, y }) => ({ x: half + x * drawnHeight, y: top + y * drawnHeight }));
    for (let i = 0; i < Math.max(1, points.length - 1); i++)
      drawLine(mask, points[i]!, points[i + 1] ?? points[i]!, half);
  }
  return mask;
};

function drawLine({ width, height, coverage }: CoverageMask, from: Point, to: Point, half: number): void {
  const reach = half + 1;
  const [firstX, lastX] = [Math.min(from.x, to.x) - reach, Math.max(from.x, to.x) + reach];
  const [firstY, lastY] = [Math.min(from.y, to.y) - reach, Math.max(from.y, to.y) + reach];
  for (let y = Math.max(0, Math.floor(firstY)); y < Math.min(height, Math.ceil(lastY)); y++) {
    for (let x = Math.max(0, Math.floor(firstX)); x < Math.min(width, Math.ceil(lastX)); x++) {
      const covered = clamp(half + 0.5 - distanceToSegment({ x: x + 0.5, y: y + 0.5 }, from, to), 0, 1);
      const pixel = y * width + x;
      if (covered > coverage[pixel]!) coverage[pixel] = covered;
    }
  }
}

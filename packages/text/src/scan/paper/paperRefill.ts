/** Fills what an edit takes out of a scan with the paper round it, grain and tint included. */

import { seededNoise } from "@quorvel/annotations/geometry/paths/randomSource";
import { luminance } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Size } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import {
  clipBox,
  isEmptyBox,
  isFiniteBox,
  luminanceAt,
  type PixelBox,
  type ScanPicture,
  type ScanPixels,
} from "../scanPixels";
import { scanPatch } from "./patches";
import { SummedArea } from "./summedArea";

export interface RefilledPaper {
  /** The whole picture, three bytes a pixel. */
  readonly rgb: Uint8Array;
  /** How many pixels were painted; with 0 the picture is as it was. */
  readonly filled: number;
}

const MOST_PATCHES = 20_000;
const MOST_CORNERS = 64;
/** The boxes of all patches together may be so many times as large as the picture. */
const MOST_WORK = 8;
/** The same patches are filled with the same pixels every time. */
const SEED = 0x9e37_79b9;
const NONE = -1;

/** Patches are convex and in page space. */
export function refillPatches(scan: ScanPicture, patches: readonly (readonly Point[])[], paper: Colour): RefilledPaper {
  const { rgb: old } = scanPatch(scan, { x1: 0, y1: 0, x2: scan.width, y2: scan.height });
  const { owner, boxes } = markPatches(scan, patches);
  const masked = new SummedArea(scan, (pixel) => (owner[pixel] === NONE ? 0 : 1));
  const filled = masked.sum({ x1: 0, y1: 0, x2: scan.width, y2: scan.height });
  if (filled === 0) return { rgb: old, filled };
  const isPaper = paperPixels(scan, owner, luminance(paper.r, paper.g, paper.b));
  const dirty = new SummedArea(scan, (pixel) => 1 - isPaper[pixel]!);
  const shifts = boxes.map((box) => cleanShift(box, scan, masked, dirty));
  const nearest = nearestOutside(scan, owner);
  const random = seededNoise(SEED);
  const rgb = old.slice();
  for (let pixel = 0; pixel < owner.length; pixel++) {
    if (owner[pixel] === NONE) continue;
    const shift = shifts[owner[pixel]!];
    const source = shift == null ? paperNear(nearest[pixel]!, scan, owner, isPaper, random) : pixel + shift;
    rgb.set(source === NONE ? [paper.r, paper.g, paper.b] : old.subarray(3 * source, 3 * source + 3), 3 * pixel);
  }
  return { rgb, filled };
}

interface MarkedPatches {
  /** For each pixel the number of the box that covers it, or -1. */
  readonly owner: Int32Array;
  readonly boxes: readonly PixelBox[];
}

function markPatches(scan: ScanPicture, patches: readonly (readonly Point[])[]): MarkedPatches {
  const { width, height, rect } = scan;
  const [across, down] = [width / rectWidth(rect), height / rectHeight(rect)];
  const owner = new Int32Array(width * height).fill(NONE);
  const boxes: PixelBox[] = [];
  let work = MOST_WORK * width * height;
  for (const patch of patches.slice(0, MOST_PATCHES)) {
    if (patch.length < 3 || patch.length > MOST_CORNERS) continue;
    const corners = patch.map(({ x, y }) => ({ x: (x - rect.x1) * across, y: (rect.y2 - y) * down }));
    const around = rectFromPoints(corners);
    if (!isFiniteBox(around)) continue;
    const box = clipBox({ ...around, x2: Math.ceil(around.x2) + 1, y2: Math.ceil(around.y2) + 1 }, scan);
    if (isEmptyBox(box)) continue;
    work -= rectWidth(box) * rectHeight(box);
    if (work < 0) return { owner: owner.fill(NONE), boxes: [] };
    for (let y = box.y1; y < box.y2; y++) {
      for (let x = box.x1; x < box.x2; x++) {
        if (isInConvex(corners, x + 0.5, y + 0.5)) owner[y * width + x] = boxes.length;
      }
    }
    boxes.push(box);
  }
  return { owner, boxes };
}

function isInConvex(corners: readonly Point[], x: number, y: number): boolean {
  let [left, right] = [false, false];
  for (const [index, from] of corners.entries()) {
    const to = corners[(index + 1) % corners.length]!;
    const side = (to.x - from.x) * (y - from.y) - (to.y - from.y) * (x - from.x);
    if (side > 0) left = true;
    if (side < 0) right = true;
  }
  return !(left && right);
}

const MOST_SAMPLES = 200_000;
/** So far below the paper nothing is paper, and so far everything is, however even the paper looks. */
const DARKEST_PAPER = 60;
const LEAST_SPREAD = 18;

function paperPixels(scan: ScanPixels, owner: Int32Array, paper: number): Uint8Array {
  const { width, height } = scan;
  const step = Math.max(1, Math.floor(Math.sqrt((width * height) / MOST_SAMPLES)));
  let [count, sum, squares] = [0, 0, 0];
  for (let y = 0; y < height; y += step) {
    for (let x = 0; x < width; x += step) {
      const light = luminanceAt(scan, y * width + x);
      if (owner[y * width + x] !== NONE || light < paper - DARKEST_PAPER) continue;
      count++;
      sum += light;
      squares += light * light;
    }
  }
  const spread = count > 8 ? Math.sqrt(Math.max(0, squares / count - (sum / count) ** 2)) : 0;
  const darkest = paper - Math.min(DARKEST_PAPER, Math.max(LEAST_SPREAD, 4 * spread));
  return Uint8Array.from(owner, (_, pixel) => (luminanceAt(scan, pixel) >= darkest ? 1 : 0));
}

/** As a share of the copied area. */
const MOST_DIRT = 0.02;

/** How many pixels on an area of the same size lies that is all paper; null when there is none near. */
function cleanShift(box: PixelBox, { width, height }: Size, masked: SummedArea, dirty: SummedArea): number | null {
  const [w, h] = [rectWidth(box), rectHeight(box)];
  const half = Math.floor(w / 2);
  let best = { dirt: Number.POSITIVE_INFINITY, shift: 0 };
  for (let times = 1; times <= 3; times++) {
    const [across, down] = [(w + 2) * times, (h + 2) * times];
    const straight = [0, down, 0, -down, across, 0, -across, 0];
    const aslant = [-half, down, -half, -down, half, down, half, -down];
    const moves = [...straight, ...aslant];
    for (let at = 0; at < moves.length; at += 2) {
      const [dx, dy] = [moves[at]!, moves[at + 1]!];
      const moved = { x1: box.x1 + dx, y1: box.y1 + dy, x2: box.x2 + dx, y2: box.y2 + dy };
      if (moved.x1 < 0 || moved.y1 < 0 || moved.x2 > width || moved.y2 > height || masked.sum(moved) > 0) continue;
      const dirt = dirty.sum(moved);
      if (dirt < best.dirt) best = { dirt, shift: dy * width + dx };
    }
  }
  return best.dirt <= MOST_DIRT * w * h ? best.shift : null;
}

/** For each pixel the nearest one outside all patches; -1 where there is none. */
function nearestOutside({ width, height }: Size, owner: Int32Array): Int32Array {
  const nearest = Int32Array.from(owner, (box, pixel) => (box === NONE ? pixel : NONE));
  const distance = (pixel: number, other: number) =>
    ((pixel % width) - (other % width)) ** 2 + (Math.floor(pixel / width) - Math.floor(other / width)) ** 2;
  const look = (pixel: number, step: 1 | -1) => {
    if (owner[pixel] === NONE) return;
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    for (const [dx, dy] of [
      [-1, 0],
      [-1, -1],
      [0, -1],
      [1, -1],
    ] as const) {
      const [column, row] = [x + step * dx, y + step * dy];
      if (column < 0 || column >= width || row < 0 || row >= height) continue;
      const found = nearest[row * width + column]!;
      const known = nearest[pixel]!;
      if (found !== NONE && (known === NONE || distance(pixel, found) < distance(pixel, known))) nearest[pixel] = found;
    }
  };
  for (let pixel = 0; pixel < nearest.length; pixel++) look(pixel, 1);
  for (let pixel = nearest.length - 1; pixel >= 0; pixel--) look(pixel, -1);
  return nearest;
}

const TRIES = 4;
const REACH = 4;

/** A pixel of paper close to that one, picked at random so that no stripes show. */
function paperNear(
  pixel: number,
  { width, height }: Size,
  owner: Int32Array,
  isPaper: Uint8Array,
  random: () => number,
): number {
  if (pixel === NONE) return NONE;
  const offset = () => Math.floor(random() * (2 * REACH + 1)) - REACH;
  for (let tried = 0; tried < TRIES; tried++) {
    const x = (pixel % width) + offset();
    const y = Math.floor(pixel / width) + offset();
    const near = y * width + x;
    if (x >= 0 && x < width && y >= 0 && y < height && owner[near] === NONE && isPaper[near]) return near;
  }
  return isPaper[pixel] ? pixel : NONE;
}

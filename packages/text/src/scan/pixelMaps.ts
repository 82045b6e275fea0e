/** Maps with one byte a pixel: 1 for those that are meant. */

import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { PixelBox } from "./scanPixels";

export interface PixelMap extends Size {
  readonly on: Uint8Array;
}

export function pixelMap({ width, height }: Size, isOn: (x: number, y: number) => boolean): PixelMap {
  const on = new Uint8Array(width * height);
  for (let y = 0; y < height; y++) for (let x = 0; x < width; x++) if (isOn(x, y)) on[y * width + x] = 1;
  return { width, height, on };
}

/** Takes the shape that a pixel belongs to out of a map, and gives its pixels. Shapes are joined over corners, too. */
export function takeShape({ width, height, on }: PixelMap, first: number): number[] {
  const shape = [first];
  on[first] = 0;
  for (const pixel of shape) {
    const [x, y] = [pixel % width, Math.floor(pixel / width)];
    for (let row = Math.max(0, y - 1); row <= Math.min(height - 1, y + 1); row++) {
      for (let column = Math.max(0, x - 1); column <= Math.min(width - 1, x + 1); column++) {
        const next = row * width + column;
        if (!on[next]) continue;
        on[next] = 0;
        shape.push(next);
      }
    }
  }
  return shape;
}

/** The shapes of which at least such a share lies in the box. */
export function shapesInside(map: PixelMap, box: PixelBox, share = 0.5): PixelMap {
  const { width } = map;
  const left = { ...map, on: map.on.slice() };
  const inside = new Uint8Array(map.on.length);
  for (let first = 0; first < inside.length; first++) {
    if (!left.on[first]) continue;
    const shape = takeShape(left, first);
    const own = shape.filter((pixel) => {
      const [x, y] = [pixel % width, Math.floor(pixel / width)];
      return x + 1 > box.x1 && x < box.x2 && y + 1 > box.y1 && y < box.y2;
    });
    if (own.length > 0 && own.length >= share * shape.length) for (const pixel of shape) inside[pixel] = 1;
  }
  return { ...map, on: inside };
}

/** The box round all pixels that are on, or round those between two columns; null without any. */
export function extentOf({ width, height, on }: PixelMap, firstColumn = 0, endColumn = width): PixelBox | null {
  let [x1, y1, x2, y2] = [width, height, 0, 0];
  for (let y = 0; y < height; y++) {
    for (let x = firstColumn; x < endColumn; x++) {
      if (!on[y * width + x]) continue;
      x1 = Math.min(x1, x);
      y1 = Math.min(y1, y);
      x2 = Math.max(x2, x + 1);
      y2 = y + 1;
    }
  }
  return x2 > x1 ? { x1, y1, x2, y2 } : null;
}

/** In heights of the text: strokes of letters are shorter. */
const LONG_RUN = 2.5;
const RUN_FROM_EDGE = 0.5;
/** In pixels: so far the ragged edge of a line goes. */
const RAGGED = 2;

/** Without the level and upright lines of a drawing, which run on past a text or are longer than its letters. */
export function withoutLines(map: PixelMap, textHeight: number): PixelMap {
  const { width, height, on } = map;
  const kept = on.slice();
  const look = (lines: number, length: number, lineStep: number, step: number) => {
    for (let line = 0; line < lines; line++) {
      for (let start = 0; start < length; start++) {
        if (!on[line * lineStep + start * step]) continue;
        let end = start;
        while (end < length && on[line * lineStep + end * step]) end++;
        const isAtEdge = start === 0 || end === length;
        if (end - start > (isAtEdge ? RUN_FROM_EDGE : LONG_RUN) * textHeight) {
          for (let at = start; at < end; at++) kept[line * lineStep + at * step] = 0;
        }
        start = end;
      }
    }
  };
  look(height, width, width, 1);
  look(width, height, 1, width);
  const edges = grownBySquare({ ...map, on: on.map((isOn, pixel) => (isOn && !kept[pixel] ? 1 : 0)) }, RAGGED);
  const left = { ...map, on: kept.slice() };
  for (let first = 0; first < kept.length; first++) {
    const shape = left.on[first] ? takeShape(left, first) : [];
    if (shape.every((pixel) => edges.on[pixel])) for (const pixel of shape) kept[pixel] = 0;
  }
  return { ...map, on: kept };
}

/** All pixels at most so many columns and rows away from one that is on. */
export function grownBySquare({ width, height, on }: PixelMap, radius: number): PixelMap {
  const grow = (from: Uint8Array, lines: number, length: number, lineStep: number, step: number) => {
    const grown = new Uint8Array(from.length);
    for (let line = 0; line < lines; line++) {
      let last = Number.NEGATIVE_INFINITY;
      for (let ahead = 0; ahead < length + radius; ahead++) {
        if (ahead < length && from[line * lineStep + ahead * step]) last = ahead;
        const at = ahead - radius;
        if (at >= 0 && at < length && last >= at - radius) grown[line * lineStep + at * step] = 1;
      }
    }
    return grown;
  };
  const wide = grow(on, height, width, width, 1);
  return { width, height, on: grow(wide, width, height, 1, width) };
}

const WIDEST_DISC = 16;

/** Sets every pixel that is at most so far from one that is on. */
export function dilateByDisc(source: PixelMap, target: Uint8Array, radius: number): void {
  const { width, height, on } = source;
  const reach = clamp(Math.floor(radius), 0, WIDEST_DISC);
  const isInner = (x: number, y: number) => {
    const pixel = y * width + x;
    if (x === 0 || y === 0 || x === width - 1 || y === height - 1) return false;
    return on[pixel - 1] && on[pixel + 1] && on[pixel - width] && on[pixel + width];
  };
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (!on[y * width + x]) continue;
      target[y * width + x] = 1;
      if (isInner(x, y)) continue;
      for (let row = Math.max(0, y - reach); row <= Math.min(height - 1, y + reach); row++) {
        const half = Math.floor(Math.sqrt(reach ** 2 - (row - y) ** 2));
        target.fill(1, row * width + Math.max(0, x - half), row * width + Math.min(width, x + half + 1));
      }
    }
  }
}

/*
 * Turns grey images into planes of ink and makes further planes from these: smoothed, halved,
 * flipped, scaled, shifted or turned. No function writes to the plane it is given, but a scale of
 * 1, a shift of zero or a turn of zero hands back that same plane, so a result may share its
 * pixels with the input. Scaling, shifting and free turning work backwards: for each pixel of the
 * result they work out the point it comes from and mix the four pixels around that point.
 */
import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import type { GreyImage } from "./symbolMatch";

/** A picture of ink: 0 is paper, 255 full ink. */
export interface InkPlane {
  readonly w: number;
  readonly h: number;
  /**
   * Row by row: the pixel at (x, y) is at w * y + x.
   */
  readonly ink: Float32Array;
}

function emptyPlane(w: number, h: number): InkPlane {
  return { w, h, ink: new Float32Array(w * h) };
}

export function inkPlaneOf({ width, height, data }: GreyImage): InkPlane {
  const plane = emptyPlane(width, height);
  // The data must hold at least width * height values: a missing one would become NaN here and
  // spread through every later mean.
  for (let index = 0; index < plane.ink.length; index++) plane.ink[index] = 255 - data[index]!;
  return plane;
}

/** Each pixel takes a part of those around it: thin lines fall differently on the pixels of each copy. */
export function blurred({ w, h, ink }: InkPlane): InkPlane {
  // Rows first, then columns, with weights of 1, 2 and 1. A lone pixel of 160 keeps 80 after the
  // first pass and 40 after the second, with 20 beside it and 10 at the corners.
  const [across, both] = [emptyPlane(w, h), emptyPlane(w, h)];
  for (let y = 0, index = 0; y < h; y++) {
    for (let x = 0; x < w; x++, index++) {
      // At the border a pixel stands in for its missing neighbour, so the weights still add up to
      // 4 and even ink stays even.
      const [left, right] = [x > 0 ? index - 1 : index, x < w - 1 ? index + 1 : index];
      across.ink[index] = (ink[left]! + 2 * ink[index]! + ink[right]!) / 4;
    }
  }
  for (let y = 0, index = 0; y < h; y++) {
    const [above, below] = [y > 0 ? -w : 0, y < h - 1 ? w : 0];
    for (let x = 0; x < w; x++, index++) {
      both.ink[index] = (across.ink[index + above]! + 2 * across.ink[index]! + across.ink[index + below]!) / 4;
    }
  }
  return both;
}

/** Half as wide and high: each pixel is the mean of four. */
export function halved({ w, h, ink }: InkPlane): InkPlane {
  // An odd last row or column is dropped: a width of 5 gives 2, and column 4 isn't read.
  const half = emptyPlane(Math.max(1, Math.floor(w / 2)), Math.max(1, Math.floor(h / 2)));
  for (let y = 0; y < half.h; y++) {
    // The limits matter for a side of 1, whose only row or column is then read twice.
    const upper = w * Math.min(2 * y, h - 1);
    const lower = w * Math.min(2 * y + 1, h - 1);
    for (let x = 0; x < half.w; x++) {
      const left = Math.min(2 * x, w - 1);
      const right = Math.min(2 * x + 1, w - 1);
      half.ink[half.w * y + x] =
        (ink[upper + left]! + ink[upper + right]! + ink[lower + left]! + ink[lower + right]!) / 4;
    }
  }
  return half;
}

export function mirrored({ w, h, ink }: InkPlane): InkPlane {
  const flipped = emptyPlane(w, h);
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) flipped.ink[w * y + x] = ink[w * y + w - 1 - x]!;
  }
  return flipped;
}

export function scaledPlane(plane: InkPlane, scale: number): InkPlane {
  if (scale === 1) return plane;
  const { w, h } = plane;
  // Rounding could otherwise shrink a side to nothing.
  const result = emptyPlane(Math.max(3, Math.round(w * scale)), Math.max(3, Math.round(h * scale)));
  for (let y = 0; y < result.h; y++) {
    // Measured between the middles of pixels, so the picture doesn't drift. From 10 rows to 20,
    // row 1 reads from 1.5 * 10 / 20 - 0.5 = 0.25, and row 0 from -0.25, which becomes 0.
    const fromY = clamp(((y + 0.5) * h) / result.h - 0.5, 0, h - 1);
    for (let x = 0; x < result.w; x++) {
      const fromX = clamp(((x + 0.5) * w) / result.w - 0.5, 0, w - 1);
      // Stops one short of the last column, so that there is a pixel to the right. The last column
      // itself is reached with a share of 1.
      const left = Math.max(0, Math.min(Math.floor(fromX), w - 2));
      const top = Math.max(0, Math.min(Math.floor(fromY), h - 2));
      result.ink[result.w * y + x] = between(plane, left, top, fromX - left, fromY - top);
    }
  }
  return result;
}

/** Moved by a part of a pixel. */
export function movedPlane(plane: InkPlane, dx: number, dy: number): InkPlane {
  if (dx === 0 && dy === 0) return plane;
  const { w, h } = plane;
  const moved = emptyPlane(w, h);
  for (let y = 0; y < h; y++) {
    // Reads against the movement: moved down by 1/3, row 5 comes from 4.67, a third of row 4 and
    // two thirds of row 5.
    const fromY = clamp(y - dy, 0, h - 1);
    const top = Math.max(0, Math.min(Math.floor(fromY), h - 2));
    for (let x = 0; x < w; x++) {
      const fromX = clamp(x - dx, 0, w - 1);
      const left = Math.max(0, Math.min(Math.floor(fromX), w - 2));
      moved.ink[w * y + x] = between(plane, left, top, fromX - left, fromY - top);
    }
  }
  return moved;
}

/** The ink inside the cell of four pixels whose first is given, at shares of its width and height. */
function between({ w, h, ink }: InkPlane, left: number, top: number, across: number, down: number): number {
  const first = w * top + left;
  // A plane of one row or column has no second one.
  const right = w > 1 ? 1 : 0;
  const below = h > 1 ? w : 0;
  const upper = ink[first]! * (1 - across) + ink[first + right]! * across;
  const lower = ink[first + below]! * (1 - across) + ink[first + below + right]! * across;
  return upper * (1 - down) + lower * down;
}

/** Quarter turns move pixels exactly; any other turn makes a larger plane with paper in its corners. */
export function turned(plane: InkPlane, degrees: number): InkPlane {
  const { w, h, ink } = plane;
  // Brings negative angles into range: -90 becomes 270. Rounding makes 90.4 a quarter turn, while
  // 30.4 is passed on below unrounded.
  const angle = ((Math.round(degrees) % 360) + 360) % 360;
  if (angle === 0) return plane;
  if (angle % 90 !== 0) return turnedFreely(plane, degToRad(degrees));
  const isUpright = angle === 180;
  const result = isUpright ? emptyPlane(w, h) : emptyPlane(h, w);
  for (let y = 0; y < h; y++) {
    for (let x = 0; x < w; x++) {
      // Clockwise, as y runs downwards: at 90 degrees the top left pixel goes to the top right.
      const toX = isUpright ? w - 1 - x : angle === 90 ? h - 1 - y : y;
      const toY = isUpright ? h - 1 - y : angle === 90 ? x : w - 1 - x;
      result.ink[result.w * toY + toX] = ink[w * y + x]!;
    }
  }
  return result;
}

function turnedFreely(plane: InkPlane, angle: number): InkPlane {
  const { w, h } = plane;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const result = emptyPlane(
    Math.ceil(Math.abs(w * cos) + Math.abs(h * sin)),
    Math.ceil(Math.abs(w * sin) + Math.abs(h * cos)),
  );
  for (let y = 0; y < result.h; y++) {
    const v = y - (result.h - 1) / 2;
    for (let x = 0; x < result.w; x++) {
      const u = x - (result.w - 1) / 2;
      const fromX = cos * u + sin * v + (w - 1) / 2;
      const fromY = -sin * u + cos * v + (h - 1) / 2;
      const [left, top] = [Math.floor(fromX), Math.floor(fromY)];
      // Without all four pixels around it a point stays paper. Limiting it to the border instead
      // would smear the edge into the corners.
      if (left < 0 || top < 0 || left + 1 >= w || top + 1 >= h) continue;
      result.ink[result.w * y + x] = between(plane, left, top, fromX - left, fromY - top);
    }
  }
  return result;
}

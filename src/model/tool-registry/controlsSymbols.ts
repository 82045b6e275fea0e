/*
 * Works out the strokes for the symbols of building controls, as lists of points for a caller to
 * draw. The box is first put in order, so its corners may come either way round, and the strokes
 * are then scaled from its sides. They are just what is added to a symbol's outline: the outline
 * itself is not among them.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";

/** The symbols of a building's controls. */
export const controlsSymbols = ["sensor", "actuator", "valve", "damper", "controller"] as const;

export type ControlsSymbol = (typeof controlsSymbols)[number];

/** Where a symbol's label stands; what crosses the middle of a symbol pushes it below. */
export function symbolLabelPlace(symbol: ControlsSymbol): "below" | "centre" {
  return symbol === "valve" || symbol === "damper" ? "below" : "centre";
}

const MIN_SIDE = 1;
const MAX_BLADE_SLOPE = Math.tan(degToRad(30));
const PIVOT_STEPS = 12;

/** The lines that draw a symbol in a box with y upwards; a box that is no box to speak of gives none. */
export function symbolStrokes(symbol: ControlsSymbol, box: Rect): Point[][] {
  // NaN would slip through the size check below, since comparing it with anything is false.
  if (![box.x1, box.y1, box.x2, box.y2].every(Number.isFinite)) return [];
  const left = Math.min(box.x1, box.x2);
  const right = Math.max(box.x1, box.x2);
  const low = Math.min(box.y1, box.y2);
  const high = Math.max(box.y1, box.y2);
  const width = right - left;
  const height = high - low;
  if (width < MIN_SIDE || height < MIN_SIDE) return [];
  const cx = (left + right) / 2;
  const cy = (low + high) / 2;

  switch (symbol) {
    case "sensor":
      // With y upwards, this stem hangs below the box by half its height, so strokes can reach
      // outside the box.
      return [stroke([cx, low], [cx, low - 0.5 * height])];
    case "actuator": {
      const bar = low - 0.6 * height;
      return [stroke([cx, low], [cx, bar]), stroke([cx - 0.2 * width, bar], [cx + 0.2 * width, bar])];
    }
    case "valve":
      // Two triangles that meet in the middle, each closed by repeating its first point.
      return [
        stroke([left, high], [left, low], [cx, cy], [left, high]),
        stroke([right, high], [right, low], [cx, cy], [right, high]),
      ];
    case "damper": {
      const run = 0.4 * width;
      // The blade follows the box but never gets steeper than 30 degrees: a box of 100 by 100 has
      // a run of 40 and a rise of 23.1, not 40.
      const rise = Math.min(0.4 * height, run * MAX_BLADE_SLOPE);
      const pivot = Math.max(0.5, 0.06 * Math.min(width, height));
      return [stroke([cx - run, cy - rise], [cx + run, cy + rise]), ring(cx, cy, pivot)];
    }
    case "controller":
      return [stroke([left, high - 0.2 * height], [right, high - 0.2 * height])];
  }
}

function stroke(...points: [x: number, y: number][]): Point[] {
  return points.map(([x, y]) => ({ x, y }));
}

function ring(cx: number, cy: number, radius: number): Point[] {
  return Array.from({ length: PIVOT_STEPS + 1 }, (_, step) => {
    // The remainder takes the last step back to angle 0, so the ring's 13th point equals its first
    // exactly, without a rounding error.
    const angle = ((step % PIVOT_STEPS) / PIVOT_STEPS) * 2 * Math.PI;
    return { x: cx + radius * Math.cos(angle), y: cy + radius * Math.sin(angle) };
  });
}

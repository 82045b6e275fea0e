import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import type { InkMask } from "./inkMask";

/** A door as it may be drawn, seen from its hinge: the leaf, and the arc that its end runs along. */
export interface Swing {
  readonly radius: number;
  /** From the hinge along the leaf. */
  readonly dx: number;
  readonly dy: number;
  /** Where the door opens to, at a right angle to the leaf. */
  readonly ex: number;
  readonly ey: number;
  /** How far it opens, in radians. */
  readonly sweep: number;
}

export const QUARTER = Math.PI / 2;

const SECTOR_SHARES = [0.2, 0.35, 0.5, 0.65, 0.8];
const SECTOR_RADII = [0.3, 0.375, 0.45, 0.525, 0.6, 0.675, 0.75, 0.8];
/** Closer to the edges of the sector their own lines are met. */
const EDGE_PIXELS = 4;
/** So much of the sector of a door that was boxed may be hidden by wiring and labels. More is the filling of another symbol. */
const MOST_CROSSED = 0.3;
const MAX_LEAF_WIDTH = 8;
const BEYOND_QUARTER = [-60, -45, -30, 120, 135, 150].map(degToRad);
const BEFORE_SWEEP = [-60, -45, -30, -20, -12].map(degToRad);
const AFTER_SWEEP = [12, 20, 30, 45, 60].map(degToRad);

/**
 * The pixels that tell whether a door is drawn, as steps from the pixel of its hinge: a page has millions of pixels, and
 * each may be one.
 */
export class SwingShape {
  readonly #middle: number;
  readonly #clear: readonly number[];
  readonly #sector: Int32Array;
  /** Across the leaf, to either side of its middle. */
  readonly #across: readonly Int32Array[];
  readonly #beyond: Int32Array;
  readonly #arc: Int32Array;

  constructor(
    readonly swing: Swing,
    private readonly mask: InkMask,
  ) {
    const { radius, dx, dy, ex, ey, sweep } = swing;
    const at = (angle: number, distance: number) => {
      const [along, across] = [distance * Math.cos(angle), distance * Math.sin(angle)];
      return stepTo(mask, along * dx + across * ex, along * dy + across * ey);
    };
    const half = sweep / 2;
    this.#middle = at(half, radius);
    this.#clear = [at(half, 0.55 * radius), at(half, radius + 5)];
    this.#sector = Int32Array.from(
      SECTOR_SHARES.flatMap((share) => {
        const angle = share * sweep;
        const slant = Math.sin(Math.min(angle, sweep - angle));
        return SECTOR_RADII.filter((part) => part * radius * slant > EDGE_PIXELS).map((part) =>
          at(angle, part * radius),
        );
      }),
    );
    this.#across = [1, -1].map((side) =>
      Int32Array.from({ length: MAX_LEAF_WIDTH + 3 }, (_, steps) =>
        stepTo(mask, 0.5 * radius * dx + side * steps * ex, 0.5 * radius * dy + side * steps * ey),
      ),
    );
    const beyond = sweep === QUARTER ? BEYOND_QUARTER : [...BEFORE_SWEEP, ...AFTER_SWEEP.map((past) => sweep + past)];
    this.#beyond = Int32Array.from(beyond, (angle) => at(angle, radius));
    const steps = clamp(Math.round((radius * sweep) / 2), 12, 48);
    this.#arc = Int32Array.from({ length: steps + 1 }, (_, step) => at((step * sweep) / steps, radius));
  }

  /**
   * How much of the arc is drawn, from 0 to 1, and 0 for everything that isn't a door: circles go on beyond the arc, walls
   * and hatches fill the sector, and a leaf is thin. The sector of a door that was boxed may be crossed.
   */
  scoreAt(hinge: number, isBoxed: boolean): number {
    const { near } = this.mask;
    if (near[hinge + this.#middle] === 0 || this.#clear.some((step) => near[hinge + step] === 1)) return 0;
    if (drawnOf(near, hinge, this.#sector) > (isBoxed ? MOST_CROSSED * this.#sector.length : 1)) return 0;
    if (!this.#isLeafThin(hinge) || drawnOf(near, hinge, this.#beyond) > 0) return 0;
    return drawnOf(near, hinge, this.#arc) / this.#arc.length;
  }

  #isLeafThin(hinge: number): boolean {
    const { ink } = this.mask;
    let total = 0;
    for (const steps of this.#across) {
      let width = 0;
      while (width < MAX_LEAF_WIDTH && ink[hinge + steps[width]!] === 1) width++;
      if (ink[hinge + steps[width + 2]!] === 1) return false;
      total += width;
    }
    return total <= MAX_LEAF_WIDTH;
  }
}

/** From any pixel to the one that lies nearest to a point beside it. */
export function stepTo({ stride }: InkMask, x: number, y: number): number {
  return stride * Math.floor(y + 0.5) + Math.floor(x + 0.5);
}

function drawnOf(near: Uint8Array, hinge: number, steps: Int32Array): number {
  let drawn = 0;
  for (let index = 0; index < steps.length; index++) drawn += near[hinge + steps[index]!]!;
  return drawn;
}

/** What the door takes up on the page, with a pixel around it. */
export function boxOfSwing(cx: number, cy: number, { radius, dx, dy, ex, ey, sweep }: Swing) {
  const at = (along: number, across: number): readonly [number, number] => [
    cx + radius * (along * dx + across * ex),
    cy + radius * (along * dy + across * ey),
  ];
  const arc = (steps: number) =>
    Array.from({ length: steps + 1 }, (_, step) => {
      const angle = (step * sweep) / steps;
      return at(Math.cos(angle), Math.sin(angle));
    });
  const isSlanted = dx !== 0 && dy !== 0;
  const points =
    sweep === QUARTER
      ? [at(0, 0), at(1, 0), at(0, 1), at(1, 1), ...(isSlanted ? arc(12) : [])]
      : [at(0, 0), ...arc(16)];
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const [x, y] = [Math.min(...xs) - 1, Math.min(...ys) - 1];
  return { x, y, w: Math.max(...xs) - x + 2, h: Math.max(...ys) - y + 2 };
}

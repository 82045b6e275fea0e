import { clamp, degToRad } from "@quorvel/core/geometry/numbers";
import { AXES, InkMask } from "./inkMask";
import { boxOfSwing, QUARTER, type Swing, SwingShape, stepTo } from "./swingShape";
import type { GreyImage } from "./symbolMatch";

/** A door that was found, with its hinge and its box on the page. */
export interface ArcCandidate extends Swing {
  readonly cx: number;
  readonly cy: number;
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
  readonly score: number;
}

export interface ArcScanOptions {
  readonly smallest: number;
  readonly largest: number;
  readonly threshold: number;
  readonly maxMillis: number;
  readonly maxMatches: number;
  /** Whether it also looks for doors that are half open, wide open, or turned by any angle. */
  readonly anyDoor: boolean;
  readonly shouldCancel?: () => boolean;
}

const LEAST_SIDE = 8;
const MAX_PIXELS = 16_000_000;
const MAX_RADII = 60;
const MAX_SWEEP_RADII = 100;
/** How far beyond its arc a door is looked at. */
const MARGIN = 12;
/** No leaf has ink as far as this on all sides. */
const THICK = 5;
/** Between two looks at the clock. */
const ROWS_AT_ONCE = 16;
const CANDIDATES_PER_MATCH = 40;
const HANDS = [1, -1] as const;
const SWEEPS = [25, 30, 35, 40, 45, 50, 55, 60, 65, 70, 75, 180].map(degToRad);
/** Every third degree, without those of the axes. */
const ANGLES = Array.from({ length: 119 }, (_, index) => 3 * (index + 1)).filter((angle) => angle % 90 !== 0);

/** Finds everything that is drawn as a door is. Gives what it has when its time is up. */
export function scanArcs(image: GreyImage, options: ArcScanOptions): ArcCandidate[] {
  const { width, height, data } = image;
  const size = width * height;
  if (width < LEAST_SIDE || height < LEAST_SIDE || size > MAX_PIXELS || data.length < size) return [];
  const least = Math.max(5, Math.round(options.smallest));
  const radii = growing(least, Math.max(least, Math.round(options.largest)), 1.05, MAX_RADII);
  const scan = new ArcScan(image, radii, options);
  scan.findStraight();
  if (options.anyDoor) {
    scan.findSwept();
    scan.findTurned();
  }
  return scan.found;
}

function growing(first: number, last: number, factor: number, most: number): number[] {
  const radii: number[] = [];
  for (let radius = first; radius <= last && radii.length < most; ) {
    radii.push(radius);
    radius = Math.max(radius + 1, Math.round(radius * factor));
  }
  return radii;
}

/** Doors whose leaves all begin in about one direction. */
class LeafList {
  /** From the hinge to the middle of each leaf, to a place near its end, and to one past its end. */
  readonly #steps: Int32Array;
  /** Made when a leaf was first met: most never are. */
  readonly #shapes: (readonly SwingShape[] | undefined)[];

  /** Doors that share a leaf stand together. */
  constructor(
    private readonly mask: InkMask,
    /** Where the middle of a leaf can be. */
    private readonly lines: Uint8Array,
    private readonly leaves: readonly (readonly Swing[])[],
  ) {
    this.#shapes = new Array(leaves.length);
    this.#steps = Int32Array.from(
      leaves.flatMap(([swing]) => {
        const { radius, dx, dy } = swing!;
        return [0.5 * radius, 0.85 * radius, radius + 4].map((distance) => stepTo(mask, distance * dx, distance * dy));
      }),
    );
  }

  /** Looks closer only where a leaf is drawn, and ends. */
  lookAt(hinge: number, best: Best): void {
    const { lines } = this;
    const { near } = this.mask;
    const steps = this.#steps;
    for (let at = 0; at < steps.length; at += 3) {
      if (lines[hinge + steps[at]!] === 0 || near[hinge + steps[at + 1]!] === 0) continue;
      if (near[hinge + steps[at + 2]!] === 1) continue;
      for (const shape of this.#shapesOf(at / 3)) best.look(shape, shape.scoreAt(hinge, false));
    }
  }

  #shapesOf(leaf: number): readonly SwingShape[] {
    const shapes = this.#shapes[leaf] ?? this.leaves[leaf]!.map((swing) => new SwingShape(swing, this.mask));
    this.#shapes[leaf] = shapes;
    return shapes;
  }
}

class ArcScan {
  readonly found: ArcCandidate[] = [];
  readonly #mask: InkMask;
  readonly #least: number;
  readonly #most: number;
  readonly #deadline: number;

  constructor(
    private readonly image: GreyImage,
    private readonly radii: readonly number[],
    private readonly options: ArcScanOptions,
  ) {
    this.#deadline = performance.now() + options.maxMillis;
    this.#mask = new InkMask(image, radii.at(-1)! + MARGIN);
    this.#least = clamp(options.threshold, 0.95, 0.99);
    this.#most = CANDIDATES_PER_MATCH * clamp(options.maxMatches, 1, 20_000);
  }

  /** Doors whose leaf runs along an axis, and which open by a quarter turn. */
  findStraight(): void {
    const runs = this.#mask.runs();
    const shapes = AXES.map(([dx, dy]) =>
      HANDS.map((hand) =>
        this.radii.map((radius) => new SwingShape({ radius, ...leafWith(dx, dy, hand, QUARTER) }, this.#mask)),
      ),
    );
    this.#forEachInk((x, y, index) => {
      for (let axis = 0; axis < AXES.length; axis++) {
        const run = runs[axis]![index]!;
        if (run < this.radii[0]!) continue;
        for (const sizes of shapes[axis]!) {
          const best = new Best();
          for (const shape of sizes) {
            const { radius } = shape.swing;
            if (radius > run + 1) break;
            if (run <= radius + 4) best.look(shape, shape.scoreAt(index, !this.options.anyDoor));
          }
          this.#add(best, x, y);
        }
      }
    });
  }

  /** Doors that are drawn half open, and those that open by a half turn. */
  findSwept(): void {
    const lines = this.#linesOf();
    const radii = growing(this.radii[0]!, this.radii.at(-1)!, 1.025, MAX_SWEEP_RADII);
    const leaves = AXES.flatMap(([x, y]) =>
      HANDS.flatMap((hand) =>
        SWEEPS.map((sweep) => {
          const [cos, sin] = [Math.cos(sweep), -hand * Math.sin(sweep)];
          const leaf = leafWith(sixDecimals(x * cos - y * sin), sixDecimals(x * sin + y * cos), hand, sweep);
          const doors = radii.map((radius) => [{ radius, ...leaf }]);
          return { begins: this.#beginOf(leaf.dx, leaf.dy), doors: new LeafList(this.#mask, lines, doors) };
        }),
      ),
    );
    const { near } = this.#mask;
    this.#forEachInk((x, y, index) => {
      for (const { begins, doors } of leaves) {
        if (near[index + begins[0]] === 0 || near[index + begins[1]] === 0) continue;
        const best = new Best();
        doors.lookAt(index, best);
        this.#add(best, x, y);
      }
    });
  }

  /** Doors in slanted walls. */
  findTurned(): void {
    const radii = this.radii.filter((_, index) => index % 2 === 0);
    const mask = this.#mask;
    const lines = this.#linesOf();
    // Whole bundles of leaves are passed over where nothing is drawn around their middle, or around their end.
    const noLines = [4, 8].map((reach) => ({ reach, empty: mask.evenAround(lines, 0, reach) }));
    const noInk = [8, 14].map((reach) => ({ reach, empty: mask.evenAround(mask.near, 0, reach) }));
    const leaves = ANGLES.map((angle) => {
      const [cos, sin] = [Math.cos(degToRad(angle)), Math.sin(degToRad(angle))];
      const bundles = radii.map((radius) => {
        const doors: Swing[][] = [];
        for (let turn = angle - 3; turn <= angle + 3.001; turn += Math.min(3, 63.03 / radius)) {
          const [dx, dy] = [Math.cos(degToRad(turn)), Math.sin(degToRad(turn))];
          doors.push(HANDS.map((hand) => ({ radius, ...leafWith(dx, dy, hand, QUARTER) })));
        }
        const check = (distance: number, masks: typeof noInk) => {
          // The outermost leaves are turned by three degrees, and points lie up to a pixel beside them.
          const reach = distance * Math.sin(degToRad(3.1)) + 1;
          const { empty } = masks.find((one) => one.reach >= reach) ?? { empty: null };
          return { step: stepTo(mask, distance * cos, distance * sin), empty };
        };
        return {
          middle: check(0.5 * radius, noLines),
          end: check(0.85 * radius, noInk),
          doors: new LeafList(mask, lines, doors),
        };
      });
      return { begins: this.#beginOf(cos, sin), bundles };
    });
    this.#forEachInk((x, y, index) => {
      const begun = leaves.filter(
        ({ begins }) => mask.near[index + begins[0]] === 1 && mask.near[index + begins[1]] === 1,
      );
      if (begun.length === 0) return;
      for (let size = 0; size < radii.length; size++) {
        const best = new Best();
        for (const { bundles } of begun) {
          const { middle, end, doors } = bundles[size]!;
          if (middle.empty?.[index + middle.step] === 1 || end.empty?.[index + end.step] === 1) continue;
          doors.lookAt(index, best);
        }
        this.#add(best, x, y);
      }
    });
  }

  /** Ink and what touches it, without the inside of walls and other fills: a leaf is thin. */
  #linesOf(): Uint8Array {
    const { ink, near } = this.#mask;
    const filled = this.#mask.evenAround(ink, 1, THICK);
    return near.map((value, index) => value & ~filled[index]!);
  }

  /** The steps to the points by which a leaf is first told. */
  #beginOf(dx: number, dy: number): readonly [number, number] {
    const first = Math.min(10, Math.max(3, 0.4 * this.radii[0]!));
    const at = (distance: number) => stepTo(this.#mask, distance * dx, distance * dy);
    return [at(first), at(2 * first)];
  }

  #add({ shape, score }: Best, x: number, y: number): void {
    if (!shape || score < this.#least) return;
    this.found.push({ ...shape.swing, ...boxOfSwing(x, y, shape.swing), cx: x, cy: y, score });
  }

  /** Goes over the ink from the top, until the time is up or enough is found. */
  #forEachInk(look: (x: number, y: number, index: number) => void): void {
    const { width, height } = this.image;
    const { ink } = this.#mask;
    for (let y = 0; y < height; y++) {
      if (y % ROWS_AT_ONCE === 0) {
        if (this.options.shouldCancel?.()) throw new Error("cancelled");
        if (performance.now() > this.#deadline) return;
      }
      const first = this.#mask.indexOf(0, y);
      for (let x = 0; x < width; x++) if (ink[first + x] === 1) look(x, y, first + x);
      if (this.found.length > this.#most) return;
    }
  }
}

/** The first of the best. */
class Best {
  shape: SwingShape | null = null;
  score = 0;

  look(shape: SwingShape, score: number): void {
    if (score > this.score) [this.shape, this.score] = [shape, score];
  }
}

function leafWith(dx: number, dy: number, hand: 1 | -1, sweep: number): Omit<Swing, "radius"> {
  return { dx, dy, ex: -dy * hand, ey: dx * hand, sweep };
}

function sixDecimals(value: number): number {
  return Math.round(value * 1e6) / 1e6;
}

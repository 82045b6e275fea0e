/** Finds the ruled lines of a table in its picture. */

/** Where lines run: level ones by their height, upright ones by their distance from the left. */
export interface Rules {
  readonly h: readonly number[];
  readonly v: readonly number[];
}

/** The longest dark stretch of a row or column of pixels. */
interface Stretch {
  readonly from: number;
  readonly length: number;
}

const DARK = 384;
const LEAST_ALPHA = 64;
/** Shares of the picture's side: what may be a line, and what surely is one. */
const LEAST_SHARE = 0.25;
const SURE_SHARE = 0.6;
/** Those between two lines are lines, too: the box can be much larger than its table. No letter is that tall. */
const LEAST_BETWEEN = 0.05;
/** A line is also sure when it is nearly as long as the longest. */
const LIKE_LONGEST = 0.8;
/** Pixels that may be missing where two lines meet. */
const REACH = 3;
const PASSES = 2;

/** In pixels from the upper left corner. */
export function ruledLinesIn(rgba: Uint8ClampedArray, width: number, height: number): Rules {
  const { rows, columns } = longestStretches(rgba, width, height);
  const level = new Candidates(rows, width);
  const upright = new Candidates(columns, height);
  for (let pass = 0; pass < PASSES; pass++) {
    const isChanged = [level.addMeeting(upright), upright.addMeeting(level)].includes(true);
    if (!isChanged) break;
  }
  return { h: level.lines(), v: upright.lines() };
}

function longestStretches(rgba: Uint8ClampedArray, width: number, height: number) {
  const none: Stretch = { from: 0, length: 0 };
  const rows = Array<Stretch>(height).fill(none);
  const columns = Array<Stretch>(width).fill(none);
  const down = new Uint32Array(width);
  for (let y = 0, at = 0; y < height; y++) {
    let across = 0;
    for (let x = 0; x < width; x++, at += 4) {
      const isDark = rgba[at]! + rgba[at + 1]! + rgba[at + 2]! < DARK && rgba[at + 3]! > LEAST_ALPHA;
      across = isDark ? across + 1 : 0;
      down[x] = isDark ? down[x]! + 1 : 0;
      if (across > rows[y]!.length) rows[y] = { from: x - across + 1, length: across };
      if (down[x]! > columns[x]!.length) columns[x] = { from: y - down[x]! + 1, length: down[x]! };
    }
  }
  return { rows, columns };
}

/** The rows, or the columns, of pixels that may belong to a line. */
class Candidates {
  readonly #waiting = new Map<number, Stretch>();
  readonly #taken = new Map<number, Stretch>();

  constructor(
    stretches: readonly Stretch[],
    private readonly side: number,
  ) {
    const longest = stretches.reduce((most, { length }) => Math.max(most, length), 0);
    for (const [at, stretch] of stretches.entries()) {
      if (stretch.length < LEAST_BETWEEN * side || stretch.length === 0) continue;
      const isLong = stretch.length >= LEAST_SHARE * side;
      const isSure = isLong && (stretch.length >= SURE_SHARE * side || stretch.length >= LIKE_LONGEST * longest);
      (isSure ? this.#taken : this.#waiting).set(at, stretch);
    }
  }

  /** Takes up those that end at a line of the other direction, short ones with both ends. Tells whether there were any. */
  addMeeting(others: Candidates): boolean {
    const before = this.#taken.size;
    for (const [at, stretch] of this.#waiting) {
      const ends = [stretch.from, stretch.from + stretch.length].filter((end) =>
        [...others.#taken].some(
          ([place, { from, length }]) =>
            Math.abs(end - place) <= REACH && at >= from - REACH && at <= from + length + REACH,
        ),
      );
      if (ends.length < (stretch.length < LEAST_SHARE * this.side ? 2 : 1)) continue;
      this.#taken.set(at, stretch);
      this.#waiting.delete(at);
    }
    return this.#taken.size > before;
  }

  /** A line is several pixels wide. */
  lines(): number[] {
    const lines: { first: number; last: number }[] = [];
    for (const at of [...this.#taken.keys()].sort((a, b) => a - b)) {
      const line = lines.at(-1);
      if (line && at === line.last + 1) line.last = at;
      else lines.push({ first: at, last: at });
    }
    return lines.map(({ first, last }) => (first + last) / 2 + 0.5);
  }
}

/*
 * Gathers words into groups by how closely they stand. Neighbours on a line are joined first, then
 * words near each other in any direction, found through one grid for each size class. That search
 * has a budget; when it runs out, a coarser pass adds its joins to those already made. All steps
 * write to the same JoinedSets, from which the groups are read at the end.
 */
import { groupBy } from "@quorvel/core/groupBy";
import { BoxGrid, gapX, gapY } from "./boxGrid";
import type { PlacedWord } from "./placedWords";

/** Words of a line belong together up to this gap, in heights. */
const LINE_GAP = 40;
/** Smaller words have no size class of their own. */
const TINY = 2 ** -8;

/** Groups words that stand together, by the first word of each group. */
export function clusterWords(words: readonly PlacedWord[]): PlacedWord[][] {
  const sets = new JoinedSets(words.length);
  for (let index = 1; index < words.length; index++) {
    const [left, right] = [words[index - 1]!, words[index]!];
    // The index is the word's place on its page, so a word left out of the list between two others
    // breaks the run.
    const isNext = left.line === right.line && left.index + 1 === right.index;
    const isFar = right.box.x1 - left.box.x2 > LINE_GAP * Math.max(left.height, right.height);
    if (isNext && !isFar) sets.join(index - 1, index);
  }
  // Words with a negative or non-finite measure can't be put in a grid. They keep only the joins
  // made along their line.
  const placed = words.flatMap(({ box, height }, index) => {
    const isPlaced = height >= 0 && [height, ...Object.values(box)].every(Number.isFinite);
    return isPlaced ? [index] : [];
  });
  if (!joinNear(words, placed, sets)) joinCoarsely(words, placed, sets);
  return [...groupBy(words.keys(), (index) => sets.rootOf(index)).values()].map((members) =>
    members.map((index) => words[index]!),
  );
}

interface SizeClass {
  readonly size: number;
  readonly tallest: number;
  readonly grid: BoxGrid;
}

/** False when there were too many words to look at. */
function joinNear(words: readonly PlacedWord[], placed: readonly number[], sets: JoinedSets): boolean {
  // Counts squares visited and pairs measured: 1000 words may use 1,600,000 steps.
  let left = 1_000_000 + 600 * words.length;
  const tiny = placed.filter((index) => words[index]!.height < TINY);
  const classes = sizeClasses(
    words,
    placed.filter((index) => words[index]!.height >= TINY),
  );
  // Words that share a square are near without measuring. At height 12 the class is 3 and squares
  // are 4 wide, so the gap is at most 4, while the class's least height, 8, already allows 4
  // downwards.
  for (const { grid } of classes) {
    for (const { members } of grid.cells.values()) for (const member of members) sets.join(members[0]!, member);
  }
  const joinIfNear = (a: number, b: number) => {
    left--;
    const isJoined = areNear(words[a]!, words[b]!);
    if (isJoined) sets.join(a, b);
    return isJoined;
  };
  for (const index of placed) {
    const { box, height } = words[index]!;
    for (const { size, tallest, grid } of classes) {
      // A pair from two classes is looked at from its smaller word, so smaller classes can be
      // skipped here.
      if (height >= TINY && size < sizeOf(height)) continue;
      // No word of this class can have a longer reach to this one, so the window misses none.
      const across = Math.max(height, tallest);
      const down = across / 2;
      const window = { x1: box.x1 - across, y1: box.y1 - down, x2: box.x2 + across, y2: box.y2 + down };
      for (const cell of grid.cellsIn(window)) {
        if (--left <= 0) return false;
        const isOutside = gapX(cell.box, box) > across || gapY(cell.box, box) > down;
        // All members of a square are in one set by now, so the first one's root stands for them
        // all.
        if (isOutside || sets.rootOf(cell.members[0]!) === sets.rootOf(index)) continue;
        // The word touches the square itself, which is close enough by the same bound. Otherwise
        // one near member suffices, as it brings the rest along.
        if (gapX(cell.square, box) <= 0 && gapY(cell.square, box) <= 0) sets.join(cell.members[0]!, index);
        else cell.members.some((member) => joinIfNear(index, member));
      }
      // Wide words are in no square and have to be measured one by one.
      for (const member of grid.wide) if (member !== index) joinIfNear(index, member);
      if (left <= 0) return false;
    }
  }
  // Tiny words met the larger ones above but not each other. Sorted by left edge, the inner loop
  // can stop at the first gap beyond TINY, which exceeds any reach they have.
  tiny.sort((a, b) => words[a]!.box.x1 - words[b]!.box.x1);
  for (const [place, index] of tiny.entries()) {
    for (const other of tiny.slice(place + 1)) {
      if (words[other]!.box.x1 - words[index]!.box.x2 > TINY) break;
      joinIfNear(index, other);
      if (left <= 0) return false;
    }
  }
  return true;
}

function sizeOf(height: number): number {
  return Math.floor(Math.log2(height));
}

/** Words of about one height, the smallest first. */
function sizeClasses(words: readonly PlacedWord[], placed: readonly number[]): SizeClass[] {
  const bySize = groupBy(placed, (index) => sizeOf(words[index]!.height));
  return [...bySize]
    .sort(([a], [b]) => a - b)
    .map(([size, members]) => {
      // Squares are half the class's least height, which the joins without measuring rely on.
      const grid = new BoxGrid(2 ** (size - 1));
      let tallest = 0;
      for (const index of members) {
        grid.add(index, words[index]!.box);
        tallest = Math.max(tallest, words[index]!.height);
      }
      return { size, tallest, grid };
    });
}

function areNear(a: PlacedWord, b: PlacedWord): boolean {
  const reach = Math.max(a.height, b.height);
  return gapX(a.box, b.box) <= reach && gapY(a.box, b.box) <= reach / 2;
}

/** Joins all words whose middles lie in squares that touch, each as large as the tallest word. */
function joinCoarsely(words: readonly PlacedWord[], placed: readonly number[], sets: JoinedSets): void {
  // TINY as the start value keeps the size above zero when all heights are 0.
  const size = placed.reduce((tallest, index) => Math.max(tallest, words[index]!.height), TINY);
  const firsts = new Map<string, number>();
  const squares = placed.map((index) => {
    const { x, y } = words[index]!.centre;
    return { index, column: Math.floor(x / size), row: Math.floor(y / size) };
  });
  for (const { index, column, row } of squares) {
    const key = `${column},${row}`;
    if (!firsts.has(key)) firsts.set(key, index);
  }
  // With size 10, a centre at (25, 7) lies in column 2, row 0, and is joined to the first word of
  // each filled square in columns 1 to 3, rows -1 to 1.
  for (const { index, column, row } of squares) {
    for (const dy of [-1, 0, 1]) {
      for (const dx of [-1, 0, 1]) {
        const other = firsts.get(`${column + dx},${row + dy}`);
        if (other !== undefined) sets.join(other, index);
      }
    }
  }
}

/** Numbers that belong together. */
class JoinedSets {
  readonly #parents: Int32Array;

  constructor(count: number) {
    this.#parents = Int32Array.from({ length: count }, (_, index) => index);
  }

  rootOf(member: number): number {
    const parents = this.#parents;
    let root = member;
    while (parents[root] !== root) {
      // Halves the way for the next time.
      parents[root] = parents[parents[root]!]!;
      root = parents[root]!;
    }
    return root;
  }

  /**
   * The smaller root wins, so a set's root is its lowest number.
   */
  join(a: number, b: number): void {
    const [first, second] = [this.rootOf(a), this.rootOf(b)];
    this.#parents[Math.max(first, second)] = Math.min(first, second);
  }
}

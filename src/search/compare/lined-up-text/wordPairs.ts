/*
 * Pairs words of the same key between two versions of a page, by the distance of their centres.
 * Keys with a manageable number of candidates are paired nearest first, and chains of swaps then
 * find partners for words left over. Keys with too many candidates wait and are paired on their
 * own, in growing circles. One Pairing holds the result of both ways, and its step count limits
 * the swapping over the whole call.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { groupBy } from "@quorvel/core/groupBy";
import type { PlacedWord } from "./placedWords";

/** How far words may have moved. */
export interface PairReach {
  /** In PDF units. */
  readonly tolerance: number;
  /** In heights of the word. */
  readonly moveRadius: number;
}

export type WordPair = readonly [before: PlacedWord, after: PlacedWord];

const KEPT_PER_WORD = 8;
const MAX_CANDIDATES = 2_000_000;
const MAX_CHAIN_STEPS = 4_000_000;
const MAX_CHAIN_ROUNDS = 64;
const MAX_WIDENINGS = 24;
const MAX_EXAMINED = 64;

interface Group {
  readonly before: readonly PlacedWord[];
  readonly after: readonly PlacedWord[];
}

interface Candidate {
  readonly before: PlacedWord;
  readonly after: PlacedWord;
  readonly distance: number;
}

/** Pairs equal words that lie near each other, as many as possible. In the order of the original's words. */
export function matchWordsByKey(
  before: readonly PlacedWord[],
  after: readonly PlacedWord[],
  reach: PairReach,
): WordPair[] {
  const pairing = new Pairing();
  const candidates: Candidate[] = [];
  const deferred: { readonly group: Group; readonly first: number; readonly last: number }[] = [];
  const others = groupBy(after, ({ key }) => key);
  let left = MAX_CANDIDATES;
  for (const [key, words] of groupBy(before, (word) => word.key)) {
    const group = { before: words, after: others.get(key) ?? [] };
    if (group.after.length === 0) continue;
    const tallest = [...group.before, ...group.after].reduce(
      (height, word) => Math.max(height, finite(word.height)),
      0,
    );
    const last = radiusFor(tallest, reach);
    // The first radius is never zero, because it also serves as the size of grid squares.
    const first = Math.max(reach.tolerance, 0.6 * tallest, 1e-6);
    // Zero or infinity can't be a square size. Such a group gets a single round at the first
    // radius.
    if (!(last > 0 && last < Number.POSITIVE_INFINITY)) {
      deferred.push({ group, first, last: first });
      continue;
    }
    const grid = new WordGrid(group.after, last);
    // Counted before anything is collected. A group over the budget is deferred without using any
    // of it, so later, smaller groups may still fit.
    const count = group.before.reduce((sum, word) => sum + grid.countAround(word.centre), 0);
    if (count > left) {
      deferred.push({ group, first, last });
      continue;
    }
    left -= count;
    for (const word of group.before) candidates.push(...nearestTo(word, grid.around(word.centre), last, reach));
  }

  // Nearest first over all keys, so a close pair isn't broken up by a farther one. Sorting a copy
  // leaves the candidates in their order for improve.
  for (const { before: word, after: other } of [...candidates].sort((a, b) => a.distance - b.distance)) {
    if (pairing.isFree(word, other)) pairing.join(word, other);
  }
  pairing.improve(candidates);
  for (const { group, first, last } of deferred) pairWidening(group, first, last, reach, pairing);
  return before.flatMap((word) => {
    const other = pairing.after.get(word);
    return other ? [[word, other] as const] : [];
  });
}

function finite(height: number): number {
  return Number.isFinite(height) ? height : 0;
}

/**
 * With tolerance 2, moveRadius 3 and height 10 this is the largest of 2, 6 and 30, so 30.
 */
function radiusFor(height: number, { tolerance, moveRadius }: PairReach): number {
  return Math.max(tolerance, 0.6 * height, moveRadius * height);
}

/** Words with the same text can be thousands: they are looked for close by first, and then ever further away. */
function pairWidening(group: Group, first: number, last: number, reach: PairReach, pairing: Pairing): void {
  const free = () => ({
    before: group.before.filter((word) => !pairing.after.has(word)),
    after: group.after.filter((word) => !pairing.before.has(word)),
  });
  let paired = 0;
  // With first 6 and last 30 the radii are 6, 12, 24 and 48. The overshoot does no harm, since
  // nearestTo still holds each pair to its own limit.
  for (let round = 1, radius = first; round <= MAX_WIDENINGS; round++, radius *= 2) {
    const isLast = radius >= last || round === MAX_WIDENINGS;
    // If the rounds run out early, the last one jumps straight to the full radius.
    if (isLast) radius = Math.max(radius, last);
    const { before, after } = free();
    if (before.length === 0 || after.length === 0) return;
    const grid = new WordGrid(after, radius);
    for (const word of before) {
      const [nearest] = nearestTo(word, grid.around(word.centre, MAX_EXAMINED), radius, reach);
      if (!nearest) continue;
      pairing.join(word, nearest.after);
      // Taken out at once, so no later word of this round can get the same partner.
      grid.remove(nearest.after);
      paired = radius;
    }
    if (isLast) break;
  }
  const rest = free();
  // Swapping needs existing pairs and free words on both sides; otherwise it can't add a pair.
  if (paired === 0 || pairing.isTired || rest.before.length === 0 || rest.after.length === 0) return;
  // This grid holds the paired words again, since chains run through them. The last radius that
  // made a pair is the limit.
  const grid = new WordGrid(group.after, paired);
  pairing.improve(
    group.before.flatMap((word) => nearestTo(word, grid.around(word.centre, MAX_EXAMINED), paired, reach)),
  );
}

/** The nearest words within reach, the first of equally near ones before the others. */
function nearestTo(
  word: PlacedWord,
  others: readonly PlacedWord[],
  radius: number,
  reach: PairReach,
): readonly Candidate[] {
  return others
    .flatMap((other) => {
      const distance = pointDistance(word.centre, other.centre);
      // The taller word of the two sets the limit, but never beyond the radius that the grid was
      // searched with.
      const most = Math.min(radius, radiusFor(Math.max(finite(word.height), finite(other.height)), reach));
      return distance <= most ? [{ before: word, after: other, distance }] : [];
    })
    .sort((a, b) => a.distance - b.distance)
    .slice(0, KEPT_PER_WORD);
}

/** Words by the square that their middle lies in. */
class WordGrid {
  readonly #cells = new Map<string, PlacedWord[]>();

  constructor(
    words: readonly PlacedWord[],
    private readonly size: number,
  ) {
    for (const word of words) {
      const key = this.#keyOf(word.centre);
      const cell = this.#cells.get(key);
      if (cell) cell.push(word);
      else this.#cells.set(key, [word]);
    }
  }

  countAround(point: Point): number {
    return this.#cellsAround(point).reduce((sum, cell) => sum + cell.length, 0);
  }

  /** Those in the point's own square first. */
  around(point: Point, most = Number.POSITIVE_INFINITY): PlacedWord[] {
    const found: PlacedWord[] = [];
    for (const cell of this.#cellsAround(point)) {
      // With a limit of 64 and 60 words found so far, the next square gives at most 4.
      found.push(...cell.slice(0, most - found.length));
      if (found.length >= most) break;
    }
    return found;
  }

  /**
   * The word must still be in the grid: for a missing one indexOf gives -1, and splice would
   * remove the last word of the square.
   */
  remove(word: PlacedWord): void {
    const cell = this.#cells.get(this.#keyOf(word.centre));
    cell?.splice(cell.indexOf(word), 1);
  }

  /**
   * Nine squares are enough as long as the search radius is no larger than the square size.
   */
  #cellsAround(point: Point): (readonly PlacedWord[])[] {
    return AROUND.map(([dx, dy]) => this.#cells.get(this.#keyOf(point, dx, dy)) ?? []);
  }

  /**
   * Rounding down keeps negative places apart from positive ones: with size 30, (65, -5) gives
   * "2,-1".
   */
  #keyOf({ x, y }: Point, dx = 0, dy = 0): string {
    return `${Math.floor(x / this.size) + dx},${Math.floor(y / this.size) + dy}`;
  }
}

const AROUND = [
  [0, 0],
  ...[-1, 0, 1].flatMap((dy) => [-1, 0, 1].map((dx) => [dx, dy] as const).filter(([dx]) => dx !== 0 || dy !== 0)),
] as const;

/** Who belongs to whom. */
class Pairing {
  /** By the original's word, and by the revised one. */
  readonly after = new Map<PlacedWord, PlacedWord>();
  readonly before = new Map<PlacedWord, PlacedWord>();
  #steps = 0;

  get isTired(): boolean {
    return this.#steps >= MAX_CHAIN_STEPS;
  }

  isFree(word: PlacedWord, other: PlacedWord): boolean {
    return !this.after.has(word) && !this.before.has(other);
  }

  /**
   * Overwrites without clearing old partners, so the caller must pass free words or rejoin the
   * whole chain.
   */
  join(word: PlacedWord, other: PlacedWord): void {
    this.after.set(word, other);
    this.before.set(other, word);
  }

  /** Lets words change partners where more of them find one then (after Hopcroft and Karp). */
  improve(candidates: readonly Candidate[]): void {
    const partners = groupBy(candidates, (candidate) => candidate.before);
    // A round builds layers from the words without a partner, then flips chains along them. Say a
    // took x, the only candidate of b, though y was in reach of a, too: the chain gives x to b and
    // y to a.
    for (let round = 0; round < MAX_CHAIN_ROUNDS && !this.isTired; round++) {
      const layers = this.#layers(partners);
      if (!layers) return;
      const tried = new Map<PlacedWord, number>();
      // Free words were put in first, so the first higher layer ends the starts.
      for (const [word, layer] of layers) {
        if (layer > 0 || this.isTired) break;
        this.#flipChain(word, partners, layers, tried);
      }
    }
  }

  /** How many partners would have to change for each word; null when no free partner can be reached. */
  #layers(partners: ReadonlyMap<PlacedWord, readonly Candidate[]>): ReadonlyMap<PlacedWord, number> | null {
    const layers = new Map<PlacedWord, number>();
    for (const word of partners.keys()) if (!this.after.has(word)) layers.set(word, 0);
    let isReached = false;
    // A Map's loop also visits entries added while it runs, so this works as a queue, layer by
    // layer.
    for (const [word, layer] of layers) {
      for (const { after } of partners.get(word) ?? []) {
        this.#steps++;
        const holder = this.before.get(after);
        if (!holder) isReached = true;
        else if (!layers.has(holder)) layers.set(holder, layer + 1);
      }
    }
    return isReached ? layers : null;
  }

  #flipChain(
    start: PlacedWord,
    partners: ReadonlyMap<PlacedWord, readonly Candidate[]>,
    layers: ReadonlyMap<PlacedWord, number>,
    tried: Map<PlacedWord, number>,
  ): void {
    const chain: { readonly word: PlacedWord; partner: PlacedWord | null }[] = [{ word: start, partner: null }];
    for (let end = chain.at(-1); end; end = chain.at(-1)) {
      // The position is shared by all chains of a round, so a candidate that led nowhere isn't
      // tried again until the next round.
      const next = tried.get(end.word) ?? 0;
      const partner = partners.get(end.word)?.[next]?.after;
      if (!partner) {
        chain.pop();
        continue;
      }
      tried.set(end.word, next + 1);
      this.#steps++;
      end.partner = partner;
      const holder = this.before.get(partner);
      if (!holder) {
        // Going from the start, each link takes the partner that the next link gives up, and the
        // last one takes the free word. No old entry is left behind.
        for (const link of chain) this.join(link.word, link.partner!);
        return;
      }
      // Only steps to the next layer are followed, so a chain can't come back to a word it already
      // holds.
      if (layers.get(holder) === layers.get(end.word)! + 1) chain.push({ word: holder, partner: null });
    }
  }
}

/*
 * Matches the words of two pages by position and turns those left without a match into changes.
 * Words of the earlier page are first carried into the later page's coordinates, so boxes from
 * both sides can be compared directly. Matched words set the share and the shared area; unmatched
 * ones are grouped into clusters on each side. An old and a new cluster in the same place become
 * one replacement, and the rest become additions or deletions. Changes are then reported as
 * visible or hidden, depending on whether the cluster's centre lies in the shared area.
 */
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import {
  inflateRect,
  rectCentre,
  rectContainsPoint,
  rectHeight,
  rectsOverlap,
  rectUnionAll,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { BoxGrid } from "./lined-up-text/boxGrid";
import { type PlacedWord, placeWords } from "./lined-up-text/placedWords";
import { clusterWords } from "./lined-up-text/wordClusters";
import { matchWordsByKey, type PairReach, type WordPair } from "./lined-up-text/wordPairs";
import { changeBetween, type WordChange, withSingleBlanks } from "./word-difference/wordDiff";

export interface LinedUpOptions extends Partial<PairReach> {
  readonly ignoreCase?: boolean;
  /** Holds back what lies outside the part that both drawings show. */
  readonly sharedAreaOnly?: boolean;
}

export interface LinedUpDifference {
  readonly changes: readonly WordChange[];
  /** How many words are on both pages, and which share of the page with fewer words that is. */
  readonly matched: number;
  readonly share: number;
  readonly sameDrawing: boolean;
  /** Null when too few words tell it. */
  readonly sharedArea: Rect | null;
  /** The changes outside it. */
  readonly hidden: readonly WordChange[];
  readonly hiddenCount: number;
}

/**
 * With fewer pairs there is no shared area, so every cluster counts as inside and nothing is
 * hidden.
 */
const LEAST_PAIRS = 6;
/** Words this far out say nothing about the shared area, at each end. */
const TRIMMED = 0.02;
/**
 * Up to this product of old and new clusters, such as 64 by 64, each new one is tested against all
 * free old ones; above it a grid narrows the candidates.
 */
const MAX_PLAIN_PAIRS = 4096;

/** Compares the words of two pages by where they stand, once the pages are known to lie on one another. */
export function linedUpTextDiff(
  before: PageText | null,
  after: PageText | null,
  toRevised: (point: Point) => Point,
  { ignoreCase = false, tolerance = 3, moveRadius = 8, sharedAreaOnly = true }: LinedUpOptions = {},
): LinedUpDifference {
  const [words, others] = [placeWords(before, ignoreCase, toRevised), placeWords(after, ignoreCase)];
  const pairs = matchWordsByKey(words, others, { tolerance, moveRadius });
  const sharedArea = sharedAreaOnly ? sharedAreaOf(pairs) : null;
  // Holds the matched words of both sides by identity, so the filter below needs the same objects
  // that went into the matching.
  const paired = new Set(pairs.flat());
  const clustersOf = (side: readonly PlacedWord[], text: PageText | null) =>
    clusterWords(side.filter((word) => !paired.has(word))).map((members) => new Cluster(members, text!));
  const [gone, fresh] = [clustersOf(words, before), clustersOf(others, after)];
  const isInside = ({ box }: Cluster) => !sharedArea || rectContainsPoint(sharedArea, rectCentre(box));
  const isOutside = (cluster: Cluster) => !isInside(cluster);
  const pages = { beforePage: before?.page ?? null, afterPage: after?.page ?? null };
  // Runs once for the inside and once for the outside, so an old cluster on one side of the border
  // is never paired with a new one on the other; they become a deletion and an addition.
  const changesOf = (which: (cluster: Cluster) => boolean) =>
    clusterChanges(gone.filter(which), fresh.filter(which)).map((change) => ({ ...change, ...pages }));

  const hidden = changesOf(isOutside);
  const fewest = Math.min(words.length, others.length);
  // A page without words gives 1 and so counts as the same drawing. Otherwise 30 pairs between
  // pages of 40 and 100 words give 0.75.
  const share = fewest === 0 ? 1 : pairs.length / fewest;
  return {
    changes: changesOf(isInside),
    matched: pairs.length,
    share,
    sameDrawing: share >= 0.5,
    sharedArea,
    hidden,
    hiddenCount: hidden.length,
  };
}

/** Around the words that both pages have, without those furthest out. */
function sharedAreaOf(pairs: readonly WordPair[]): Rect | null {
  if (pairs.length < LEAST_PAIRS) return null;
  const sorted = (measure: (word: PlacedWord) => number) =>
    pairs.map(([, word]) => measure(word)).sort((a, b) => a - b);
  const trimmed = Math.floor(pairs.length * TRIMMED);
  // Drops the same number of values at both ends: 100 pairs skip 2, leaving indexes 2 and 97.
  // Below 50 pairs nothing is dropped.
  const extentOf = (values: readonly number[]) => [values[trimmed]!, values.at(-1 - trimmed)!] as const;
  const [x1, x2] = extentOf(sorted(({ centre }) => centre.x));
  const [y1, y2] = extentOf(sorted(({ centre }) => centre.y));
  const height = sorted((word) => word.height)[Math.floor(pairs.length / 2)]!;
  // The margin is four median word heights or 4% of the longer side, whichever is larger: for 1000
  // by 600 and a height of 8, that is 40 rather than 32.
  return inflateRect({ x1, y1, x2, y2 }, Math.max(4 * height, 0.04 * Math.max(x2 - x1, y2 - y1)));
}

/** Words of one page that stand together and are not on the other. */
class Cluster {
  readonly box: Rect;

  constructor(
    private readonly members: readonly PlacedWord[],
    private readonly page: PageText,
  ) {
    this.box = rectUnionAll(members.map(({ box }) => box));
  }

  get text(): string {
    return withSingleBlanks(this.members.map(({ start, end }) => this.page.text.slice(start, end)).join(" "));
  }

  /** Where a word in its place would stand. */
  get surroundings(): Rect {
    return inflateRect(this.box, this.members.reduce((tallest, { height }) => Math.max(tallest, height), 0) / 2);
  }

  /**
   * Neighbouring words on one line share a run, so the gap between them is covered too. Indexes 4,
   * 5 and 7 on a line give two runs.
   */
  get quads(): Quad[] {
    const runs: { start: number; end: number; last: PlacedWord }[] = [];
    for (const word of this.members) {
      const run = runs.at(-1);
      const goesOn = run?.last.line === word.line && run.last.index + 1 === word.index;
      if (run && goesOn) [run.end, run.last] = [word.end, word];
      else runs.push({ start: word.start, end: word.end, last: word });
    }
    return runs.flatMap(({ start, end }) => rangeQuads(this.page, { page: this.page.page, start, end }));
  }
}

const NO_TEXT = { text: "", quads: [] };

function clusterChanges(gone: readonly Cluster[], fresh: readonly Cluster[]) {
  const partners = pairClusters(gone, fresh);
  const replaced = new Set(partners.values());
  const changes = fresh.map((cluster) => {
    const partner = partners.get(cluster);
    // Equal text in the same place is no change. Its old cluster still counts as replaced, so it
    // isn't reported as deleted either.
    return partner?.text === cluster.text ? null : changeBetween(partner ?? NO_TEXT, cluster);
  });
  const deletions = gone.filter((cluster) => !replaced.has(cluster)).map((cluster) => changeBetween(cluster, NO_TEXT));
  return [...changes, ...deletions].filter((change) => change !== null);
}

/** What stands in whose place: each new cluster takes the first old one that is free and overlaps it. */
function pairClusters(gone: readonly Cluster[], fresh: readonly Cluster[]): ReadonlyMap<Cluster, Cluster> {
  const partners = new Map<Cluster, Cluster>();
  const free = new Set(gone.keys());
  // Bounds the work on crowded pages. Once it is used up, the pairs found so far stand and the
  // remaining clusters come out as separate additions and deletions.
  let left = 1_000_000 + 400 * (gone.length + fresh.length);
  const candidatesFor = gone.length * fresh.length <= MAX_PLAIN_PAIRS ? () => free : gridSearch(gone);
  for (const cluster of fresh) {
    const around = cluster.surroundings;
    let first = Number.POSITIVE_INFINITY;
    for (const index of candidatesFor(around)) {
      if (--left < 0) return partners;
      // The lowest index wins whatever order the candidates come in, and the check for free ones
      // matters because the grid still offers clusters that are already taken.
      if (index < first && free.has(index) && rectsOverlap(gone[index]!.box, around)) first = index;
    }
    if (first === Number.POSITIVE_INFINITY) continue;
    free.delete(first);
    partners.set(cluster, gone[first]!);
  }
  return partners;
}

function gridSearch(clusters: readonly Cluster[]): (window: Rect) => Iterable<number> {
  const sides = clusters.map(({ box }) => Math.max(rectWidth(box), rectHeight(box))).sort((a, b) => a - b);
  // The median of the longer sides sets the cell size, so a few huge clusters don't inflate it;
  // the minimum of 1 keeps it above zero for empty boxes.
  const grid = new BoxGrid(Math.max(1, sides[Math.floor(sides.length / 2)]!));
  for (const [index, { box }] of clusters.entries()) grid.add(index, box);
  return function* search(window) {
    yield* grid.wide;
    for (const { members } of grid.cellsIn(window)) yield* members;
  };
}

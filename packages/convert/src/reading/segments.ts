import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { RULE_LIMIT, type RuleLine } from "./pageRecord";

/** In points: two lines so close to each other are a double one. */
const DOUBLE_GAP = { least: 0.5, most: 4 } as const;
const DOUBLE_WINDOW = 64;
const DOUBLE_END_TOLERANCE = 1.5;
const MAX_SLOPE = 1;
const MIN_LENGTH = 2;
/** How far from a cell a line may end and still reach it. */
export const REACH = 1;

export interface EdgeLook {
  /** Its thickness in points. */
  readonly w: number;
  readonly color: string;
  readonly style?: "double" | "dashed" | "dotted";
}

/** A line at one height (or one distance from the left), with its ends along the other direction. */
export interface Segment {
  readonly at: number;
  readonly from: number;
  readonly to: number;
  readonly w?: number;
  readonly color?: string;
  readonly style?: EdgeLook["style"];
}

export interface PageSegments {
  readonly level: Segments;
  readonly upright: Segments;
}

/** Kept while the page is: a drawing may have thousands of lines, and hundreds of groups that could be tables. */
const knownSegments = new WeakMap<readonly RuleLine[], PageSegments>();

export function segmentsOf(rules: readonly RuleLine[]): PageSegments {
  const known = knownSegments.get(rules) ?? {
    level: new Segments(rules, (rule) => segmentOf(rule, rule.y1, rule.y2, rule.x1, rule.x2)),
    upright: new Segments(rules, (rule) => segmentOf(rule, rule.x1, rule.x2, rule.y1, rule.y2)),
  };
  knownSegments.set(rules, known);
  return known;
}

export function lookOf(segment: Segment | null): EdgeLook | null {
  if (!segment || segment.w === undefined || segment.color === undefined) return null;
  const { w, color, style } = segment;
  return { w, color, ...(style && { style }) };
}

/** The lines of one direction, in their order across it. */
export class Segments {
  readonly #sorted: readonly Segment[];

  constructor(rules: readonly RuleLine[], read: (rule: RuleLine) => Segment | null) {
    const segments = rules.slice(0, RULE_LIMIT).flatMap((rule) => read(rule) ?? []);
    this.#sorted = withDoubles(segments.sort((a, b) => a.at - b.at)).sort((a, b) => a.at - b.at);
  }

  get isEmpty(): boolean {
    return this.#sorted.length === 0;
  }

  get all(): readonly Segment[] {
    return this.#sorted;
  }

  between(from: number, to: number): readonly Segment[] {
    return this.#sorted.slice(
      this.#firstAt((at) => at >= from),
      this.#firstAt((at) => at > to),
    );
  }

  /** Of those that reach a place along their direction the thickest one. */
  heaviest(from: number, to: number, place: number): Segment | null {
    let heaviest: Segment | null = null;
    const end = this.#firstAt((at) => at > to);
    for (let index = this.#firstAt((at) => at >= from); index < end; index++) {
      const segment = this.#sorted[index];
      if (segment.from > place + REACH || segment.to < place - REACH) continue;
      if (!heaviest || (segment.w ?? 0) > (heaviest.w ?? 0)) heaviest = segment;
    }
    return heaviest;
  }

  /** Where the places begin of which something holds. */
  #firstAt(holds: (at: number) => boolean): number {
    return firstIndexInSorted(this.#sorted, ({ at }) => holds(at));
  }
}

/** Null for a line of the other direction. */
function segmentOf(rule: RuleLine, at1: number, at2: number, end1: number, end2: number): Segment | null {
  const isInDirection = Math.abs(at2 - at1) <= MAX_SLOPE && Math.abs(end2 - end1) >= MIN_LENGTH;
  if (!isInDirection || !Number.isFinite(end1 + end2)) return null;
  const color = rule.color.toLowerCase();
  return {
    at: (at1 + at2) / 2,
    from: Math.min(end1, end2),
    to: Math.max(end1, end2),
    ...(Number.isFinite(rule.w) && { w: rule.w }),
    ...(/^[\da-f]{6}$/.test(color) && { color }),
    ...(rule.dash && { style: rule.dash }),
  };
}

/** Two thin lines beside each other become one double line. */
function withDoubles(segments: readonly Segment[]): Segment[] {
  const taken = new Set<Segment>();
  return segments.flatMap((segment, index) => {
    if (taken.has(segment)) return [];
    const partner = partnerOf(segments, index, taken);
    if (!partner) return [segment];
    taken.add(partner);
    return [{ ...segment, at: (segment.at + partner.at) / 2, style: "double" as const }];
  });
}

function partnerOf(segments: readonly Segment[], index: number, taken: ReadonlySet<Segment>): Segment | null {
  const segment = segments[index];
  if (segment.style) return null;
  const end = Math.min(segments.length, index + 1 + DOUBLE_WINDOW);
  for (let next = index + 1; next < end; next++) {
    const other = segments[next];
    const gap = other.at - segment.at;
    if (gap > DOUBLE_GAP.most) return null;
    const isBeside =
      gap >= DOUBLE_GAP.least &&
      Math.abs(other.from - segment.from) <= DOUBLE_END_TOLERANCE &&
      Math.abs(other.to - segment.to) <= DOUBLE_END_TOLERANCE;
    if (isBeside && !other.style && !taken.has(other)) return other;
  }
  return null;
}

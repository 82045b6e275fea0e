import { firstIndexInSorted } from "@quorvel/core/sortedList";
import type { Segment } from "../segments";

/** Where a line runs, without its looks. */
export type LinePlace = Pick<Segment, "at" | "from" | "to">;

/** In points: parts of one line lie no further beside each other, and no further apart. */
const BESIDE = 0.7;
const APART = 1.5;
/** How far a line may end before the stretch that it covers does. */
const SHORT_OF = 2;
/** Lines looked at for one answer, and for all of a page: what is asked after that isn't covered. */
const LOOKUPS = 3000;
const ALL_LOOKUPS = 50_000_000;

/** The lines of one direction. Tables are often drawn cell by cell: what touches is one line here. */
export class WholeLines {
  readonly lines: readonly LinePlace[];
  #left = ALL_LOOKUPS;

  constructor(parts: readonly LinePlace[]) {
    this.lines = joinedLines(parts);
  }

  /** The nearest one before a place that covers the whole stretch. */
  before(place: number, from: number, to: number): number | null {
    return this.#nearest(this.#firstFrom(place) - 1, -1, from, to);
  }

  after(place: number, from: number, to: number): number | null {
    return this.#nearest(this.#firstFrom(place), 1, from, to);
  }

  #nearest(start: number, step: 1 | -1, from: number, to: number): number | null {
    for (let count = 0, index = start; count < LOOKUPS && this.#left > 0; count++, index += step) {
      const line = this.lines[index];
      if (!line) return null;
      this.#left--;
      if (covers(line, from, to)) return line.at;
    }
    return null;
  }

  #firstFrom(place: number): number {
    return firstIndexInSorted(this.lines, ({ at }) => at >= place);
  }
}

function covers(line: LinePlace, from: number, to: number): boolean {
  const slack = Math.min(SHORT_OF, (to - from) / 3);
  return line.from <= from + slack && line.to >= to - slack;
}

function joinedLines(parts: readonly LinePlace[]): LinePlace[] {
  const beside: LinePlace[][] = [];
  for (const part of parts.toSorted((a, b) => a.at - b.at)) {
    const last = beside.at(-1);
    if (last && part.at - last[0].at <= BESIDE) last.push(part);
    else beside.push([part]);
  }
  return beside.flatMap((lines) => {
    const joined: { at: number; from: number; to: number }[] = [];
    for (const { at, from, to } of lines.sort((a, b) => a.from - b.from)) {
      const last = joined.at(-1);
      if (last && from <= last.to + APART) last.to = Math.max(last.to, to);
      else joined.push({ at, from, to });
    }
    return joined;
  });
}

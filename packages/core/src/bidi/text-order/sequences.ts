import type { BidiClass } from "./bidiClass";
import { type Embedding, isIsolateInitiator, isRemoved } from "./embedding";

export type BidiDirection = "L" | "R";

/** An isolating run sequence (rule X10): text of one level that is resolved together. */
export interface Sequence {
  /** The places of its characters in the text. */
  readonly indices: readonly number[];
  readonly level: number;
  /** The directions that the text before and after it counts as. */
  readonly before: BidiDirection;
  readonly after: BidiDirection;
}

/** A stretch of kept characters of one level, as places in the list of kept characters. */
interface LevelRun {
  readonly start: number;
  readonly end: number;
}

export function directionOf(level: number): BidiDirection {
  return level % 2 === 1 ? "R" : "L";
}

export function isolatingSequences(
  classes: readonly BidiClass[],
  { levels, matches }: Embedding,
  paragraphLevel: number,
): Sequence[] {
  const kept = [...classes.keys()].filter((index) => !isRemoved(classes[index]));
  const levelAt = (place: number) => (place < 0 || place >= kept.length ? paragraphLevel : levels[kept[place]]);
  const runs = levelRuns(kept, levels);

  const sequenceFrom = (first: LevelRun): Sequence => {
    const indices: number[] = [];
    let run = first;
    let continued: LevelRun | undefined = first;
    let endsInIsolate = false;
    while (continued) {
      run = continued;
      for (let place = run.start; place < run.end; place++) indices.push(kept[place]);
      const last = kept[run.end - 1];
      endsInIsolate = isIsolateInitiator(classes[last]);
      continued = endsInIsolate ? runs.get(matches[last]) : undefined;
    }
    const level = levelAt(first.start);
    return {
      indices,
      level,
      before: directionOf(Math.max(level, levelAt(first.start - 1))),
      after: directionOf(Math.max(level, endsInIsolate ? paragraphLevel : levelAt(run.end))),
    };
  };

  const opening = [...runs].filter(([index]) => classes[index] !== "PDI" || matches[index] < 0);
  return opening.map(([, run]) => sequenceFrom(run));
}

/** The level runs by the text index of their first character. */
function levelRuns(kept: readonly number[], levels: Uint8Array): Map<number, LevelRun> {
  const runs = new Map<number, LevelRun>();
  for (let start = 0, end = 0; start < kept.length; start = end) {
    while (end < kept.length && levels[kept[end]] === levels[kept[start]]) end++;
    runs.set(kept[start], { start, end });
  }
  return runs;
}

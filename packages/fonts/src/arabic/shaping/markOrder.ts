import { CCC_220, MODIFIER_MARKS } from "../tables/marks";

const ABOVE = 230;
const BELOW = 220;
/** The classes that modifier marks take when they move to the letter, in front of all vowels. */
const MOVED_CLASSES = [
  [BELOW, 22],
  [ABOVE, 26],
] as const;

/** The canonical combining class of an Arabic mark. */
function combiningClass(mark: number): number {
  if (mark >= 0x64b && mark <= 0x652) return mark - 0x64b + 27;
  if (mark === 0x670) return 35;
  if (mark >= 0x618 && mark <= 0x61a) return mark - 0x618 + 30;
  if (mark >= 0x8f0 && mark <= 0x8f2) return mark - 0x8f0 + 27;
  return CCC_220.has(mark) ? BELOW : ABOVE;
}

/** The class by which marks are drawn: the shadda comes before the vowels. */
function modifiedClass(mark: number): number {
  const combining = combiningClass(mark);
  if (combining === 33) return 27;
  return combining >= 27 && combining <= 32 ? combining + 1 : combining;
}

export interface MarkOrder {
  /** Indices into the marks as typed. */
  order: number[];
  /** The class of each entry of `order`. */
  classes: number[];
}

/** The order in which a browser's shaper, HarfBuzz, draws the marks of one letter. */
export function hbOrder(marks: readonly number[]): MarkOrder {
  let sorted = marks
    .map((mark, index) => ({ index, mark, drawnClass: modifiedClass(mark) }))
    .sort((a, b) => a.drawnClass - b.drawnClass);
  let moved = 0;
  let from = 0;
  for (const [drawnClass, movedClass] of MOVED_CLASSES) {
    while (from < sorted.length && sorted[from].drawnClass < drawnClass) from++;
    let end = from;
    while (sorted[end]?.drawnClass === drawnClass && MODIFIER_MARKS.has(sorted[end].mark)) end++;
    const run = sorted.slice(from, end).map((entry) => ({ ...entry, drawnClass: movedClass }));
    sorted = [...sorted.slice(0, moved), ...run, ...sorted.slice(moved, from), ...sorted.slice(end)];
    moved += run.length;
    from = end;
  }
  return { order: sorted.map(({ index }) => index), classes: sorted.map(({ drawnClass }) => drawnClass) };
}

export function hbMarkOrder(marks: readonly number[]): number[] {
  return hbOrder(marks).order;
}

/** A run that both sides share, or that only the first ("delete") or only the second one has ("insert"). */
export interface Edit {
  readonly kind: "equal" | "delete" | "insert";
  /** Where it begins on either side. */
  readonly a: number;
  readonly b: number;
  length: number;
}

/** How long a comparison may take, and whether it gave up on some stretch. */
export interface Budget {
  steps: number;
  readonly limit: number;
  /** Two stretches that differ by more aren't looked through to the end. */
  readonly maxEdits: number;
  cut: boolean;
}

export interface EditStretch {
  readonly a0: number;
  readonly a1: number;
  readonly b0: number;
  readonly b1: number;
}

export function newBudget(limit: number, maxEdits = Number.POSITIVE_INFINITY): Budget {
  return { steps: 0, limit, maxEdits, cut: false };
}

export class EditScript {
  readonly edits: Edit[] = [];

  /** An edit that goes on where the last one ends makes that one longer. */
  add(kind: Edit["kind"], a: number, b: number, length: number): void {
    if (length <= 0) return;
    const last = this.edits.at(-1);
    const goesOnInA = kind === "insert" || (last && last.a + last.length === a);
    const goesOnInB = kind === "delete" || (last && last.b + last.length === b);
    if (last?.kind === kind && goesOnInA && goesOnInB) last.length += length;
    else this.edits.push({ kind, a, b, length });
  }

  replace({ a0, a1, b0, b1 }: EditStretch): void {
    this.add("delete", a0, b0, a1 - a0);
    this.add("insert", a1, b0, b1 - b0);
  }
}

const MAX_DEPTH = 96;

/**
 * Finds a short way from one sequence to another, by halving them where the ways from both ends meet. Stretches that cost
 * more than the budget has are handed to `giveUp`.
 */
export class SequenceDiff {
  constructor(
    private readonly a: ArrayLike<number>,
    private readonly b: ArrayLike<number>,
    private readonly budget: Budget,
    private readonly script: EditScript,
    private readonly giveUp: (stretch: EditStretch) => void,
  ) {}

  compare(stretch: EditStretch = { a0: 0, a1: this.a.length, b0: 0, b1: this.b.length }, depth = 0): void {
    const { a, b, budget, script } = this;
    let { a0, a1, b0, b1 } = stretch;
    while (a0 < a1 && b0 < b1 && a[a0] === b[b0]) [a0, b0] = [a0 + 1, b0 + 1];
    while (a0 < a1 && b0 < b1 && a[a1 - 1] === b[b1 - 1]) [a1, b1] = [a1 - 1, b1 - 1];
    const [before, after] = [a0 - stretch.a0, stretch.a1 - a1];
    budget.steps += before + after + 1;
    script.add("equal", stretch.a0, stretch.b0, before);
    this.#compareMiddle({ a0, a1, b0, b1 }, depth);
    script.add("equal", a1, b1, after);
  }

  #compareMiddle(middle: EditStretch, depth: number): void {
    const { budget, script } = this;
    const { a0, a1, b0, b1 } = middle;
    const [n, m] = [a1 - a0, b1 - b0];
    if (n === 0 || m === 0) {
      script.replace(middle);
      return;
    }
    const isLonger = n > m;
    const at = isLonger ? this.#find(this.b, b0, b1, this.a, a0, a1) : this.#find(this.a, a0, a1, this.b, b0, b1);
    if (at !== null && isLonger) {
      script.add("delete", a0, b0, at - a0);
      script.add("equal", at, b0, m);
      script.add("delete", at + m, b1, a1 - at - m);
    } else if (at !== null) {
      script.add("insert", a0, b0, at - b0);
      script.add("equal", a0, at, n);
      script.add("insert", a1, at + n, b1 - at - n);
    } else if (n === 1 || m === 1) script.replace(middle);
    else {
      const isOver = budget.cut || budget.steps >= budget.limit || depth >= MAX_DEPTH;
      const split = isOver ? null : this.#meetingPoint(middle);
      if (!split) {
        budget.cut = true;
        this.giveUp(middle);
        return;
      }
      this.compare({ a0, a1: split.a, b0, b1: split.b }, depth + 1);
      this.compare({ a0: split.a, a1, b0: split.b, b1 }, depth + 1);
    }
  }

  /** Where the whole pattern stands in the text, after Knuth, Morris and Pratt; null when it doesn't. */
  #find(
    pattern: ArrayLike<number>,
    from: number,
    to: number,
    text: ArrayLike<number>,
    start: number,
    end: number,
  ): number | null {
    const length = to - from;
    if (length > end - start) return null;
    const borders = new Int32Array(length);
    for (let index = 1, border = 0; index < length; index++) {
      while (border > 0 && pattern[from + index] !== pattern[from + border]) {
        border = borders[border - 1]!;
        this.budget.steps++;
      }
      if (pattern[from + index] === pattern[from + border]) border++;
      borders[index] = border;
      this.budget.steps++;
    }
    for (let index = start, matched = 0; index < end; index++) {
      while (matched > 0 && text[index] !== pattern[from + matched]) {
        matched = borders[matched - 1]!;
        this.budget.steps++;
      }
      if (text[index] === pattern[from + matched]) matched++;
      this.budget.steps++;
      if (matched === length) return index - length + 1;
    }
    return null;
  }

  /** Walks from both ends at once, with one more edit in each round, until the two ways meet (after Myers). */
  #meetingPoint({ a0, a1, b0, b1 }: EditStretch): { readonly a: number; readonly b: number } | null {
    const { a, b, budget } = this;
    const [n, m] = [a1 - a0, b1 - b0];
    const most = Math.ceil((n + m) / 2);
    const forward = new Frontier(most, n, m, (x, y) => a[a0 + x] === b[b0 + y]);
    const backward = new Frontier(most, n, m, (x, y) => a[a1 - 1 - x] === b[b1 - 1 - y]);
    const isOdd = (n - m) % 2 !== 0;
    const rounds = Math.min(most, Math.ceil(budget.maxEdits / 2));
    for (let edits = 0; edits <= rounds; edits++) {
      const ahead = forward.advance(edits, budget, isOdd ? backward : null);
      if (ahead) return { a: a0 + ahead.x, b: b0 + ahead.y };
      const back = backward.advance(edits, budget, isOdd ? null : forward);
      if (back) return { a: a1 - back.x, b: b1 - back.y };
      if (budget.steps > budget.limit) return null;
    }
    return null;
  }
}

/** How far one gets from an end on each diagonal, with so many edits. */
class Frontier {
  readonly #reached: Int32Array;
  /** Diagonals that have run off the end of either side are left out. */
  #low = 0;
  #high = 0;

  constructor(
    private readonly middle: number,
    private readonly n: number,
    private readonly m: number,
    private readonly isEqual: (x: number, y: number) => boolean,
  ) {
    this.#reached = new Int32Array(2 * middle + 2).fill(-1);
    this.#reached[middle + 1] = 0;
  }

  /** Gives the place where it meets the other one. */
  advance(edits: number, budget: Budget, other: Frontier | null): { readonly x: number; readonly y: number } | null {
    const { n, m, middle } = this;
    const reached = this.#reached;
    for (let diagonal = -edits + this.#low; diagonal <= edits - this.#high; diagonal += 2) {
      if (++budget.steps > budget.limit) return null;
      const at = middle + diagonal;
      const isDown = diagonal === -edits || (diagonal !== edits && reached[at - 1]! < reached[at + 1]!);
      let x = isDown ? reached[at + 1]! : reached[at - 1]! + 1;
      let y = x - diagonal;
      while (x < n && y < m && this.isEqual(x, y)) {
        x++;
        y++;
        budget.steps++;
      }
      reached[at] = x;
      if (x > n) this.#high += 2;
      else if (y > m) this.#low += 2;
      else if (other) {
        const theirs = other.#reached[middle + n - m - diagonal] ?? -1;
        if (theirs !== -1 && x >= n - theirs) return { x, y };
      }
    }
    return null;
  }
}

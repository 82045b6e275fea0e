import { isNoEnd, isNoStart, splitVerticalRuns, type VerticalRun } from "./verticalCharacters";

export interface VerticalPiece extends VerticalRun {
  /** The first column is the rightmost. */
  readonly column: number;
  /** How far it begins below the top of the column. */
  readonly y: number;
  readonly len: number;
}

export interface VerticalLayout {
  readonly pieces: readonly VerticalPiece[];
  readonly columns: number;
  readonly tallest: number;
  /** The text needs more columns than there may be. */
  readonly overflow: boolean;
}

const MAX_COLUMNS = 200;
/** Of lengths that were added up. */
const TOLERANCE = 1e-6;
const MOST_CARRIED = 2;

/** A height of null makes one column of any length. `measure` gives the length of Latin text. */
export function layoutVerticalText(
  text: string,
  size: number,
  height: number | null,
  measure: (text: string) => number,
): VerticalLayout {
  const limit = height !== null && Number.isFinite(height) ? Math.max(height, size) : Number.POSITIVE_INFINITY;
  return new ColumnSetter(size, limit, measure).set(splitVerticalRuns(text));
}

class ColumnSetter {
  readonly #pieces: VerticalPiece[] = [];
  #column = 0;
  /** How much of the column is used. */
  #used = 0;
  #tallest = 0;
  /** Whether a sign stands below the end of the column already. */
  #hangs = false;

  constructor(
    private readonly size: number,
    private readonly limit: number,
    private readonly measure: (text: string) => number,
  ) {}

  set(runs: readonly VerticalRun[]): VerticalLayout {
    for (const run of runs) {
      if (this.#isFull) return this.#result(true);
      if (!this.#place(run)) return this.#result(true);
    }
    return this.#result(false);
  }

  get #isFull(): boolean {
    return this.#column >= MAX_COLUMNS;
  }

  get #left(): number {
    return this.limit - this.#used + TOLERANCE;
  }

  #result(overflow: boolean): VerticalLayout {
    const last = this.#pieces.at(-1);
    return { pieces: this.#pieces, columns: last ? last.column + 1 : 1, tallest: this.#tallest, overflow };
  }

  /** False when the columns ran out. */
  #place({ kind, text }: VerticalRun): boolean {
    if (kind === "turn") return this.#placeTurned(text);
    if (kind === "gap") {
      if (this.#used > 0) this.#used += this.size / 2;
      if (this.#used >= this.limit) this.#nextColumn();
      return true;
    }
    if (kind === "tcy") {
      if (this.#left < this.size && this.#used > 0) this.#nextColumn();
      if (this.#isFull) return false;
      this.#add({ kind, text }, this.size);
      return true;
    }
    for (const character of text) {
      if (this.#left < this.size && this.#used > 0) this.#makeRoom(character);
      if (this.#isFull) return false;
      this.#addUpright(character);
    }
    return true;
  }

  #placeTurned(text: string): boolean {
    let rest = text;
    while (rest !== "") {
      if (this.#isFull) return false;
      const fitting = this.#fittingStart(rest);
      if (fitting !== "") this.#add({ kind: "turn", text: fitting }, this.measure(fitting));
      rest = rest.slice(fitting.length);
      if (rest !== "") this.#nextColumn();
    }
    return true;
  }

  #fittingStart(text: string): string {
    if (this.measure(text) <= this.#left) return text;
    // Widths grow with the text, so that the longest start that fits can be searched by halves.
    let [fits, tooLong] = [0, text.length];
    while (tooLong - fits > 1) {
      const middle = Math.floor((fits + tooLong) / 2);
      if (this.measure(text.slice(0, middle)) <= this.#left) fits = middle;
      else tooLong = middle;
    }
    return text.slice(0, fits === 0 && this.#used === 0 ? 1 : fits);
  }

  /** Lets one sign hang below the column, or breaks it where its rules allow. */
  #makeRoom(character: string): void {
    if (isNoStart(character) && !this.#hangs) {
      this.#hangs = true;
      return;
    }
    const carried = this.#takeCarried(character);
    this.#nextColumn();
    for (const moved of carried) this.#addUpright(moved);
  }

  /** The end of the column that has to go with the character that follows. */
  #takeCarried(character: string): string[] {
    const last = this.#pieces.at(-1);
    if (last?.kind !== "cjk" || last.column !== this.#column) return [];
    const characters = Array.from(last.text);
    const carried: string[] = [];
    let next = character;
    while (carried.length < MOST_CARRIED && characters.length > 1) {
      const end = characters[characters.length - 1];
      if (!isNoStart(next) && !isNoEnd(end)) break;
      carried.unshift(end);
      characters.pop();
      next = end;
    }
    if (carried.length === 0) return [];
    const len = characters.length * this.size;
    this.#pieces[this.#pieces.length - 1] = { ...last, text: characters.join(""), len };
    return carried;
  }

  #addUpright(character: string): void {
    const last = this.#pieces.at(-1);
    if (last?.kind !== "cjk" || last.column !== this.#column || Math.abs(last.y + last.len - this.#used) > TOLERANCE) {
      this.#add({ kind: "cjk", text: character }, this.size);
      return;
    }
    this.#pieces[this.#pieces.length - 1] = { ...last, text: last.text + character, len: last.len + this.size };
    this.#grow(this.size);
  }

  #add(run: VerticalRun, len: number): void {
    this.#pieces.push({ ...run, column: this.#column, y: this.#used, len });
    this.#grow(len);
  }

  #grow(len: number): void {
    this.#used += len;
    this.#tallest = Math.max(this.#tallest, this.#used);
  }

  #nextColumn(): void {
    this.#column++;
    this.#used = 0;
    this.#hangs = false;
  }
}

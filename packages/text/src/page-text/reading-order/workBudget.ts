/** Bounds the work that one page may take. */
export class PageWorkBudget {
  #left: number;

  constructor(units: number) {
    this.#left = units;
  }

  get isSpent(): boolean {
    return this.#left < 0;
  }

  /** False when the work must not be done any more. */
  charge(units: number): boolean {
    this.#left -= units;
    return !this.isSpent;
  }
}

/** Keeps long work from stalling the page: whoever does it counts what they do, in units of their own. */
export class WorkLimit {
  #left: number;

  constructor(amount: number) {
    this.#left = amount;
  }

  get isSpent(): boolean {
    return this.#left < 0;
  }

  allows(amount: number): boolean {
    return amount <= this.#left;
  }

  /** False when there is too little left, for good. */
  spend(amount: number): boolean {
    this.#left -= amount;
    return !this.isSpent;
  }
}

/** For work that is due again and again: each time is followed by a rest of so many times as long as it took. */
export class Rest {
  /** By the page's own clock: the computer's may be set meanwhile. */
  #until = 0;

  constructor(
    private readonly times: number,
    private readonly leastMs = 0,
  ) {}

  get leftMs(): number {
    return Math.max(0, this.#until - performance.now());
  }

  async after<Result>(work: () => Promise<Result>): Promise<Result> {
    const start = performance.now();
    try {
      return await work();
    } finally {
      const end = performance.now();
      this.#until = end + Math.max(this.leastMs, this.times * (end - start));
    }
  }
}

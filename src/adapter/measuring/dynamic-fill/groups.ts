/** Things that are joined to groups, by their numbers. */
export class Groups {
  /**
   * A number that points at itself is the root of its group; at first each is alone.
   */
  readonly #next: Int32Array;

  constructor(count: number) {
    this.#next = Int32Array.from({ length: count }, (_, index) => index);
  }

  rootOf(index: number): number {
    let root = index;
    while (this.#next[root] !== root) {
      // Skips one on the way, which shortens the path for later calls.
      this.#next[root] = this.#next[this.#next[root]];
      root = this.#next[root];
    }
    return root;
  }

  join(one: number, other: number): void {
    this.#next[this.rootOf(one)] = this.rootOf(other);
  }
}

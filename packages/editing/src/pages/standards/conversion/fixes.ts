/** What a conversion mended, for people: each thing once, with its number where there were several. */
export class Fixes {
  readonly #counts = new Map<string, number>();

  note(fix: string, count = 1): void {
    if (count > 0) this.#counts.set(fix, (this.#counts.get(fix) ?? 0) + count);
  }

  list(): string[] {
    return Array.from(this.#counts, ([fix, count]) => (count > 1 ? `${fix} (${count})` : fix));
  }
}

/** What comes within so many milliseconds is told together. */
const GATHERING = 800;

/** News for the person that may come one right after the other. */
export class GatheredNews<One> {
  #gathered: readonly One[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly tell: (gathered: readonly One[]) => void) {}

  add(news: readonly One[]): void {
    this.#gathered = [...this.#gathered, ...news];
    this.#timer ??= setTimeout(() => {
      const gathered = this.#gathered;
      this.stop();
      this.tell(gathered);
    }, GATHERING);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#gathered = [];
  }
}

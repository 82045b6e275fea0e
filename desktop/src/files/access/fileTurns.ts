import { pathKey } from "./fileRegistry";

interface Turns {
  lastWrite: Promise<unknown>;
  /** Those that began since. */
  readonly reads: Set<Promise<unknown>>;
}

/** Lets everything that writes one file wait for what came before it: the last to begin is the last to be there. */
export class FileTurns {
  readonly #files = new Map<string, Turns>();

  take<Result>(path: string, write: () => Promise<Result>): Promise<Result> {
    const { lastWrite, reads } = this.#of(path);
    const turn = Promise.allSettled([lastWrite, ...reads]).then(write);
    this.#files.set(pathKey(path), { lastWrite: turn, reads: new Set() });
    return turn;
  }

  /** Reads wait for writes, but not for each other. */
  read<Result>(path: string, read: () => Promise<Result>): Promise<Result> {
    const { lastWrite, reads } = this.#of(path);
    const turn = lastWrite.then(read, read);
    const settled: Promise<unknown> = turn.then(
      () => reads.delete(settled),
      () => reads.delete(settled),
    );
    reads.add(settled);
    return turn;
  }

  /** Done once everything is written that was begun. */
  async settled(): Promise<void> {
    await Promise.allSettled(Array.from(this.#files.values(), ({ lastWrite }) => lastWrite));
  }

  #of(path: string): Turns {
    const key = pathKey(path);
    const turns = this.#files.get(key) ?? { lastWrite: Promise.resolve(), reads: new Set() };
    this.#files.set(key, turns);
    return turns;
  }
}

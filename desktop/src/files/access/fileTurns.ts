import { pathKey } from "./fileRegistry";

/** Lets everything that writes one file wait for what came before it: the last to begin is the last to be there. */
export class FileTurns {
  readonly #last = new Map<string, Promise<unknown>>();

  take<Result>(path: string, write: () => Promise<Result>): Promise<Result> {
    const key = pathKey(path);
    const turn = (this.#last.get(key) ?? Promise.resolve()).then(write, write);
    this.#last.set(key, turn);
    return turn;
  }
}

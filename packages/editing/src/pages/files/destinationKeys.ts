import { NAME_LIMITS } from "../navigation/destinations/destinationNames";
import type { NamedDestination } from "../navigation/destinations/remapLinks";

const MAX_TRIED_NUMBER = 100_002;

interface GivenKey {
  readonly key: string;
  readonly file: number;
  readonly destination: NamedDestination;
}

/** Gives the named destinations of several files names that are different in the file that they are joined to. */
export class DestNameAllocator {
  /** In the order in which they were given. */
  readonly given: GivenKey[] = [];
  /** Keys that links use as names: these stand in a list of their own. */
  readonly usedAsNames = new Set<string>();
  readonly #taken = new Set<string>();
  readonly #nextNumbers = new Map<string, number>();
  #files = 0;

  /** The keys of the next file's destinations by their names there. What is beyond the limits gets none. */
  assign(destinations: ReadonlyMap<string, NamedDestination>, pageCount: number): ReadonlyMap<string, string> {
    const file = this.#files++;
    const keys = new Map<string, string>();
    for (const [name, destination] of destinations) {
      if (keys.size >= NAME_LIMITS.perSource || this.given.length >= NAME_LIMITS.total) break;
      const key = destination.page >= 0 && destination.page < pageCount ? this.#freeKey(name) : null;
      if (key === null) continue;
      this.#taken.add(key);
      keys.set(name, key);
      this.given.push({ key, file, destination });
    }
    return keys;
  }

  markUsed(key: string, asName: boolean): void {
    if (asName) this.usedAsNames.add(key);
  }

  #freeKey(name: string): string | null {
    if (!fits(name)) return null;
    if (!this.#taken.has(name)) return name;
    let number = this.#nextNumbers.get(name) ?? 2;
    while (this.#taken.has(`${name}_${number}`) && number <= MAX_TRIED_NUMBER) number++;
    this.#nextNumbers.set(name, number + 1);
    const key = `${name}_${number}`;
    return !this.#taken.has(key) && fits(key) ? key : null;
  }
}

function fits(key: string): boolean {
  return new TextEncoder().encode(key).length <= NAME_LIMITS.keyBytes;
}

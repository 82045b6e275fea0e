import type { PlacedRun } from "./runLayout";

/** How near to each other, in heights, equal texts must lie to count as one. */
const TOLERANCE = 0.2;

/** Bounds the work on a page with thousands of equal texts below each other. */
const MAX_COMPARED = 1000;

/** Finds text that was drawn twice to look bold or to cast a shadow. Runs come in ascending order of `lo`. */
export class DuplicateFinder {
  readonly #byText = new Map<string, PlacedRun[]>();

  has({ run, base, lo }: PlacedRun): boolean {
    const tolerance = TOLERANCE * run.height;
    const same = this.#byText.get(run.text) ?? [];
    const first = Math.max(0, same.length - MAX_COMPARED);
    for (let index = same.length - 1; index >= first && lo - same[index].lo < tolerance; index--) {
      if (Math.abs(base - same[index].base) < tolerance) return true;
    }
    return false;
  }

  add(placed: PlacedRun): void {
    const same = this.#byText.get(placed.run.text);
    if (same) same.push(placed);
    else this.#byText.set(placed.run.text, [placed]);
  }
}

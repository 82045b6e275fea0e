import { Store } from "./store";

/** A point on the sheet, the place for a markup, or a box between two corners. */
type Wanted = "point" | "place" | "box";

/** What others than the tools ask for. The person shows it with the pointer or by keyboard. */
export const sheetAsk = new Store<{ readonly wanted: Wanted | null }>({ wanted: null });

let asked = 0;

/** For whoever takes the next press on the sheet. The answer ends it, unless somebody else has asked since. */
export function askOnSheet(wanted: Wanted): () => void {
  const own = ++asked;
  sheetAsk.set({ wanted });
  return () => {
    if (own === asked) sheetAsk.set({ wanted: null });
  };
}

import { Store } from "./store";

/** A point on the sheet, the place for a markup, or a box between two corners. */
type Wanted = "point" | "place" | "box";

/** What others than the tools ask for. The person shows it with the pointer or by keyboard. */
export const sheetAsk = new Store<{ readonly wanted: Wanted | null }>({ wanted: null });

/** For whoever takes the next press on the sheet. The answer ends it. */
export function askOnSheet(wanted: Wanted): () => void {
  sheetAsk.set({ wanted });
  return () => sheetAsk.set({ wanted: null });
}

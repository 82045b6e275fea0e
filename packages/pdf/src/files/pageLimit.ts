import { isDictValue } from "../objects/syntax";
import type { RangedPdfReader } from "./ranged-reader";
import { readReferredValue } from "./reachablePages";

/** No drawing has more; listing them would take minutes, and all memory there is. */
export const MAX_PAGES = 100_000;

export class TooManyPagesError extends Error {
  constructor() {
    super("The file can't be opened: it has more than 100,000 pages.");
    this.name = "TooManyPagesError";
  }
}

/** Whether a file that isn't read yet says that it has too many pages. A damaged one may be wrong about that. */
export async function tellsTooManyPages(reader: RangedPdfReader): Promise<boolean> {
  const catalog = await readReferredValue(reader, reader.trailer?.entries.get("Root"));
  const tree = isDictValue(catalog) ? await readReferredValue(reader, catalog.entries.get("Pages")) : undefined;
  const count = isDictValue(tree) ? await readReferredValue(reader, tree.entries.get("Count")) : undefined;
  return typeof count === "number" && count > MAX_PAGES;
}

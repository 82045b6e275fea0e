/*
 * Keeps one text for each top folder, told by the first added file alone. The desktop's index
 * comes first and is handed the file itself; the browser's database gets a key made from the
 * folder's name.
 */
import { BrowserDatabase } from "@app/state/browserDatabase";
import type { AddedFile } from "../added-files/addedFiles";
import type { CatalogueStore } from "./catalogue";

const STORE = "catalogs";
const database = new BrowserDatabase("quorvel-catalog", ({ result }) => {
  result.createObjectStore(STORE);
});
const MAX_ID = 200;

/** Where the catalogue of these files is kept: with the desktop's shell, or in the browser. Null where there is neither. */
export function catalogueStore([first]: readonly AddedFile[]): CatalogueStore | null {
  if (!first) return null;
  const index = globalThis.window?.quorvelDesktop?.catalogIndex;
  if (index) return { load: () => index.load(first.file), save: (text) => index.save(first.file, text) };
  if (!globalThis.indexedDB) return null;
  // "school/level 1/plan.pdf" gives "school"; a path without a slash gives "files", so loose files
  // share one catalogue.
  const folder = first.path.includes("/") ? first.path.slice(0, first.path.indexOf("/")) : "files";
  const key = `v1:${folder.slice(0, MAX_ID)}`;
  return {
    async load() {
      const text: unknown = await database.ask(STORE, "readonly", (catalogues) => catalogues.get(key));
      // A key that was never saved gives undefined, which becomes null here.
      return typeof text === "string" ? text : null;
    },
    save: (text) => database.ask(STORE, "readwrite", (catalogues) => catalogues.put(text, key)),
  };
}

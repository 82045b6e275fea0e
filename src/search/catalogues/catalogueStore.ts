import type { AddedFile } from "../added-files";
import type { CatalogueStore } from "./catalogue";

const DATABASE = "quorvel-catalog";
const STORE = "catalogs";
const MAX_ID = 200;

/** Where the catalogue of these files is kept: with the desktop's shell, or in the browser. Null where there is neither. */
export function catalogueStore([first]: readonly AddedFile[]): CatalogueStore | null {
  if (!first) return null;
  const index = globalThis.window?.quorvelDesktop?.catalogIndex;
  if (index) return { load: () => index.load(first.file), save: (text) => index.save(first.file, text) };
  if (!globalThis.indexedDB) return null;
  const folder = first.path.includes("/") ? first.path.slice(0, first.path.indexOf("/")) : "files";
  const key = `v1:${folder.slice(0, MAX_ID)}`;
  return {
    async load() {
      const text = await inDatabase("readonly", (catalogues) => catalogues.get(key));
      return typeof text === "string" ? text : null;
    },
    save: (text) => inDatabase("readwrite", (catalogues) => catalogues.put(text, key)),
  };
}

/** Opened for each step, so that no other tab has to wait for this one. */
async function inDatabase(mode: IDBTransactionMode, ask: (store: IDBObjectStore) => IDBRequest): Promise<unknown> {
  const database = await openDatabase();
  try {
    return await new Promise((resolve, reject) => {
      const transaction = database.transaction(STORE, mode);
      const request = ask(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(request.result);
      transaction.onabort = () => reject(transaction.error ?? new Error("The catalog could not be kept."));
    });
  } finally {
    database.close();
  }
}

function openDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
    request.onerror = () => reject(request.error);
    request.onsuccess = () => resolve(request.result);
  });
}

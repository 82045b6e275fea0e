/*
 * Keeps items, file bytes and single values in three object stores of one IndexedDB database.
 * Reads go through `#read` and changes through `#write`; both open the database first and then use
 * one transaction on one store. A read ends with its request, a write only with its transaction.
 * Separate calls can interleave with those of another window, so a change that depends on the
 * stored value belongs in `changeKv`, which reads and writes within one transaction.
 */
import { BrowserDatabase, hasNoRoom, untilClosed } from "@app/state/browserDatabase";
import { isLibraryItem, type LibraryItem, type LocalBackend } from "./libraryItems";

type StoreName = "items" | "blobs" | "kv";

/** Keeps the library in the browser's own database. Every call is done once it is on the disk. */
export class IndexedDbBackend implements LocalBackend {
  readonly #database: BrowserDatabase;

  constructor(factory?: IDBFactory, name = "quorvel-library") {
    this.#database = new BrowserDatabase(name, addStores, factory);
  }

  // ---- Items

  async getItem(id: string): Promise<LibraryItem | null> {
    const item: unknown = await this.#read("items", (items) => items.get(id));
    return isLibraryItem(item) ? item : null;
  }

  async listSpace(space: string): Promise<readonly LibraryItem[]> {
    const items: unknown[] = await this.#read("items", (store) => store.index("space").getAll(space));
    // Records of a shape this code doesn't recognise are left out here but stay in the store.
    return items.filter(isLibraryItem);
  }

  async listAll(): Promise<readonly LibraryItem[]> {
    const items: unknown[] = await this.#read("items", (store) => store.getAll());
    return items.filter(isLibraryItem);
  }

  putItem(item: LibraryItem): Promise<void> {
    return this.#write("items", (items) => void items.put(item));
  }

  deleteItems(ids: readonly string[]): Promise<void> {
    // One transaction takes all the ids, so either all of them go or none. An id without a record
    // is no error.
    return this.#write("items", (items) => {
      for (const id of ids) items.delete(id);
    });
  }

  // ---- Bytes

  async readBlob(key: string): Promise<Uint8Array | null> {
    const stored: unknown = await this.#read("blobs", (blobs) => blobs.get(key));
    // Both forms that `writeBlob` can store have to stay readable.
    if (stored instanceof Blob) return new Uint8Array(await stored.arrayBuffer());
    return stored instanceof Uint8Array ? stored : null;
  }

  async writeBlob(key: string, bytes: Uint8Array): Promise<void> {
    const put = (value: unknown) => this.#write("blobs", (blobs) => void blobs.put(value, key));
    try {
      await put(new Blob([bytes as Uint8Array<ArrayBuffer>]));
    } catch (error) {
      // A second try with the same bytes would find no more room, so only other failures go on to
      // the plain array.
      if (hasNoRoom(error)) throw new Error("the disk is full, or can't be written to", { cause: error });
      // Storing a view would store the whole buffer behind it; the copy has just the bytes in
      // view.
      await put(bytes.slice());
    }
  }

  deleteBlobs(keys: readonly string[]): Promise<void> {
    return this.#write("blobs", (blobs) => {
      for (const key of keys) blobs.delete(key);
    });
  }

  // ---- Single values

  async getKv(key: string): Promise<unknown> {
    return (await this.#read("kv", (kv) => kv.get(key))) ?? null;
  }

  setKv(key: string, value: unknown): Promise<void> {
    return this.#write("kv", (kv) => putOrDelete(kv, key, value));
  }

  /**
   * `change` must give its value synchronously: a promise can't be stored.
   */
  async changeKv<Value>(key: string, change: (value: unknown) => Value): Promise<Value> {
    let outcome: { readonly value: Value } | { readonly error: unknown } | null = null;
    await this.#write("kv", (kv, transaction) => {
      const request = kv.get(key);
      request.onsuccess = () => {
        try {
          const value = change(request.result ?? null);
          putOrDelete(kv, key, value);
          // Set after the put, which throws for a value that can't be cloned. That error then
          // becomes the outcome, like one from `change`.
          outcome = { value };
        } catch (error) {
          outcome = { error };
          transaction.abort();
        }
      };
    }).catch((error) => {
      // An abort from the callback above already has its error in `outcome`. Anything else is a
      // failed read, or a value that was accepted but never committed.
      if (!outcome || "value" in outcome) throw error;
    });
    // TypeScript doesn't follow assignments made inside callbacks and would take this for null
    // still.
    const settled = outcome as { readonly value: Value } | { readonly error: unknown } | null;
    if (!settled) throw new Error("Storage write failed.");
    if ("error" in settled) throw settled.error;
    return settled.value;
  }

  // ---- The database

  async #read<Result>(name: StoreName, ask: (store: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
    const database = await this.open();
    return new Promise((resolve, reject) => {
      const request = ask(database.transaction(name).objectStore(name));
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error ?? new Error("Storage request failed."));
    });
  }

  async #write(name: StoreName, change: (store: IDBObjectStore, transaction: IDBTransaction) => void): Promise<void> {
    const database = await this.open();
    return untilClosed(database, (resolve, reject) => {
      const transaction = database.transaction(name, "readwrite", { durability: "strict" });
      transaction.oncomplete = () => resolve();
      // A request that fails ends here, too. Before that the transaction doesn't know why.
      transaction.onabort = () =>
        reject(transaction.error ?? new Error("Storage write was cancelled (is the disk full?)."));
      // Requests have to be made during this call or from their own callbacks, as the transaction
      // commits once none is left.
      change(transaction.objectStore(name), transaction);
    });
  }

  open(): Promise<IDBDatabase> {
    return this.#database.open();
  }
}

function addStores({ result: database, transaction }: IDBOpenDBRequest): void {
  const missing = (name: StoreName) => !database.objectStoreNames.contains(name);
  const items = missing("items") ? database.createObjectStore("items", { keyPath: "id" }) : null;
  // During an upgrade a store that exists already can be reached only through the upgrade's own
  // transaction.
  const store = items ?? transaction!.objectStore("items");
  if (!store.indexNames.contains("space")) store.createIndex("space", "space");
  for (const name of ["blobs", "kv"] as const) if (missing(name)) database.createObjectStore(name);
}

/**
 * Null is never stored, so a key set to null and one never set read the same.
 */
function putOrDelete(kv: IDBObjectStore, key: string, value: unknown): void {
  if (value === null || value === undefined) kv.delete(key);
  else kv.put(value, key);
}

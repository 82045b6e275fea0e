import { type KeptSetting, keptFlag } from "@app/model/keptSetting";
import { wait } from "@quorvel/core/events/wait";

/** So long a database is tried again whose files can't be opened. */
const LONGEST_HOLD_MS = 15_000;
/** So long where it could not be opened the last time either: it is damaged then, and not held by another browser. */
const LONGEST_AGAIN_MS = 2000;
const BETWEEN_TRIES_MS = 250;
/** Once it was given up, nobody waits for another try before: each may take seconds, and all that is kept asks. */
const REST_MS = 30_000;

/**
 * Browsers tell so that the database's files can't be opened. After a crash on a busy computer the browser before this one may
 * still hold them.
 */
export const isFilesFailure = (error: unknown): error is Error =>
  error instanceof Error && error.name === "UnknownError";

/**
 * Browsers tell so that there was no room for a record, or for the file of a blob. Another try would need as much, and
 * Chromium throws away all of a database that it can't write to.
 */
export const hasNoRoom = (error: unknown) =>
  error instanceof Error && ["QuotaExceededError", "DataError"].includes(error.name);

/** One of the browser's own databases: opened when it is first asked for, and again after the browser has closed it. */
export class BrowserDatabase {
  #opening: Promise<IDBDatabase> | null = null;
  #opened: IDBDatabase | null = null;
  /** Since when its files can't be opened. */
  #failsSince: number | null = null;
  #givenUp: { readonly at: number; readonly error: Error } | null = null;
  /** The last visit that tried found it so, too. */
  readonly #isBroken: KeptSetting<boolean>;

  constructor(
    private readonly name: string,
    /** Adds the stores that are missing. */
    private readonly upgrade: (request: IDBOpenDBRequest) => void,
    private readonly factory: IDBFactory | undefined = globalThis.indexedDB,
    /** Told when the browser closes it, as it does when its storage is cleared. */
    private readonly closed: () => void = () => {},
  ) {
    this.#isBroken = keptFlag(`quorvel-broken.${name}`);
  }

  /** Null while it isn't open: who has no time for a promise asks here first. */
  get opened(): IDBDatabase | null {
    return this.#opened;
  }

  /** Tried again after a failure. */
  open(): Promise<IDBDatabase> {
    this.#opening ??= this.#requestOnceFree(1)
      .catch((error) => {
        // A newer version of the application was here. It has kept what there was.
        if (error instanceof Error && error.name === "VersionError") return this.#request();
        throw error;
      })
      .catch((error) => {
        this.#opening = null;
        throw error;
      });
    return this.#opening;
  }

  /** Asks one of its stores. A change is answered once it is on the disk. */
  async ask<Result>(
    store: string,
    mode: "readonly" | "readwrite",
    request: (store: IDBObjectStore) => IDBRequest<Result>,
  ): Promise<Result> {
    const database = await this.open();
    return untilClosed(database, (resolve, reject) => {
      const transaction = database.transaction(store, mode, { durability: "strict" });
      const asked = requestOrAbort(transaction, () => request(transaction.objectStore(store)));
      transaction.oncomplete = () => resolve(asked.result);
      // A request that fails ends here, too.
      transaction.onabort = () => reject(transaction.error ?? new Error("The local database gave up."));
      // A change goes through at once, also when the page is closing. Chromium never ends such a read of a big record.
      if (mode === "readwrite") transaction.commit();
    });
  }

  async #requestOnceFree(version: number): Promise<IDBDatabase> {
    if (this.#givenUp && performance.now() - this.#givenUp.at < REST_MS) throw this.#givenUp.error;
    for (;;) {
      const begin = performance.now();
      try {
        const database = await this.#request(version);
        this.#failsSince = null;
        this.#givenUp = null;
        if (this.#isBroken.get()) this.#isBroken.set(false);
        return database;
      } catch (error) {
        if (!isFilesFailure(error)) throw error;
        this.#failsSince ??= begin;
        const longest = this.#isBroken.get() ? LONGEST_AGAIN_MS : LONGEST_HOLD_MS;
        const now = performance.now();
        if (now - this.#failsSince > longest) {
          this.#isBroken.set(true);
          this.#givenUp = { at: now, error: new DOMException("the browser can't open its own storage", error.name) };
          throw this.#givenUp.error;
        }
        await wait(BETWEEN_TRIES_MS);
      }
    }
  }

  #request(version?: number): Promise<IDBDatabase> {
    return new Promise((resolve, reject) => {
      if (!this.factory) return reject(new Error("This browser has no local database."));
      const request = this.factory.open(this.name, version);
      request.onupgradeneeded = () => this.upgrade(request);
      request.onerror = () => reject(request.error ?? new Error("Could not open the local database."));
      request.onblocked = () => reject(new Error("Close other tabs of this app and reload."));
      request.onsuccess = () => {
        const database = request.result;
        const forget = () => {
          this.#opening = null;
          this.#opened = null;
        };
        database.onclose = () => {
          forget();
          this.closed();
        };
        database.onversionchange = () => {
          database.close(); // another window has a newer version, and waits
          forget();
        };
        this.#opened = database;
        resolve(database);
      };
    });
  }
}

/**
 * A promise that fails when the browser closes the database, as it does to make room. Chromium says nothing then of a blob that
 * it was writing.
 */
export async function untilClosed<Result>(
  database: IDBDatabase,
  ask: ConstructorParameters<typeof Promise<Result>>[0],
): Promise<Result> {
  const answered = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      const fail = () => reject(new DOMException("the browser has closed its storage", "AbortError"));
      database.addEventListener("close", fail, { signal: answered.signal });
      ask(resolve, reject);
    });
  } finally {
    answered.abort();
  }
}

/** What can't be stored throws at once. The browser would keep what was put before it. */
function requestOrAbort<Result>(transaction: IDBTransaction, request: () => IDBRequest<Result>): IDBRequest<Result> {
  try {
    return request();
  } catch (error) {
    transaction.abort();
    throw error;
  }
}

/** A database of one store, whose entries hold their key themselves. What is put there is on the disk. */
export class EntryStore<Entry> {
  readonly #database: BrowserDatabase;

  constructor(
    name: string,
    private readonly store: string,
    keyPath: string & keyof Entry,
  ) {
    this.#database = new BrowserDatabase(name, ({ result }) => {
      result.createObjectStore(store, { keyPath });
    });
  }

  all(): Promise<readonly Entry[]> {
    return this.#database.ask(this.store, "readonly", (store) => store.getAll());
  }

  get(key: string): Promise<Entry | undefined> {
    return this.#database.ask(this.store, "readonly", (store) => store.get(key));
  }

  put(entry: Entry): Promise<void> {
    return this.change([entry], []);
  }

  remove(key: string): Promise<void> {
    return this.change([], [key]);
  }

  /** Puts and removes all of these at once, or none. */
  async change(entries: readonly Entry[], removed: readonly string[]): Promise<void> {
    if (entries.length + removed.length === 0) return;
    await this.#database.ask(this.store, "readwrite", (store) => {
      const requests: IDBRequest[] = [
        ...entries.map((entry) => store.put(entry)),
        ...removed.map((key) => store.delete(key)),
      ];
      return requests.at(-1)!;
    });
  }
}

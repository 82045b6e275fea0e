/** An ID that the browser keeps. Its file stays protected by its own password, which is never stored. */
export interface StoredId {
  /** The fingerprint of its certificate. */
  readonly id: string;
  readonly subject: string;
  readonly issuer: string;
  readonly notBefore: number;
  readonly notAfter: number;
  readonly fingerprint: string;
  /** Older records lack it until the ID is used again. */
  readonly certificate?: Uint8Array;
  /** The whole file as it was added. */
  readonly bytes: Uint8Array;
}

const DATABASE = "quorvel-digital-ids";
const STORE = "ids";

export const readIds = () => request<StoredId[]>("readonly", (store) => store.getAll());
export const readId = (id: string) => request<StoredId | undefined>("readonly", (store) => store.get(id));
export const writeId = (record: StoredId) => request("readwrite", (store) => store.put(record));
export const deleteId = (id: string) => request("readwrite", (store) => store.delete(id));

/** Answers once the change is safely stored. */
async function request<Result>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const database = await open();
  try {
    return await new Promise((resolve, reject) => {
      const transaction = database.transaction(STORE, mode, { durability: "strict" });
      const fail = () => reject(transaction.error ?? new Error("The digital ID store failed."));
      const asked = ask(transaction.objectStore(STORE));
      transaction.oncomplete = () => resolve(asked.result);
      transaction.onabort = fail;
      transaction.onerror = fail;
    });
  } finally {
    database.close();
  }
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open(DATABASE, 1);
    opening.onupgradeneeded = () => opening.result.createObjectStore(STORE, { keyPath: "id" });
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error ?? new Error("The digital ID store could not be opened."));
  });
}

import { BrowserDatabase } from "../browserDatabase";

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

const STORE = "ids";
const database = new BrowserDatabase("quorvel-digital-ids", ({ result }) => {
  result.createObjectStore(STORE, { keyPath: "id" });
});

export const readIds = () => database.ask<StoredId[]>(STORE, "readonly", (ids) => ids.getAll());
export const readId = (id: string) => database.ask<StoredId | undefined>(STORE, "readonly", (ids) => ids.get(id));
export const writeId = (record: StoredId) => database.ask(STORE, "readwrite", (ids) => ids.put(record));
export const deleteId = (id: string) => database.ask(STORE, "readwrite", (ids) => ids.delete(id));

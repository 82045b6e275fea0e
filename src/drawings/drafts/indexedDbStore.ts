import { BrowserDatabase } from "@app/state/browserDatabase";
import { askOnce } from "@quorvel/core/events/workerReply";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { CopyReply, CopyRequest } from "./copyReader";
import { type ReadCopy, readCopies, type StoredCopy } from "./readCopies";
import type { DraftRecord, DurableStore, JournalRecord, KeptFileMeta } from "./records";

const STORES = ["journal", "drafts", "files"] as const;
type StoreName = (typeof STORES)[number];
/** Sorts behind every character that a key has. */
const LAST = "\uffff";
const SEQ_DIGITS = 16;
const PIECE_BYTES = 4 * 1024 * 1024;
const SLICE_MS = 4;
/** Between two slices a busy page may do much else, while the changes aren't kept yet. */
const JOURNAL_SLICE_MS = 5;
const GOES_ON = Symbol("goes on");

/** Keeps everything in the browser's own database. */
export class IndexedDbStore implements DurableStore {
  readonly #database: BrowserDatabase;

  constructor(
    factory: IDBFactory,
    private readonly name = "quorvel-durable",
  ) {
    const addStores = ({ result }: IDBOpenDBRequest) => {
      for (const store of STORES) result.createObjectStore(store);
    };
    this.#database = new BrowserDatabase(name, addStores, factory);
  }

  /** All of them or none. The page answers while many go over; one that is closing has no time to go on later. */
  appendJournal(key: string, records: readonly JournalRecord[]): Promise<void> {
    return this.#write(["journal"], ({ journal }) => {
      const putFrom = (first: number): unknown => {
        const isInSight = globalThis.document?.visibilityState !== "hidden";
        const end = isInSight ? performance.now() + JOURNAL_SLICE_MS : Number.POSITIVE_INFINITY;
        for (let at = first; at < records.length; at++) {
          const request = journal.put(records[at], journalKey(key, records[at].seq));
          if (performance.now() < end || at === records.length - 1) continue;
          request.onsuccess = () => putFrom(at + 1) === GOES_ON || journal.transaction.commit();
          return GOES_ON;
        }
        return null;
      };
      return putFrom(0);
    });
  }

  async readJournal(key: string): Promise<readonly JournalRecord[]> {
    return this.#read("journal", (journal) => journal.getAll(journalOf(key)));
  }

  putDraft(key: string, record: DraftRecord): Promise<void> {
    return this.#write(["drafts", "journal"], ({ drafts, journal }) => {
      drafts.put(record, key);
      journal.delete(IDBKeyRange.bound(`${key}|`, journalKey(key, record.seq ?? 0)));
    });
  }

  async getDraft(key: string): Promise<DraftRecord | null> {
    return (await this.#read("drafts", (drafts) => drafts.get(key))) ?? null;
  }

  dropDraft(key: string): Promise<void> {
    return this.#write(["drafts", "journal"], ({ drafts, journal }) => {
      drafts.delete(key);
      journal.delete(journalOf(key));
    });
  }

  async keysWithDrafts(start: string): Promise<ReadonlySet<string>> {
    const range = IDBKeyRange.bound(start, start + LAST);
    const [drafts, journal] = await Promise.all(
      (["drafts", "journal"] as const).map((name) => this.#read(name, (store) => store.getAllKeys(range))),
    );
    return new Set([...drafts.map(String), ...journal.map((key) => String(key).slice(0, -SEQ_DIGITS - 1))]);
  }

  async putFile(meta: KeptFileMeta, bytes: Uint8Array): Promise<void> {
    const put = (file: StoredCopy) => this.#write(["files"], ({ files }) => files.put(file, meta.id));
    try {
      await put({ meta, blob: await blobOf(bytes) });
    } catch (error) {
      if (error instanceof Error && error.name === "QuotaExceededError") throw error;
      await put({ meta, bytes });
    }
  }

  async getFile(id: string): Promise<{ readonly meta: KeptFileMeta; readonly bytes: Uint8Array } | null> {
    return (await this.#readCopies(id))[0] ?? null;
  }

  async listFiles(): Promise<readonly KeptFileMeta[]> {
    return (await this.#readCopies(null)).map(({ meta }) => meta);
  }

  /**
   * A deleted copy stays on the disk for as long as a page has a blob of it, which may be long after a redaction. So a
   * worker reads them that ends at once.
   */
  async #readCopies(id: string | null): Promise<readonly ReadCopy[]> {
    if ((await this.#read("files", (files) => files.count(id ?? undefined))) === 0) return [];
    const request: CopyRequest = { name: this.name, id };
    try {
      const worker = new Worker(new URL("./copyReader.ts", import.meta.url), {
        type: "module",
        name: "quorvel-copies",
      });
      const reply = await askOnce<CopyReply>(worker, request);
      if (!("error" in reply)) return reply;
      console.warn("A worker could not read the kept drawings:", reply.error);
    } catch (error) {
      console.warn("A worker could not read the kept drawings:", error);
    }
    return readCopies(this.#database, id);
  }

  deleteFile(id: string): Promise<void> {
    return this.#write(["files"], ({ files }) => files.delete(id));
  }

  #read<Result>(name: StoreName, ask: (store: IDBObjectStore) => IDBRequest<Result>): Promise<Result> {
    return this.#database.ask(name, "readonly", ask);
  }

  /** Done once it is on the disk: "strict" has the browser wait for that. A change that goes on commits by itself. */
  async #write(
    names: readonly StoreName[],
    change: (stores: Record<StoreName, IDBObjectStore>) => unknown,
  ): Promise<void> {
    // A change is on its way before the page goes on to show it, which can take long.
    const database = this.#database.opened ?? (await this.open());
    return new Promise((resolve, reject) => {
      const transaction = database.transaction(names, "readwrite", { durability: "strict" });
      transaction.oncomplete = () => resolve();
      transaction.onerror = () => reject(transaction.error ?? new Error("indexedDB write failed"));
      transaction.onabort = () => reject(transaction.error ?? new Error("indexedDB write aborted"));
      const stores = Object.fromEntries(names.map((name) => [name, transaction.objectStore(name)]));
      if (change(stores as never) !== GOES_ON) transaction.commit(); // now, so that it also goes through when the page is closing
    });
  }

  open(): Promise<IDBDatabase> {
    return this.#database.open();
  }
}

/** Making a blob copies the bytes: the page answers between the pieces. */
async function blobOf(bytes: Uint8Array): Promise<Blob> {
  const pause = pauseEvery(SLICE_MS);
  const pieces: Blob[] = [];
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
    pieces.push(new Blob([bytes.subarray(at, at + PIECE_BYTES) as Uint8Array<ArrayBuffer>]));
    await pause();
  }
  return new Blob(pieces, { type: "application/pdf" });
}

/** The zeros make a journal sort by its numbers. */
function journalKey(key: string, seq: number): string {
  return `${key}|${String(seq).padStart(SEQ_DIGITS, "0")}`;
}

function journalOf(key: string): IDBKeyRange {
  return IDBKeyRange.bound(`${key}|`, `${key}|${LAST}`);
}

import { BrowserDatabase, hasNoRoom, untilClosed } from "@app/state/browserDatabase";
import { askOnce } from "@quorvel/core/events/workerReply";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { CopyReply, CopyRequest } from "./copyReader";
import type { DraftRecord, DurableStore, JournalRecord, KeptFileMeta } from "./draftRecords";
import { type ReadCopy, readCopies, type StoredCopy } from "./readCopies";

const STORES = ["journal", "drafts", "files"] as const;
type StoreName = (typeof STORES)[number];
/** Sorts behind every character that a key has. */
const LAST = "\uffff";
const SEQ_DIGITS = 16;
const PIECE_BYTES = 4 * 1024 * 1024;
const SLICE_MS = 4;
/** Between two slices a busy page may do much else, while the changes aren't kept yet. */
const JOURNAL_SLICE_MS = 5;
/** So many changes go along with those that are on their way. With no end to them, none would ever be kept. */
const MOST_ALONG = 1000;
const GOES_ON = Symbol("goes on");

interface JournalEntry {
  readonly key: string;
  readonly record: JournalRecord;
}

/** Changes that go over piece by piece. */
interface Crossing {
  entries: JournalEntry[];
  /** No others go along once it has so many. */
  readonly fullAt: number;
  transaction: IDBTransaction | null;
  /** Done once they are there all the same, after their transaction was given up. */
  anew: Promise<void> | null;
}

/** Keeps everything in the browser's own database. */
export class IndexedDbStore implements DurableStore {
  readonly #database: BrowserDatabase;
  readonly #crossing = new Set<Crossing>();
  /** The last of them, unless drafts were dropped since: what changes after that must not come before it. */
  #joinable: { readonly crossing: Crossing; readonly written: Promise<void> } | null = null;

  constructor(
    factory: IDBFactory,
    private readonly name = "quorvel-durable",
    /** Told when all that it kept may be gone. */
    cleared?: () => void,
  ) {
    const addStores = ({ result }: IDBOpenDBRequest) => {
      for (const store of STORES) result.createObjectStore(store);
    };
    this.#database = new BrowserDatabase(name, addStores, factory, cleared);
    globalThis.document?.addEventListener("visibilitychange", () => this.#crossInOneGo());
  }

  /**
   * All of them or none. The page answers while many go over: each that has arrived brings two more, or what fits into a
   * slice. With one after the other a busy page would wait for seconds. What changes meanwhile goes along: it would wait
   * behind them, and a page that closes loses what waits.
   */
  appendJournal(key: string, records: readonly JournalRecord[]): Promise<void> {
    const entries = records.map((record) => ({ key, record }));
    const last = this.#joinable;
    if (last && this.#crossing.has(last.crossing) && last.crossing.entries.length < last.crossing.fullAt) {
      last.crossing.entries.push(...entries);
      return last.written;
    }
    const crossing: Crossing = { entries, fullAt: entries.length + MOST_ALONG, transaction: null, anew: null };
    const written = this.#cross(crossing);
    this.#joinable = { crossing, written };
    return written;
  }

  #cross(crossing: Crossing): Promise<void> {
    const { entries } = crossing;
    const writing = this.#write(["journal"], ({ journal }) => {
      let next = 0;
      const putSome = (): unknown => {
        const end = isInSight() ? performance.now() + JOURNAL_SLICE_MS : Number.POSITIVE_INFINITY;
        for (let count = 0; next < entries.length && (count < 2 || performance.now() < end); count++) {
          putEntry(journal, entries[next++]).onsuccess = goOn;
        }
        return next < entries.length && GOES_ON;
      };
      const goOn = () => {
        if (next === entries.length || putSome() === GOES_ON) return;
        this.#crossing.delete(crossing);
        journal.transaction.commit();
      };
      const progress = putSome();
      if (progress === GOES_ON) {
        crossing.transaction = journal.transaction;
        this.#crossing.add(crossing);
      }
      return progress;
    });
    return writing.catch((error) => {
      this.#crossing.delete(crossing);
      if (!crossing.anew) throw error;
      return crossing.anew;
    });
  }

  /**
   * A page that closes has no time to go on later. The browser then finishes what it is at, and drops all that waits behind
   * it: so this is a single transaction.
   */
  #crossInOneGo(): void {
    const all = [...this.#crossing];
    if (all.length === 0 || isInSight()) return;
    this.#crossing.clear();
    for (const { transaction } of all) transaction?.abort();
    const anew = this.#write(["journal"], ({ journal }) => {
      for (const { entries } of all) for (const entry of entries) putEntry(journal, entry);
    });
    for (const crossing of all) crossing.anew = anew;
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
    this.#stopCrossing((entry) => entry.key === key);
    return this.#write(["drafts", "journal"], ({ drafts, journal }) => {
      drafts.delete(key);
      journal.delete(journalOf(key));
    });
  }

  dropChangesAfter(key: string, seq: number): Promise<void> {
    this.#stopCrossing((entry) => entry.key === key && entry.record.seq > seq);
    return this.#write(["journal"], ({ journal }) => {
      journal.delete(IDBKeyRange.bound(journalKey(key, seq + 1), `${key}|${LAST}`));
    });
  }

  /** Nothing brings back what is being dropped. */
  #stopCrossing(isDropped: (entry: JournalEntry) => boolean): void {
    this.#joinable = null;
    for (const crossing of this.#crossing) crossing.entries = crossing.entries.filter((entry) => !isDropped(entry));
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
      if (hasNoRoom(error)) throw error;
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
    return untilClosed(database, (resolve, reject) => {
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

function isInSight(): boolean {
  return globalThis.document?.visibilityState !== "hidden";
}

function putEntry(journal: IDBObjectStore, { key, record }: JournalEntry): IDBRequest {
  return journal.put(record, journalKey(key, record.seq));
}

/** The zeros make a journal sort by its numbers. */
function journalKey(key: string, seq: number): string {
  return `${key}|${String(seq).padStart(SEQ_DIGITS, "0")}`;
}

function journalOf(key: string): IDBKeyRange {
  return IDBKeyRange.bound(`${key}|`, `${key}|${LAST}`);
}

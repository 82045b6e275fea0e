import { browserStorage } from "@app/model/keptSetting";
import { hasNoRoom, isFilesFailure } from "@app/state/browserDatabase";
import type { DraftRecord, DurableStore, JournalRecord } from "./draftRecords";
import { IndexedDbStore } from "./indexedDbStore";
import { keepKeysHere } from "./keysStayHere";
import { dropLeftChanges, LastChanges, leftChanges } from "./lastChanges";
import { listDraft, localDraftKeys, readLocalDraft, removeLocalDraft, writeLocalDraft } from "./localDrafts";
import { MemoryDurableStore } from "./memoryStore";

const refuse = () => Promise.reject(new Error("this browser keeps no database"));

/** Stands in where the browser has no database, as in some private windows. Nobody is told that something is kept here. */
export const NO_DATABASE: DurableStore = {
  appendJournal: refuse,
  readJournal: async () => [],
  putDraft: refuse,
  getDraft: async () => null,
  dropDraft: async () => {},
  dropChangesAfter: async () => {},
  keysWithDrafts: async () => new Set(),
  putFile: refuse,
  getFile: async () => null,
  listFiles: async () => [],
  deleteFile: async () => {},
};

export interface StoredDrafts {
  readonly draft: DraftRecord | null;
  readonly journal: readonly JournalRecord[];
}

/**
 * Drafts and their journals in the browser's database, and drafts in its local storage where that fails. Everything
 * fails with an error that says why.
 */
export class DraftStorage {
  readonly durable: Promise<DurableStore>;
  /** Called when all that was kept may be gone: the browser has cleared its storage, while the page goes on. */
  cleared = () => {};
  #opened: DurableStore | null = null;
  readonly #last: LastChanges;

  constructor(
    durable: DurableStore | Promise<DurableStore>,
    private readonly local: Storage | null = null,
  ) {
    this.#last = new LastChanges(local);
    this.durable = Promise.resolve(durable);
    void this.durable.then((opened) => {
      this.#opened = opened;
    });
  }

  /** On its way when the call returns, once the storage is open. */
  async appendJournal(key: string, records: readonly JournalRecord[]): Promise<void> {
    const arrived = this.#last.sent(key, records);
    try {
      await (this.#opened ?? (await this.durable)).appendJournal(key, records);
    } catch (error) {
      if (hasNoRoom(error)) keepKeysHere();
      throw error;
    } finally {
      arrived();
    }
  }

  async keep(key: string, record: DraftRecord): Promise<void> {
    try {
      await (await this.durable).putDraft(key, record);
      listDraft(this.local, key);
      dropLeftChanges(this.local, key, record.seq);
    } catch (error) {
      if (hasNoRoom(error)) keepKeysHere();
      const failure = hasNoRoom(error) ? null : writeLocalDraft(this.local, key, record);
      // Browsers don't tell then whether the local storage has it.
      if (hasNoRoom(error) || isFilesFailure(error)) throw new Error("the disk is full, or can't be written to");
      if (failure) throw new Error(failure);
    }
  }

  async read(key: string): Promise<StoredDrafts> {
    const local = readLocalDraft(this.local, key);
    const durable = await this.durable;
    const [draft, stored] = await Promise.all([durable.getDraft(key), durable.readJournal(key)]);
    const left = leftChanges(this.local).get(key) ?? [];
    const journal = left.length === 0 ? stored : [...stored, ...left].sort((a, b) => a.seq - b.seq);
    return { draft: draft && local && orderOf(local) > orderOf(draft) ? local : (draft ?? local), journal };
  }

  async drop(key: string): Promise<void> {
    removeLocalDraft(this.local, key);
    this.#last.drop(key);
    dropLeftChanges(this.local, key);
    await (await this.durable).dropDraft(key);
  }

  /** Drops what was changed since this number was given out. */
  async dropChangesAfter(key: string, seq: number): Promise<void> {
    this.#last.drop(key);
    await (await this.durable).dropChangesAfter(key, seq);
  }

  /** Keys that start like this and have drafts. */
  async keys(start: string): Promise<ReadonlySet<string>> {
    const stored = await (await this.durable).keysWithDrafts(start);
    const local = localDraftKeys(this.local).filter((key) => key.startsWith(start) && readLocalDraft(this.local, key));
    const left = [...leftChanges(this.local).keys()].filter((key) => key.startsWith(start));
    return new Set([...stored, ...local, ...left]);
  }
}

/** The number of the last change. */
export function lastChangeIn({ draft, journal }: StoredDrafts): number {
  return Math.max(draft ? orderOf(draft) : 0, journal.at(-1)?.seq ?? 0);
}

/** The numbers of changes only rise, while the clock may be set back. */
function orderOf({ seq, at }: DraftRecord): number {
  return seq ?? at;
}

let storage: DraftStorage | null = null;

/** The page's own, made on first use. */
export function draftStorage(): DraftStorage {
  storage ??= new DraftStorage(
    openDurableStore(() => storage?.cleared()),
    browserStorage(),
  );
  return storage;
}

async function openDurableStore(cleared: () => void): Promise<DurableStore> {
  if (!("indexedDB" in globalThis)) return new MemoryDurableStore();
  const store = new IndexedDbStore(indexedDB, undefined, cleared);
  return store.open().then(
    () => store,
    // What lies in files that can't be read now isn't gone: nobody is told that there is none.
    (error) => (isFilesFailure(error) ? store : NO_DATABASE),
  );
}

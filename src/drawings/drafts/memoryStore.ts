/*
 * Keeps drafts, journals and file copies in three maps that last no longer than the object. A
 * draft and its journal share a key: changes are appended to the journal, and storing a draft
 * removes those its `seq` already covers. Files lie apart under their own ids, and dropping a
 * draft leaves them alone.
 */
import type { DraftRecord, DurableStore, JournalRecord, KeptFileMeta } from "./draftRecords";

/** Stands in where there is no browser. */
export class MemoryDurableStore implements DurableStore {
  readonly #journals = new Map<string, readonly JournalRecord[]>();
  readonly #drafts = new Map<string, DraftRecord>();
  readonly #files = new Map<string, { readonly meta: KeptFileMeta; readonly bytes: Uint8Array }>();

  async appendJournal(key: string, records: readonly JournalRecord[]): Promise<void> {
    this.#journals.set(key, [...(this.#journals.get(key) ?? []), ...records]);
  }

  async readJournal(key: string): Promise<readonly JournalRecord[]> {
    return (this.#journals.get(key) ?? []).toSorted((a, b) => a.seq - b.seq);
  }

  async putDraft(key: string, record: DraftRecord): Promise<void> {
    this.#drafts.set(key, record);
    // A draft without `seq` counts as covering up to 0. With changes 1, 2 and 3 in the journal,
    // one whose `seq` is 2 leaves only 3.
    const { seq: last = 0 } = record;
    const left = (this.#journals.get(key) ?? []).filter(({ seq }) => seq > last);
    if (left.length > 0) this.#journals.set(key, left);
    else this.#journals.delete(key);
  }

  async getDraft(key: string): Promise<DraftRecord | null> {
    return this.#drafts.get(key) ?? null;
  }

  async dropDraft(key: string): Promise<void> {
    this.#drafts.delete(key);
    this.#journals.delete(key);
  }

  async dropChangesAfter(key: string, last: number): Promise<void> {
    const left = (this.#journals.get(key) ?? []).filter(({ seq }) => seq <= last);
    // An empty journal loses its entry, or `keysWithDrafts` would still name a key that has
    // neither draft nor changes.
    if (left.length > 0) this.#journals.set(key, left);
    else this.#journals.delete(key);
  }

  async keysWithDrafts(start: string): Promise<ReadonlySet<string>> {
    return new Set([...this.#drafts.keys(), ...this.#journals.keys()].filter((key) => key.startsWith(start)));
  }

  async putFile(meta: KeptFileMeta, bytes: Uint8Array): Promise<void> {
    // The bytes are copied, so a caller may go on changing its own array; `getFile` hands out the
    // stored one itself.
    this.#files.set(meta.id, { meta, bytes: bytes.slice() });
  }

  async getFile(id: string): Promise<{ readonly meta: KeptFileMeta; readonly bytes: Uint8Array } | null> {
    return this.#files.get(id) ?? null;
  }

  async listFiles(): Promise<readonly KeptFileMeta[]> {
    return Array.from(this.#files.values(), ({ meta }) => meta);
  }

  async deleteFile(id: string): Promise<void> {
    this.#files.delete(id);
  }
}

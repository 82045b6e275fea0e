import { newId } from "@quorvel/annotations/model/markupRecord";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { JournalledChange, JournalRecord } from "./draftRecords";
import { readStoredJson } from "./localDrafts";

/**
 * The end of journals. A page that ends hands its last changes to the browser's database, which drops some of them when it is
 * busy. The local storage takes them at once. So those that are on their way as a page ends lie there, too: an item for each
 * page and journal.
 */
const START = "quorvel-markup.last-changes.";

type LocalStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** Of this page. */
export class LastChanges {
  readonly #page = newId();
  readonly #sent = new Map<string, readonly JournalledChange[]>();
  #isEnding = false;

  constructor(private readonly storage: LocalStorage | null) {
    const follow = (isEnding: boolean) => () => {
      this.#isEnding = isEnding;
      for (const key of this.#sent.keys()) this.#store(key);
    };
    globalThis.window?.addEventListener("pagehide", follow(true));
    globalThis.window?.addEventListener("pageshow", follow(false)); // the person has gone back to it
  }

  /** Gives the function to call once the database has them, or has refused them. */
  sent(key: string, records: readonly JournalRecord[]): () => void {
    // The texts of many that changed at once would take too long.
    const changes = records.filter((record) => "id" in record);
    if (changes.length === 0) return () => {};
    this.#put(key, [...(this.#sent.get(key) ?? []), ...changes]);
    return () => {
      const left = this.#sent.get(key)?.filter((change) => !changes.includes(change));
      if (left) this.#put(key, left);
    };
  }

  drop(key: string): void {
    if (this.#sent.has(key)) this.#put(key, []);
  }

  #put(key: string, changes: readonly JournalledChange[]): void {
    if (changes.length > 0) this.#sent.set(key, changes);
    else this.#sent.delete(key);
    if (this.#isEnding) this.#store(key);
  }

  #store(key: string): void {
    const item = `${START}${this.#page} ${key}`;
    const changes = this.#isEnding && this.#sent.get(key);
    try {
      if (changes) this.storage?.setItem(item, JSON.stringify(changes));
      else this.storage?.removeItem(item);
    } catch {
      // There is no room, or no storage: the database mostly has them all the same.
    }
  }
}

/** What pages left there that have ended, by the keys of their journals. */
export function leftChanges(storage: LocalStorage | null): ReadonlyMap<string, readonly JournalledChange[]> {
  const found = new Map<string, readonly JournalledChange[]>();
  for (const { item, key } of itemsIn(storage))
    found.set(key, [...(found.get(key) ?? []), ...changesIn(storage, item)]);
  return found;
}

/** Those up to `lastSeq` are kept elsewhere, or aren't wanted. */
export function dropLeftChanges(storage: LocalStorage | null, key: string, lastSeq = Number.POSITIVE_INFINITY): void {
  for (const { item, key: other } of itemsIn(storage)) {
    if (other === key && changesIn(storage, item).every(({ seq }) => seq <= lastSeq)) storage?.removeItem(item);
  }
}

function itemsIn(storage: LocalStorage | null): { readonly item: string; readonly key: string }[] {
  const items = Object.keys(storage ?? {}).filter((item) => item.startsWith(START));
  return items.map((item) => ({ item, key: item.slice(item.indexOf(" ") + 1) }));
}

function changesIn(storage: LocalStorage | null, item: string): JournalledChange[] {
  const stored = readStoredJson(storage, item);
  return Array.isArray(stored) ? stored.filter(isChange) : [];
}

function isChange(value: unknown): value is JournalledChange {
  if (!isPlainObject(value)) return false;
  const { seq, id, xfdf } = value;
  return typeof seq === "number" && typeof id === "string" && (xfdf === null || typeof xfdf === "string");
}

import { EntryStore } from "@app/state/browserDatabase";
import type { SessionMarkup } from "./protocol/sessionRecords";

/** A markup as a session's server had it after this person's last change. */
interface CopyEntry {
  readonly key: string;
  readonly sessionId: string;
  readonly person: string;
  /** When it was kept, in ms since 1970. */
  readonly at: number;
  readonly markup: SessionMarkup;
}

export type CopyStorage = Pick<EntryStore<CopyEntry>, "all" | "change">;

/** Servers that fail are restored from a copy of the last days. */
const MAX_AGE_MS = 14 * 24 * 3_600_000;
const MAX_COPIES = 2000;
/** In characters: pictures would soon fill the browser's storage. */
const MAX_PAYLOAD = 100_000;

const pageStore = new EntryStore<CopyEntry>("quorvel-session-copies", "copies", "key");

/**
 * Keeps what this person changed in a session from visit to visit. A server that is restarted with an older state gets it
 * again, also when nobody's page was open meanwhile. It is a help: without a database the session goes on.
 */
export class ConfirmedCopies {
  constructor(
    private readonly sessionId: string,
    private readonly person: string,
    private readonly storage: CopyStorage = pageStore,
  ) {}

  note(markups: readonly SessionMarkup[]): void {
    const { sessionId, person } = this;
    const at = Date.now();
    const kept = new Map<string, CopyEntry | null>();
    for (const markup of markups) {
      const key = JSON.stringify([sessionId, person, markup.docId, markup.id]);
      const isKept = !markup.deleted && markup.payload.length <= MAX_PAYLOAD;
      kept.set(key, isKept ? { key, sessionId, person, at, markup } : null);
    }
    const entries = [...kept.values()].filter((entry) => entry !== null);
    const gone = [...kept.keys()].filter((key) => kept.get(key) === null);
    this.storage.change(entries, gone).catch(() => {});
  }

  /** Those of earlier visits. What is too old, or too much, is forgotten. */
  async all(): Promise<readonly SessionMarkup[]> {
    const entries = await this.storage.all().catch(() => []);
    const newest = entries.toSorted((a, b) => b.at - a.at);
    const outdated = newest.filter(({ at }, place) => place >= MAX_COPIES || at < Date.now() - MAX_AGE_MS);
    const keys = outdated.map(({ key }) => key);
    this.storage.change([], keys).catch(() => {});
    return entries
      .filter(({ sessionId, person }) => sessionId === this.sessionId && person === this.person)
      .map(({ markup }) => markup);
  }
}

import { EntryStore } from "@app/state/browserDatabase";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { KeptChange } from "./shared-markups/unansweredChange";

/**
 * The id of whoever made a change. Others may use this browser, too: nothing is sent in their name. Null where that was not
 * noted, as earlier versions did: then it is sent in nobody's.
 */
export type Person = string | null;

/** A change that a session's server hasn't answered, as the browser's database keeps it. */
interface OutboxEntry extends KeptChange {
  /** The order of writing. */
  readonly seq: number;
  readonly sessionId: string;
  readonly person: Person;
  /** The length of its JSON text. */
  readonly bytes: number;
}

export interface OutboxStorage {
  all(): Promise<readonly unknown[]>;
  put(entry: OutboxEntry): Promise<void>;
  remove(rid: string): Promise<void>;
}

const LIMITS = { entries: 2000, bytes: 4 * 1024 * 1024 } as const;

/**
 * Keeps what the person did in live sessions until its server has answered: also while there is no connection, and when
 * the page is closed before. Calls run one after another.
 */
export class Outbox {
  /** By request. Other pages may have more there. */
  readonly #kept = new Map<string, Pick<OutboxEntry, "seq" | "bytes">>();
  #seq = Date.now() * 1000;
  readonly #work = new WorkQueue();

  constructor(private readonly storage: OutboxStorage = new EntryStore<OutboxEntry>("quorvel-outbox", "ops", "rid")) {
    this.#work.run(() => this.#load()).catch(() => {}); // the session goes on without
  }

  get count(): number {
    return this.#kept.size;
  }

  get bytes(): number {
    return [...this.#kept.values()].reduce((sum, { bytes }) => sum + bytes, 0);
  }

  /** Keeps a change in place of what was kept of the same request. False when there is no room for it. */
  add(sessionId: string, person: string, { rid, op, next, base, isHidden }: KeptChange): Promise<boolean> {
    return this.#work.run(async () => {
      const bytes = [op, next, base].reduce((sum, part) => sum + (part ? JSON.stringify(part).length : 0), 0);
      const before = this.#kept.get(rid);
      const count = this.count + (before ? 0 : 1);
      if (count > LIMITS.entries || this.bytes - (before?.bytes ?? 0) + bytes > LIMITS.bytes) return false;
      const seq = before?.seq ?? this.#seq++;
      await this.storage.put({ seq, sessionId, person, rid, op, next, base, isHidden, bytes });
      this.#kept.set(rid, { seq, bytes });
      return true;
    });
  }

  /** The server has answered, also when another page or an earlier visit had sent it. */
  done(rid: string): Promise<void> {
    return this.#work.run(async () => {
      await this.storage.remove(rid);
      this.#kept.delete(rid);
    });
  }

  /** What is left of a person's changes in a session, the oldest first. */
  pending(sessionId: string, person: Person): Promise<readonly KeptChange[]> {
    return this.#work.run(async () => {
      const entries = await this.#left(person);
      return entries.filter((entry) => entry.sessionId === sessionId).sort((a, b) => a.seq - b.seq);
    });
  }

  /** How many of a person's changes are left of each session. */
  left(person: Person): Promise<ReadonlyMap<string, number>> {
    return this.#work.run(async () => {
      const counts = new Map<string, number>();
      for (const { sessionId } of await this.#left(person)) {
        counts.set(sessionId, (counts.get(sessionId) ?? 0) + 1);
      }
      return counts;
    });
  }

  async #left(person: Person): Promise<OutboxEntry[]> {
    const lasting = await lastingVisits();
    const isLeft = (entry: OutboxEntry) => (entry.person ?? null) === person && !lasting.has(entry.rid.split("-")[0]!);
    return (await this.storage.all()).filter(isEntry).filter(isLeft);
  }

  async #load(): Promise<void> {
    for (const entry of (await this.storage.all()).filter(isPlainObject)) {
      const { rid, seq, bytes } = entry;
      if (typeof rid !== "string" || typeof seq !== "number") continue;
      this.#kept.set(rid, { seq, bytes: typeof bytes === "number" ? bytes : 0 });
      if (seq >= this.#seq) this.#seq = seq + 1;
    }
  }
}

function isEntry(value: unknown): value is OutboxEntry {
  if (!isPlainObject(value)) return false;
  const { rid, seq, op, next, base, sessionId, person } = value;
  const isOp = (candidate: unknown) =>
    isPlainObject(candidate) && typeof candidate.docId === "string" && typeof candidate.id === "string";
  return (
    typeof rid === "string" &&
    typeof sessionId === "string" &&
    (person == null || typeof person === "string") &&
    Number.isFinite(seq) &&
    isOp(op) &&
    (next == null || isOp(next)) &&
    (base == null || isOp(base))
  );
}

const VISIT_LOCK = "quorvel-session ";

/**
 * Says that a visit to a session lasts, until the returned function is called or the page is closed. Its changes are its own
 * to send: from two windows they would arrive twice.
 */
export function beginVisit(visit: string): () => void {
  let end = () => {};
  const lasting = new Promise<void>((resolve) => {
    end = resolve;
  });
  globalThis.navigator?.locks?.request(VISIT_LOCK + visit, () => lasting).catch(() => {}); // as without locks
  return end;
}

/** Of all windows. A browser without locks tells of none. */
async function lastingVisits(): Promise<ReadonlySet<string>> {
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {};
  return new Set(held.map(({ name = "" }) => name.replace(VISIT_LOCK, "")));
}

let pageOutbox: Outbox | null = null;

/** One for the page, made when a live session first needs it. */
export function outbox(): Outbox {
  pageOutbox ??= new Outbox();
  return pageOutbox;
}

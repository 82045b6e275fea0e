/*
 * Simulates people in a live session for tests, each with a drawing, a connection and storage of
 * their own that lives in memory. An edit changes the drawing's store, and `send` then hands the
 * sheets over to the session. What the server says arrives in `heard` and goes to the state, which
 * changes the drawing through the sheets. Storage handed from one person to the next plays a
 * browser that comes back, and the seeded dice make random runs repeatable.
 */
import { noteAsRead } from "@app/adapter/documents/saving/asRead";
import { noteChange } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, ReviewStatus } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readStatusHistory, storedHistory } from "@quorvel/annotations/model/reviewData";
import { ConfirmedCopies, type CopyStorage } from "./ConfirmedCopies";
import { SessionConnection } from "./client/SessionConnection";
import { SharedSheets } from "./client/SharedSheets";
import { Outbox, type OutboxStorage } from "./outbox";
import type { SessionMarkup } from "./protocol/sessionRecords";
import { LiveSessionState } from "./shared-markups/LiveSessionState";

interface MemoryStorage extends OutboxStorage {
  readonly entries: Map<string, { readonly rid: string }>;
  readonly copies: CopyStorage;
}

/**
 * Both maps live in the closure, so each call gives storage of its own. Passing one result to two
 * people in turn lets the second find what the first left behind.
 */
export function memoryStorage(): MemoryStorage {
  const copies = new Map<string, Parameters<CopyStorage["change"]>[0][number]>();
  const entries = new Map<string, { readonly rid: string }>();
  return {
    entries,
    copies: {
      all: async () => [...copies.values()],
      async change(changed, removed) {
        // Removals come after the changes, so a key named in both ends up deleted.
        for (const entry of changed) copies.set(entry.key, entry);
        for (const key of removed) copies.delete(key);
      },
    },
    all: async () => [...entries.values()],
    // Entries go by `rid`, so one put again replaces the former. The clone keeps later changes to
    // the caller's object out of what is stored, as a real database would.
    put: async (entry) => void entries.set(entry.rid, structuredClone(entry)),
    remove: async (rid) => void entries.delete(rid),
  };
}

/** A sequence that looks random and is the same each time. */
export function dice(seed: number): (sides: number) => number {
  let state = seed;
  return (sides) => {
    // Seed 1 gives the states 48271 and 182605794, so two throws with 6 sides give 1 and 0.
    // Products stay below 2^53 and are therefore exact. A seed of 0 would stay at 0.
    state = (state * 48_271) % 2_147_483_647;
    return state % sides;
  };
}

export const square = (id: string, contents = "", page = 0): Annotation =>
  createAnnotation("square", { id, contents, page, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0 });

/** For tests: somebody at a page of their own, in front of one drawing of a session. Several fit into one process. */
export class TestPerson {
  readonly notices: string[] = [];
  /** What others have deleted of this person's, with the answers to it. */
  readonly lost: SessionMarkup[] = [];
  /** Who did, where it is known. */
  readonly deleters: (string | null)[] = [];
  /**
   * The state asks for it through a callback each time, so a test can set it after construction.
   * `send` and `decide` go by the email instead.
   */
  author = "";
  /** This person is the session's owner, and takes everybody for who they say they are. */
  trusts = true;
  readonly #outbox: Outbox;
  readonly drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(1), pageIds: newPageIds(2) });
  readonly state: LiveSessionState;
  readonly connection: SessionConnection;
  readonly sheets: SharedSheets;

  constructor(
    server: string,
    readonly sessionId: string,
    readonly email: string,
    docId: string,
    /** What the browser keeps from visit to visit. */
    readonly kept = memoryStorage(),
    fileMarkups: readonly Annotation[] = [],
  ) {
    this.#outbox = new Outbox(kept);
    const copies = new ConfirmedCopies(sessionId, email, kept.copies);
    // These callbacks use `connection` and `sheets`, which are assigned further down. They must
    // not run before the constructor is through.
    this.state = new LiveSessionState({
      send: (message) => void this.connection.send(message),
      keep: (change) => void this.#outbox.add(sessionId, email, change),
      settled: (rid) => void this.#outbox.done(rid),
      author: () => this.author,
      isAuthor: () => this.trusts,
      inFile: (_, id) => this.sheets.inFile(id),
      confirmed: (markups) => copies.note(markups),
      apply: (change) => this.sheets.apply(change, (id) => id),
      notice: (text) => this.notices.push(text),
      changed: () => this.sheets.noteKept(),
      deleted: (markups, by) => {
        this.lost.push(...markups);
        this.deleters.push(by);
      },
      ended: (reason) => this.notices.push(reason),
    });
    this.connection = new SessionConnection(server, {
      opened: () => {
        this.state.beginConnection();
        this.connection.send({ t: "hello", v: 1, session: sessionId, email, name: email });
      },
      heard: (messages) => {
        // Goes before `receive`, which can change the drawing through `apply`: local edits are
        // handed over first.
        this.send();
        this.state.receive(messages);
        if (!messages.some(({ t }) => t === "welcome")) return;
        this.send();
        // Unanswered changes are resumed before the confirmed copies are read and restored. Both
        // steps are asynchronous, so further messages can arrive in between.
        void this.#outbox.pending(sessionId, email).then(async (left) => {
          this.state.resume(left);
          this.state.restore(await copies.all());
        });
        setTimeout(() => this.state.askForMissing(), 15_000);
      },
      lost: () => {},
    });
    // Markups of the file come in as "import" and don't count as a change to the drawing. Those of
    // other people do.
    this.drawing.store.events.on("change", ({ origin }) => origin !== "import" && noteChange(this.drawing));
    this.drawing.store.add(fileMarkups, { origin: "import" });
    noteAsRead(this.drawing, fileMarkups, []);
    this.drawing.ownMarkups = "read";
    this.sheets = new SharedSheets(docId, this.drawing, this.state, () => {});
    // Comes last because `heard` needs the sheets.
    this.connection.start();
  }

  send(): void {
    this.sheets.send(this.email);
  }

  draw(id: string, contents = ""): void {
    this.drawing.store.put([square(id, contents)]);
    // The store's listener only notes the change. Without this call the markup would wait until
    // the next message is heard.
    this.send();
  }

  erase(id: string): void {
    this.drawing.store.remove(id);
    this.send();
  }

  /** Gives a markup a review state, as a person does. */
  decide(id: string, decided: ReviewStatus): void {
    const { status, history } = MARKUP_DATA_KEYS;
    const data = this.drawing.store.get(id)?.data ?? {};
    const change = { status: decided, author: this.email, date: new Date().toISOString() };
    // The new entry goes at the end because `statusOpsSince` looks past the length it remembers:
    // with 2 known and 3 there now, `slice(2)` leaves just this one.
    const changes = storedHistory([...readStatusHistory(data[history]), change]);
    this.drawing.store.update(id, { data: { ...data, [status]: decided, [history]: changes } });
    this.send();
  }

  /** The markups on the sheet with their texts, sorted. */
  get sheet(): string {
    // Sorting makes the sheets of two people comparable as plain strings, whatever order their
    // markups came in. A markup "b" without text and "a" with "hi" give "a:hi b".
    return this.drawing.store
      .all()
      .map(({ id, contents }) => (contents ? `${id}:${contents}` : id))
      .sort()
      .join(" ");
  }
}

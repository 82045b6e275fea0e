/*
 * Keeps live sessions in maps and changes them over two ways: `answer` takes HTTP requests for
 * sessions and their drawings, and `connect` opens a line whose messages go to `#receive`. A line
 * belongs to no session until its "hello" has named one. An op then passes `refusalOf`, becomes a
 * new revision in `#after`, is stored, told to the others and acknowledged to its sender. `#tell`
 * reaches only attendees whose status is "allowed", so a status must be changed before the news of
 * it goes out. The public flags let a test make the server slow, silent or unreachable.
 */
import type { ClientMessage, PutOp, SessionOp } from "../session/protocol/sessionMessages";
import type {
  Activity,
  Attendee,
  PermissionId,
  SessionDocument,
  SessionInfo,
  SessionMarkup,
} from "../session/protocol/sessionRecords";

/** For tests: the live sessions of the session server in memory. */

type Writable<Type> = { -readonly [Key in keyof Type]: Type[Key] };

interface StoredSession {
  readonly info: Writable<SessionInfo>;
  readonly created: string;
  /**
   * By e-mail. Somebody who leaves stays in here as offline; only `#turnOut` takes an entry away.
   */
  readonly attendees: Map<string, Writable<Attendee>>;
  readonly documents: Map<string, { readonly document: SessionDocument; readonly pdf: Uint8Array<ArrayBuffer> }>;
  /** By document and id, deleted ones included. */
  readonly markups: Map<string, SessionMarkup>;
  readonly activity: Activity[];
  /**
   * By person, then document, then markup id, down to the revision that was read:
   * `reads.get(email)["doc-2"]["m1"]` may be 3.
   */
  readonly reads: Map<string, Record<string, Record<string, number>>>;
}

/**
 * One connection. A person with two windows has two of them, with the same session and e-mail.
 */
interface Line {
  /**
   * Null before the "hello" and again once the person is turned out; `#receive` then drops
   * whatever is not a new "hello".
   */
  session: StoredSession | null;
  email: string;
  readonly send: (message: object) => void;
  readonly end: () => void;
}

const GUEST_PERMISSIONS: readonly PermissionId[] = ["markup", "saveCopy", "print", "markupAlert"];
/**
 * Compared with the length of the payload, and exactly this many still pass.
 */
const MAX_PAYLOAD = 1_000_000;
const json = (value: unknown, status = 200) => Response.json(value, { status });
/**
 * The document is part of the key, so the same markup id in two drawings gives two entries, such
 * as "doc-2/m1" and "doc-3/m1".
 */
const keyOf = ({ docId, id }: { readonly docId: string; readonly id: string }) => `${docId}/${id}`;

export class TestSessions {
  readonly sessions = new Map<string, StoredSession>();
  readonly #lines = new Set<Line>();
  #count = 0;
  /** The server does what it is told, and loses the connection before it can answer. */
  losesAnswers = false;
  /** Takes no connections. */
  isDown = false;
  /** How long each message takes, in ms. */
  delay = 0;
  /** Those who come in are told of deleted markups, too: that is up to a server. */
  tellsDeleted = false;

  async answer(user: string, [, id, part, name, how]: readonly string[], request: Request): Promise<Response> {
    const { method } = request;
    const query = new URL(request.url).searchParams;
    if (!id) return method === "POST" ? this.#create(user, await request.json()) : json(this.#list());
    // Here "code" stands where an id would, so it must be caught before the lookup by id. A miss
    // has status 200 and an `error`, unlike the 404 below.
    if (id === "code")
      return json(this.#list().find(({ code }) => code === part) ?? { error: "There is no such session." });
    const session = this.sessions.get(id);
    if (!session) return json({ error: "There is no such session." }, 404);
    if (method === "DELETE") {
      this.sessions.delete(id);
      return json({});
    }
    if (part === "markups") return json(this.#contents(session));
    if (part === "report") return new Response(`${query.get("format")} of ${session.info.name}`);
    // The body is the bare file and its name is in the query. The new document is told to everyone
    // in the session, the sender's own lines included.
    if (method === "PUT") {
      const document = { id: `doc-${++this.#count}`, name: query.get("name") ?? "" };
      session.documents.set(document.id, { document, pdf: new Uint8Array(await request.arrayBuffer()) });
      this.#tell(session, { t: "document", document });
      return json(document);
    }
    const found = session.documents.get(name ?? "");
    return found && !how ? new Response(found.pdf) : json({ error: "There is no such drawing." }, 404);
  }

  /** Cuts every connection, as a server does that stops. */
  stop(): void {
    // Set before the lines end, so that a client that comes back at once is already turned away.
    this.isDown = true;
    // Ending a line can close it or open a new one while this runs, so the loop goes over a copy.
    for (const { end } of [...this.#lines]) end();
  }

  /** Loses one person's connection. They can come back at once. */
  cut(person: string): void {
    for (const { email, end } of [...this.#lines]) if (email === person) end();
  }

  connect(send: (text: string) => void, end: () => void): { receive(text: string): void; close(): void } {
    const line: Line = { session: null, email: "", send: (message) => send(JSON.stringify(message)), end };
    this.#lines.add(line);
    // Put off, so that the caller holds the returned pair before its `end` is called.
    if (this.isDown) queueMicrotask(end);
    return {
      receive: (text) => {
        if (!this.isDown) this.#receive(line, JSON.parse(text));
      },
      close: () => {
        this.#lines.delete(line);
        // The line was deleted first, or it would find itself here. With two windows open, closing
        // one leaves the person online; closing the other takes them offline.
        const isElsewhere = [...this.#lines].some(
          ({ session, email }) => session === line.session && email === line.email,
        );
        // Also undefined for a line that never said "hello" or was turned out, and then there is
        // nobody to report as gone.
        const attendee = isElsewhere ? undefined : line.session?.attendees.get(line.email);
        if (!attendee) return;
        this.#changed(line.session!, attendee, { online: false });
        this.#log(line.session!, "left", line.email);
      },
    };
  }

  /**
   * Everyone on the list counts as an attendee, invited people too, and deleted markups are in the
   * count of markups. The code "100000001" is displayed as "100-000-001".
   */
  #list() {
    return [...this.sessions.values()].map(({ info, attendees, markups, created }) => ({
      ...{ ...info, created, displayCode: info.code.replace(/(...)(...)(...)/, "$1-$2-$3") },
      online: [...attendees.values()].filter(({ online }) => online).length,
      ...{ attendees: attendees.size, markups: markups.size },
    }));
  }

  #create(owner: string, { name, invite, restricted, displayName }: Record<string, unknown>): Response {
    const number = ++this.#count;
    // Adding the number to 100,000,000 keeps the code at nine digits, as the grouping in `#list`
    // needs: session 1 gets "100000001".
    const info = { id: `session-${number}`, name: String(name), code: String(100_000_000 + number), owner };
    // An owner who is also among the invited stays "allowed", since both entries are made alike
    // and the map keeps one.
    const attendees = new Map(
      [owner, ...(invite as string[])].map((id): [string, Writable<Attendee>] => [
        id,
        newAttendee(id, id === owner ? "allowed" : "invited", id === owner ? String(displayName) : id),
      ]),
    );
    const session: StoredSession = {
      ...{
        info: { ...info, state: "open", restricted: restricted === true },
        created: new Date().toISOString(),
        attendees,
      },
      ...{ documents: new Map(), markups: new Map(), activity: [], reads: new Map() },
    };
    this.sessions.set(info.id, session);
    return json(this.#list().find(({ id }) => id === info.id));
  }

  #contents({ info, documents, markups }: StoredSession) {
    return {
      ...{ info, documents: [...documents.values()].map(({ document }) => document) },
      markups: [...markups.values()].filter(({ deleted }) => this.tellsDeleted || !deleted),
    };
  }

  /**
   * People who are waiting or merely invited get nothing. `except` is for the line that has an
   * answer of its own coming.
   */
  #tell(session: StoredSession, message: object, except?: Line): void {
    for (const line of this.#lines) {
      const isIn = line.session === session && session.attendees.get(line.email)?.status === "allowed";
      if (isIn && line !== except) line.send(message);
    }
  }

  #log(session: StoredSession, kind: string, by: string, more: Pick<Activity, "page" | "detail"> = {}): void {
    const activity = { at: new Date().toISOString(), kind, by, ...more };
    session.activity.push(activity);
    this.#tell(session, { t: "activity", activity });
  }

  /**
   * Changes the stored attendee before telling, so somebody just admitted already hears of it
   * themselves.
   */
  #changed(session: StoredSession, attendee: Writable<Attendee>, change: Partial<Attendee>): void {
    Object.assign(attendee, change);
    this.#tell(session, { t: "attendee", attendee });
  }

  /**
   * The reads go separately and hold only this person's own, while the snapshot is the same for
   * all.
   */
  #welcome(line: Line, session: StoredSession): void {
    const you = session.attendees.get(line.email)!;
    const attendees = [...session.attendees.values()];
    const snapshot = { ...this.#contents(session), attendees, activity: session.activity };
    line.send({ t: "welcome", you, snapshot });
    line.send({ t: "reads", reads: session.reads.get(line.email) ?? {} });
  }

  #receive(line: Line, message: ClientMessage): void {
    if (message.t === "hello") {
      const session = this.sessions.get(message.session);
      if (!session) {
        line.send({ t: "ended", reason: "removed" });
        return;
      }
      line.email = message.email.toLowerCase();
      const known = session.attendees.get(line.email);
      // An invitation opens a restricted session. Somebody unknown has to wait there, but one who
      // is already "allowed" keeps that status on coming back, although this is false.
      const isFree = known?.status === "invited" || !session.info.restricted;
      const you = known ?? newAttendee(line.email, "waiting", message.name);
      if (isFree) you.status = "allowed";
      Object.assign(you, { online: true, name: message.name });
      // Entry and line must be in place before `#log`, or `#tell` would pass over the newcomer.
      session.attendees.set(line.email, you);
      line.session = session;
      this.#tell(session, { t: "attendee", attendee: you }, line);
      this.#log(session, you.status === "allowed" ? "joined" : "waiting", line.email);
      if (you.status === "allowed") this.#welcome(line, session);
      else line.send({ t: "waiting", you });
      return;
    }
    const { session, email } = line;
    const you = session?.attendees.get(email);
    if (!session || !you) return;
    if (message.t === "op") this.#op(line, session, message.rid, message.op);
    else if (message.t === "presence") this.#changed(session, you, { docId: message.docId, page: message.page });
    else if (message.t === "read") {
      // New marks are laid over the old ones of the same document: `m1: 2, m2: 1` with a mark of 3
      // for `m1` gives `m1: 3, m2: 1`. Other documents stay as they were.
      const reads = session.reads.get(email) ?? {};
      const marks = Object.fromEntries(message.marks.map(({ id, rev }) => [id, rev]));
      session.reads.set(email, { ...reads, [message.docId]: { ...reads[message.docId], ...marks } });
    } else if (email === session.info.owner) this.#ownerSays(session, message);
  }

  /**
   * Comes only from the owner's lines; `#receive` drops these messages from others without an
   * answer.
   */
  #ownerSays(session: StoredSession, message: ClientMessage): void {
    if (message.t === "admit") {
      const attendee = session.attendees.get(message.email);
      const line = [...this.#lines].find((one) => one.session === session && one.email === message.email);
      if (!attendee) return;
      // The status has to change before the welcome, so that no news is missed after the snapshot.
      if (message.allow) this.#changed(session, attendee, { status: "allowed" });
      if (line && message.allow) this.#welcome(line, session);
      if (!message.allow) this.#turnOut(session, message.email, "denied");
    } else if (message.t === "remove") {
      this.#turnOut(session, message.email, "removed");
    } else if (message.t === "permissions") {
      this.#changed(session, session.attendees.get(message.email)!, { permissions: message.permissions });
    } else if (message.t === "rename" || message.t === "restricted" || message.t === "finish") {
      // The message lies over the present info, so a rename brings a new name and keeps
      // `restricted`, and "finish" keeps both. Picking the two leaves `t` out of the info.
      const { name, restricted } = { ...session.info, ...message };
      // For other messages than "finish" the last argument is false, which `Object.assign`
      // ignores.
      Object.assign(session.info, { name, restricted }, message.t === "finish" && { state: "finished" });
      this.#tell(
        session,
        message.t === "finish" ? { t: "ended", reason: "finished" } : { t: "info", info: session.info },
      );
    }
  }

  /**
   * The entry goes first, so the log no longer reaches this person; each of their lines gets
   * "ended" instead. The connection stays open, and a new "hello" is judged as that of a stranger.
   */
  #turnOut(session: StoredSession, email: string, reason: "denied" | "removed"): void {
    session.attendees.delete(email);
    this.#log(session, reason, session.info.owner, { detail: email });
    for (const line of this.#lines) {
      if (line.session !== session || line.email !== email) continue;
      line.session = null;
      line.send({ t: "ended", reason });
    }
  }

  /** Every op is judged anew, also one that comes under the same name again. */
  #op(line: Line, session: StoredSession, rid: string, op: SessionOp): void {
    const key = keyOf(op);
    const current = session.markups.get(key);
    const reason = refusalOf(op, current, session, session.attendees.get(line.email)!);
    if (reason) {
      // The present state goes along if there is one, so the client sees what its op ran into.
      line.send({ t: "refused", rid, reason, ...(current && { current }) });
      return;
    }
    const markup = this.#after(op, current, line.email);
    session.markups.set(key, markup);
    const answers = [...session.markups.values()].filter(({ parentId, deleted }) => parentId === op.id && !deleted);
    // Answers go with the markup they belong to, each with a revision of its own: an answer at 2
    // is deleted as 3.
    const removed = markup.deleted ? answers.map((answer) => ({ ...answer, deleted: true, rev: answer.rev + 1 })) : [];
    for (const answer of removed) session.markups.set(keyOf(answer), answer);
    this.#tell(session, { t: "markup", markup, removed, by: line.email }, line);
    const deed = markup.deleted ? "markup-deleted" : current ? "markup-changed" : "markup-added";
    this.#log(session, deed, line.email, { page: markup.page });
    // By now the op is stored and told to the others. A client that repeats its new markup after
    // this is refused with "exists".
    if (this.losesAnswers) line.end();
    else line.send({ t: "ack", rid, markup, removed });
  }

  #after(op: SessionOp, current: SessionMarkup | undefined, by: string): SessionMarkup {
    // Goes on counting through a deletion: a markup at 3 is deleted as 4 and comes back as 5.
    const rev = (current?.rev ?? 0) + 1;
    if (op.type === "delete") return { ...current!, rev, deleted: true };
    if (op.type === "put") {
      const { type: _, baseRev: __, ...drawn } = op;
      // The order decides. The present markup covers `owner: by`, so an edit by an admin leaves
      // the owner as it was, and what was drawn covers the rest. A deleted one is not spread, so
      // whoever puts it back owns it and its statuses start empty.
      return { owner: by, statuses: [], ...(current?.deleted ? {} : current), ...drawn, rev, deleted: false };
    }
    const status = { model: op.model, value: op.value, author: by, date: new Date().toISOString() };
    return { ...current!, rev, statuses: [...current!.statuses, status] };
  }
}

/**
 * The owner gets the permissions of a guest, too; more rights come from the comparison with
 * `info.owner` in `refusalOf`.
 */
function newAttendee(id: string, status: Attendee["status"], name: string): Writable<Attendee> {
  const where = { online: false, docId: null, page: null, lastSeen: null };
  return { ...{ id, name, status, permissions: GUEST_PERMISSIONS, colour: "#2563eb" }, ...where };
}

/**
 * Gives the first reason that applies, or null if the op may go ahead, so the order sets which
 * reason a client hears when several are true.
 */
function refusalOf(
  op: SessionOp,
  current: SessionMarkup | undefined,
  { info, documents }: StoredSession,
  { id, permissions, status }: Attendee,
): string | null {
  const isAdmin = id === info.owner || permissions.includes("fullControl");
  if (status !== "allowed") return "not-in-session";
  if (info.state === "finished") return "session-finished";
  if (!isAdmin && !permissions.includes("markup")) return "no-permission";
  if (!documents.has(op.docId)) return "unknown-document";
  if (op.type === "put" && op.payload.length > MAX_PAYLOAD) return "too-large";
  // Only a put that claims to be new, with `baseRev` 0, brings a deleted markup back. This stands
  // before the check of the owner, so anyone with the permission may do it.
  if (current?.deleted) return op.type === "put" && op.baseRev === 0 ? null : "deleted";
  // A status needs neither ownership nor a matching revision, so it is settled before both are
  // checked.
  if (op.type === "status") return current ? null : "unknown-markup";
  if (!current) return op.type === "delete" || op.baseRev > 0 ? "unknown-markup" : null;
  if (!isAdmin && current.owner !== id) return "not-owner";
  if (op.type === "put" && op.baseRev === 0) return "exists";
  // The op has to build on the newest revision: with `current.rev` at 3, a `baseRev` of 2 is a
  // "conflict".
  return (op as PutOp).baseRev === current.rev ? null : "conflict";
}

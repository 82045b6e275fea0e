import { countText } from "@app/model/wording";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { randomBelow } from "../../namesAndJoinCodes";
import type {
  AckMessage,
  ClientMessage,
  MarkupMessage,
  RefusedMessage,
  ServerMessage,
  StatusOp,
} from "../protocol/sessionMessages";
import type { Attendee, PermissionId, SessionMarkup, SessionSnapshot } from "../protocol/sessionRecords";
import { refusalText } from "../protocol/sessionTexts";
import { authorOf, ChangeRequests, type Claim, type HeardRequest } from "./ChangeRequests";
import { type RemoteChange, RemoteNews } from "./RemoteNews";
import {
  type AppliedMarkup,
  isOlder,
  type LocalMarkup,
  NO_REVISION,
  SharedDocument,
  type SharedSheetFacts,
  type UnsharedMarkup,
} from "./SharedDocument";
import { type SessionFacts, withNews } from "./sessionFacts";
import type { KeptChange, MarkupOp, UnansweredChange } from "./unansweredChange";

export interface SessionHooks {
  /** Without a connection the message may be dropped: what matters is sent again after the next welcome. */
  send(message: ClientMessage): void;
  /** To be kept until `settled`, in place of what was kept under the same name. */
  keep(change: KeptChange): void;
  settled(rid: string): void;
  /** The name that the person draws under. */
  author(): string;
  /** Whether the session's owner, who is asked then, has said that a person is that author. */
  isAuthor(claim: Claim): boolean;
  /** The server's copies after a change of this person's. */
  confirmed(markups: readonly SessionMarkup[]): void;
  apply(change: RemoteChange): void;
  notice(text: string, kind: "conflict" | "info"): void;
  changed(): void;
  ended(reason: string): void;
}

const WHOLE_DRAWING: SharedSheetFacts = { isDeleted: () => true, fileIds: new Set() };

/** Somebody else's version holds, which the person is told of as an error. */
const CONFLICTS: readonly string[] = ["conflict", "deleted"];
const ANSWERED = "Someone answered a markup that you deleted. It stays.";
const ANSWER_GONE = "An answer of yours was deleted together with the markup that it answered.";
/** Why the session's owner didn't do what they were asked for. */
const OWNER_SAYS: ReadonlyMap<string, string> = new Map([
  ["answered", ANSWERED],
  ["declined", "The session's owner didn't let you change that markup."],
]);
const CAME_ALONG = "What came with the drawing can be changed by the session's owner, and by people with full control.";
/** The server takes no such change, whatever others did. What was drawn stays on the person's own sheet. */
const NOT_TAKEN: readonly string[] = ["session-finished", "not-in-session", "unknown-document", "too-large"];

/**
 * What one page knows of a live session: the server's copy of each markup, what of it is on the sheets here, and which
 * changes the server hasn't answered. Of each markup one change at most is on its way, so that the next one can tell on
 * which revision it was made.
 */
export class LiveSessionState {
  session: SessionFacts | null = null;
  /** This person as the server sees them. */
  you: Attendee | null = null;
  /** The owner hasn't let them in yet. */
  isWaiting = false;
  /** The session is over, and its drawings can't become the person's own: what they still do is kept as while offline. */
  keepsAside = false;

  readonly #documents = new Map<string, SharedDocument>();
  /** The server has told over this connection what it holds. */
  #isWelcome = false;
  /** By the name of the request, in the order in which they were first sent. */
  readonly #changes = new Map<string, UnansweredChange>();
  /** The names of this visit's requests begin with it. */
  readonly visit = Array.from({ length: 6 }, () => randomBelow(36).toString(36)).join("");
  #requestCount = 0;
  readonly #news = new RemoteNews();
  readonly #requests: ChangeRequests;
  /** Drawings with answers of others that go with what they answer, once the server has deleted that. */
  readonly #deletingIn = new Set<string>();

  constructor(private readonly hooks: SessionHooks) {
    this.#requests = new ChangeRequests(
      (message) => hooks.send(message),
      () => this.you?.id ?? "",
    );
  }

  /** To be called for each new connection, before anything is sent over it. */
  beginConnection(): void {
    this.#isWelcome = false;
  }

  get takesChanges(): boolean {
    return this.you?.status === "allowed" && this.session?.info.state === "open";
  }

  get #mayDraw(): boolean {
    return this.takesChanges && this.hasPermission("markup");
  }

  /** How many changes of the person's the server doesn't have. */
  get pending(): number {
    const changes = [...this.#changes.values()].map(({ isOffer, next }) => (isOffer ? 0 : 1) + (next ? 1 : 0));
    return changes.reduce((sum, count) => sum + count, this.unshared);
  }

  /** How many of them it has refused: they are on this person's own sheets alone. */
  get unshared(): number {
    return [...this.#documents.values()].reduce((sum, { unshared }) => sum + unshared.size, 0);
  }

  /** The server has answered everything, offers as well. */
  get isAnswered(): boolean {
    return this.#changes.size === 0;
  }

  serverMarkup(docId: string, id: string): SessionMarkup | null {
    return this.#of(docId).confirmed.get(id) ?? null;
  }

  /** The server's copies, without deleted ones. */
  liveMarkups(docId: string): readonly SessionMarkup[] {
    return [...this.#of(docId).confirmed.values()].filter(({ deleted }) => !deleted);
  }

  /** The markups that others see, or will. They stay with them when they are hidden here. */
  sharedIds(docId: string): ReadonlySet<string> {
    const { seen } = this.#of(docId);
    return new Set([...seen.keys(), ...this.liveMarkups(docId).map(({ id }) => id)]);
  }

  hasPermission(id: PermissionId): boolean {
    const { you } = this;
    if (you?.status !== "allowed") return false;
    return you.id === this.session?.info.owner || you.permissions.some((held) => held === "fullControl" || held === id);
  }

  // ---- What is done here

  /** Sends what changed on the sheets of a drawing since the last time, and gives how many changes that were. */
  syncLocal(docId: string, markups: readonly LocalMarkup[], facts = WHOLE_DRAWING): number {
    if (!this.takesChanges && !this.keepsAside) return 0;
    const changes = this.#of(docId).changesTo(markups, facts);
    for (const { op, isOffer } of changes) this.#enqueue(op, isOffer);
    return changes.length;
  }

  /**
   * Offers the markups that the file of a drawing brought along, before it is open here. The server takes whoever does that
   * for their owner, who alone may change them from then on: only the session's owner does it, and may change all markups
   * anyhow. The others just ask whether they were deleted.
   */
  offer(docId: string, markups: readonly LocalMarkup[]): void {
    if (!this.#isOwner || !this.takesChanges) return;
    const { confirmed, waiting } = this.#of(docId);
    for (const { id, page, parentId, payload } of markups) {
      if (confirmed.has(id) || waiting.has(id)) continue;
      this.#enqueue({ type: "put", docId, id, page, parentId, payload, baseRev: 0 }, true);
    }
  }

  get #isOwner(): boolean {
    return this.you !== null && this.you.id === this.session?.info.owner;
  }

  /** To be told what now stands on the sheets because the server said so: it isn't sent back. */
  noteApplied(docId: string, applied: readonly AppliedMarkup[]): void {
    this.#of(docId).noteApplied(applied);
  }

  setStatus(docId: string, id: string, model: string, value: string): void {
    this.#begin({ type: "status", docId, id, model, value }, false);
  }

  /** Keeps markups for the next visit with what somebody is typing about them. Those of before that aren't among them are let go. */
  keepTyped(docId: string, markups: readonly LocalMarkup[]): void {
    const { typed } = this.#of(docId);
    for (const { id, page, parentId, payload } of markups) {
      const op = this.#rebased({ type: "put", docId, id, page, parentId, payload, baseRev: 0 }, false);
      const before = typed.get(id);
      if (before?.op.payload === payload && before.op.baseRev === op.baseRev) continue;
      const kept = { rid: before?.rid ?? this.#newRequest(), op, base: this.#baseOf(op) };
      typed.set(id, kept);
      this.hooks.keep({ ...kept, next: null });
    }
    for (const [id, { rid }] of typed) {
      if (markups.some((markup) => markup.id === id)) continue;
      typed.delete(id);
      this.#settled(rid);
    }
  }

  /** The document's sheets are new: nothing of the session is on them yet. */
  forgetSheets(docId: string): void {
    this.#of(docId).seen.clear();
  }

  /** Has everything applied in which the sheets of a document differ from what they should hold. */
  catchUp(docId: string): void {
    const document = this.#of(docId);
    const ids = [...document.knownIds()];
    const standing = ids.flatMap((id) => document.standing(id) ?? []);
    const there = new Set(standing.map(({ id }) => id));
    this.#apply(
      docId,
      standing,
      ids.filter((id) => !there.has(id)),
    );
    this.#showNews();
  }

  /**
   * Asks whether the markups that the server no longer tells of were deleted, or lost by it: those it gets back. To be called
   * some time after a welcome, when their owners had the time to do so themselves. Of those that it has in an older version,
   * the person is told.
   */
  askForMissing(): void {
    if (!this.#mayDraw) return; // asked once they may
    let older = 0;
    for (const { missing, confirmed, waiting } of this.#documents.values()) {
      for (const markup of [...missing.values()]) {
        const { docId, id, page, parentId, payload } = markup;
        missing.delete(id);
        const copy = confirmed.get(id);
        if (waiting.has(id) || !copy) continue;
        if (copy.deleted) this.#begin({ type: "put", docId, id, page, parentId, payload, baseRev: NO_REVISION }, true);
        else if (isOlder(copy, markup)) older++;
      }
    }
    if (older === 0) return;
    const what = countText(older, "markup");
    this.hooks.notice(`The session server has lost the latest changes to ${what}. Older versions are shown.`, "info");
  }

  /** Takes over what an earlier visit could not send any more, the oldest first. */
  resume(kept: readonly KeptChange[]): void {
    const touched = new Set<string>();
    for (const { rid, op, next, base } of kept) {
      if (this.#isOwn(rid) || this.#changes.has(rid)) continue;
      const isAnswered = (next ?? op).type === "delete" && this.#hasOthersAnswers(op);
      if (isAnswered) this.hooks.notice(ANSWERED, "info");
      if (isAnswered || (op.type === "status" && this.#hasStatus(op))) {
        this.#settled(rid);
        continue;
      }
      touched.add(op.docId);
      const before = this.#of(op.docId).waiting.get(op.id);
      if (op.type === "status" || !before) this.#track({ rid, op, next, isOffer: false, base });
      else {
        // Two changes of one markup were left: the newer one follows the other. What was drawn in this visit is newest.
        if (!this.#isOwn(before.rid)) this.#replace(before, next ?? op);
        this.#settled(rid);
        continue;
      }
      this.#rebase(this.#changes.get(rid)!);
      const change = this.#changes.get(rid);
      if (change) this.#sendChange(change);
    }
    for (const docId of touched) this.catchUp(docId);
    this.hooks.changed();
  }

  /**
   * Gives back what this person changed in earlier visits, where the server has gone back to an older version since. Of what
   * it doesn't tell at all, `askForMissing` asks.
   */
  restore(copies: readonly SessionMarkup[]): void {
    if (!this.#mayDraw) return;
    const documents = new Set(this.session?.documents.map(({ id }) => id));
    const restored = copies.filter((copy) => {
      const { docId, id, page, parentId, payload } = copy;
      const document = this.#of(docId);
      const { waiting, unshared } = document;
      const told = document.confirmed.get(id);
      if (!told && documents.has(docId) && !waiting.has(id) && !unshared.has(id)) {
        document.keepUntold(copy, true);
        document.missing.set(id, copy);
      }
      const mayChange = told?.owner === this.you?.id || this.hasPermission("fullControl");
      if (!told || !mayChange || waiting.has(id) || unshared.has(id) || !isOlder(told, copy)) return false;
      this.#enqueue({ type: "put", docId, id, page, parentId, payload, baseRev: 0 });
      return true;
    });
    for (const docId of new Set(restored.map((copy) => copy.docId))) this.catchUp(docId);
  }

  /** Deletes markups of a drawing that needn't be open. */
  delete(docId: string, ids: readonly string[]): void {
    for (const id of ids) this.#enqueue({ type: "delete", docId, id, baseRev: 0 });
    this.hooks.changed();
  }

  #isOwn(rid: string): boolean {
    return rid.startsWith(`${this.visit}-`);
  }

  // ---- What came with the file, and isn't the owner's

  /** Who asks the session's owner to change it, and has no answer yet. */
  get claims(): readonly Claim[] {
    return this.#requests.claims;
  }

  /** How many changes of this person's wait for the owner. */
  get asking(): number {
    return [...this.#changes.keys()].filter((rid) => this.#requests.stands(rid)).length;
  }

  /** The markup is as this person asked the owner to change it, and no news to them. */
  isAsAsked(docId: string, id: string): boolean {
    const copy = this.serverMarkup(docId, id);
    return copy !== null && this.#requests.isAsAsked(copy);
  }

  /** The owner lets a person change what stands under an author's name, or not. */
  answerClaim(claim: Claim, isAuthor: boolean): void {
    this.#fulfilRequests((other) => (other.person === claim.person && other.author === claim.author ? isAuthor : null));
    this.#showNews();
    this.hooks.changed();
  }

  #fulfilRequests(answer: (claim: Claim) => boolean | null = () => null): void {
    if (!this.#isOwner || !this.takesChanges) return;
    const { info, attendees } = this.session!;
    /** By drawing, and by what they answer. */
    const answers = new Map<string, ReadonlyMap<string, readonly SessionMarkup[]>>();
    const answersIn = (docId: string) => {
      const known = answers.get(docId) ?? groupBy(this.liveMarkups(docId), ({ parentId }) => parentId);
      answers.set(docId, known);
      return known;
    };
    this.#requests.fulfil({
      copyOf: ({ docId, id }) => {
        const copy = this.serverMarkup(docId, id);
        return copy?.owner === info.owner ? copy : null;
      },
      answersTo: ({ docId, id }) => (answersIn(docId).get(id) ?? []).map((answer) => answer.id),
      isIn: (person) => attendees.some(({ id, status }) => id === person && status === "allowed"),
      isBusy: ({ docId, id }) => this.#of(docId).waiting.has(id) || this.#of(docId).unshared.has(id),
      isAuthor: (claim) => answer(claim) ?? (this.hooks.isAuthor(claim) || null),
      change: (op) => {
        this.#enqueue(op, true);
        // The owner sees it at once: what they draw before the server has answered is drawn on it.
        const now = this.#of(op.docId).standing(op.id);
        this.#apply(op.docId, now ? [now] : [], now ? [] : [op.id]);
      },
    });
  }

  /** The markup is this person's, though the server takes it for the session owner's. */
  #isAuthorOf(copy: SessionMarkup | undefined): boolean {
    const isOwners = copy?.deleted === false && copy.owner === this.session?.info.owner;
    return isOwners && authorOf(copy) === this.hooks.author();
  }

  /** The change stays on its way meanwhile. */
  #askOwner(change: UnansweredChange, op: MarkupOp, copy: SessionMarkup): void {
    this.#track({ ...change, op: { ...op, baseRev: copy.rev }, base: copy });
    const others = [...this.#of(op.docId).confirmed.values()];
    const answers = others.flatMap(({ id, parentId }) => (parentId === op.id ? id : []));
    this.#requests.ask(change.rid, op, copy, answers);
  }

  #requestHeard({ rid, stands, refusal }: HeardRequest): void {
    const change = this.#changes.get(rid);
    if (stands) {
      const isOutdated = change ? change.next !== null : this.#isOwn(rid);
      if (isOutdated) this.#requests.withdraw(rid);
      return;
    }
    if (!change) return;
    const copy = this.serverMarkup(change.op.docId, change.op.id);
    const isSame = copy?.deleted === false && copy.payload === change.base?.payload;
    if (isSame && change.next) {
      this.#forget(rid);
      this.#settle(rid, change);
      return;
    }
    const isAnswered = change.op.type === "delete" && this.#hasOthersAnswers(change.op);
    const isNotTaken = refusal !== null && [...NOT_TAKEN, "no-permission"].includes(refusal);
    const why = isNotTaken ? refusal : isAnswered ? "answered" : "declined";
    this.#refused({ t: "refused", rid, reason: copy?.deleted ? "deleted" : isSame ? why : "conflict", current: null });
  }

  // ---- Sending

  #of(docId: string): SharedDocument {
    const document = this.#documents.get(docId) ?? new SharedDocument(docId);
    this.#documents.set(docId, document);
    return document;
  }

  #enqueue(op: MarkupOp, isOffer = false): void {
    const { waiting, unshared, confirmed } = this.#of(op.docId);
    const before = waiting.get(op.id);
    const refused = unshared.get(op.id);
    unshared.delete(op.id);
    // Nobody else ever saw a markup that the server refused: there is nothing to delete.
    const isUnknown = refused && !before && !confirmed.has(op.id);
    if (before) this.#replace(before, op);
    else if (op.type === "put" || !isUnknown) this.#begin(this.#rebased(op, isOffer), isOffer);
    if (refused) this.#settled(refused.rid);
  }

  /**
   * Says which revision the change was made on. To be asked at the moment of sending. Revision 0 brings back a markup that
   * was deleted, as undoing does. An offer must not, and what the server may have lost it may have got back from others by
   * now: both ask first.
   */
  #rebased<Op extends MarkupOp>(op: Op, isOffer: boolean): Op {
    const { confirmed, untold } = this.#of(op.docId);
    const copy = confirmed.get(op.id);
    const isBase = copy && (op.type === "delete" || !copy.deleted);
    const isAsking = isBase ? untold.has(op.id) : isOffer;
    return { ...op, baseRev: isAsking ? NO_REVISION : isBase ? copy.rev : 0 };
  }

  /** The server's copy that the change is made on. */
  #baseOf({ docId, id, baseRev }: MarkupOp): SessionMarkup | undefined {
    const { confirmed, untold } = this.#of(docId);
    const copy = confirmed.get(id);
    return baseRev === (untold.has(id) ? NO_REVISION : copy?.rev) ? copy : undefined;
  }

  #newRequest(): string {
    return `${this.visit}-${++this.#requestCount}`;
  }

  #begin(op: UnansweredChange["op"], isOffer: boolean): void {
    const base = op.type === "status" ? undefined : this.#baseOf(op);
    const change = { rid: this.#newRequest(), op, next: null, isOffer, base };
    this.#track(change);
    if (!isOffer) this.hooks.keep(change);
    this.#sendChange(change);
  }

  /** What is done before the welcome goes out with it. Twice, a review state would stand there twice. */
  #sendChange({ rid, op }: UnansweredChange): void {
    if (this.#isWelcome) this.hooks.send({ t: "op", rid, op });
  }

  #replace(change: UnansweredChange, next: MarkupOp): void {
    const changed = { ...change, next };
    this.#track(changed);
    this.hooks.keep(changed);
    this.#requests.withdraw(change.rid);
  }

  #track(change: UnansweredChange): void {
    const { rid, op } = change;
    this.#changes.set(rid, change);
    if (op.type !== "status") this.#of(op.docId).waiting.set(op.id, change);
  }

  #settled(rid: string): void {
    this.hooks.settled(rid);
    this.#requests.withdraw(rid);
  }

  #forget(rid: string): UnansweredChange | null {
    const change = this.#changes.get(rid) ?? null;
    this.#changes.delete(rid);
    if (change && change.op.type !== "status") this.#of(change.op.docId).waiting.delete(change.op.id);
    return change;
  }

  // ---- What the server tells

  /** However many messages there are, each drawing changes once. */
  receive(messages: readonly ServerMessage[]): void {
    const news = messages.filter((message) => this.#receive(message));
    const changed = messages.flatMap((message) => (message.t === "markup" ? [message.markup, ...message.removed] : []));
    const gone = changed.filter(({ deleted }) => deleted);
    if (gone.length > 0) this.hooks.confirmed(gone); // a later visit doesn't give them back
    this.#fulfilRequests();
    this.#showAnswersAgain();
    this.#showNews();
    if (news.length > 0) this.hooks.changed();
  }

  /** False for what is nothing new. */
  #receive(message: ServerMessage): boolean {
    const before = this.session;
    if (before) this.session = withNews(before, message);
    const request = this.#requests.hear(message);
    if (request) {
      this.#requestHeard(request);
      return true;
    }
    switch (message.t) {
      case "welcome":
        this.#showNews(); // the sheets are compared with what the server has
        this.#welcome(message.you, message.snapshot);
        break;
      case "waiting":
        this.you = message.you;
        this.isWaiting = true;
        break;
      case "ack":
        this.#acknowledged(message);
        break;
      case "refused":
        this.#refused(message);
        break;
      case "markup":
        this.#othersChanged(message);
        break;
      case "attendee":
        this.#attendeeChanged(message.attendee);
        break;
      case "ended":
        this.hooks.ended(message.reason);
        break;
      case "error":
        this.hooks.notice(message.message, "info");
        return false;
      default:
        return this.session !== before;
    }
    return true;
  }

  #welcome(you: Attendee, { markups: all, ...session }: SessionSnapshot): void {
    const markups = this.#requests.takeFrom(all);
    this.you = you;
    this.session = session;
    this.isWaiting = false;
    const told = groupBy(markups, ({ docId }) => docId);
    for (const docId of told.keys()) this.#of(docId);
    this.#keepAnswered(markups.filter(({ docId, id }) => !this.#of(docId).confirmed.has(id)));
    const person = this.takesChanges ? you.id : null;
    const isAdmin = this.hasPermission("fullControl");
    const mayRestore = (owner: string) => isAdmin || owner === you.id;
    const lost = [...this.#documents.values()].flatMap((document) => {
      const rest = document.takeCopies(told.get(document.docId) ?? [], person, mayRestore);
      for (const change of [...document.waiting.values()]) this.#rebase(change);
      return rest;
    });
    this.#isWelcome = true;
    for (const change of [...this.#changes.values()]) {
      const { rid, op } = change;
      if (op.type === "status" && this.#hasStatus(op)) {
        this.#forget(rid);
        this.#settled(rid);
      } else this.#sendChange(change);
    }
    const there = new Set(markups.map(({ id }) => id));
    for (const op of lost) {
      if (this.#mayDraw) this.#enqueue(op);
      else if (!this.#of(op.docId).unshared.has(op.id)) {
        const base = this.#of(op.docId).confirmed.get(op.id);
        this.#holdBack({ rid: this.#newRequest(), op: this.#rebased(op, false), base });
        if (!there.has(op.id)) this.#of(op.docId).confirmed.delete(op.id); // the server has no copy to go back to
      }
    }
    this.#shareRest();
    for (const docId of this.#documents.keys()) this.catchUp(docId);
  }

  #hasOthersAnswers({ docId, id }: KeptChange["op"]): boolean {
    return this.liveMarkups(docId).some(({ parentId, owner }) => parentId === id && owner !== this.you?.id);
  }

  /** Nobody deletes answers that they couldn't know of: a markup that got some meanwhile stays. */
  #keepAnswered(news: readonly SessionMarkup[]): void {
    for (const { docId, parentId, deleted } of news) {
      const change = parentId === null || deleted ? undefined : this.#of(docId).waiting.get(parentId);
      if (!change || (change.next ?? change.op).type !== "delete") continue;
      if (change.op.type === "delete") {
        this.#forget(change.rid);
        this.#settled(change.rid);
      } else {
        const kept = { ...change, next: null };
        this.#track(kept);
        this.hooks.keep(kept);
      }
      this.hooks.notice(ANSWERED, "info");
    }
  }

  /**
   * A server that was restarted with an older state counts its revisions anew. The one that a change was made on has another
   * number there, or the same number stands for what somebody drew since: then the change is refused.
   */
  #rebase(change: UnansweredChange): void {
    const { rid, op, base } = change;
    if (op.type === "status") return;
    const current = this.serverMarkup(op.docId, op.id);
    // Whoever gives it back first begins with the first revision: it would pass for the one that this was made on.
    if (op.baseRev > 0 && (!current || this.#of(op.docId).untold.has(op.id)))
      this.#track({ ...change, op: { ...op, baseRev: NO_REVISION } });
    if (!current || !base || current.deleted || current.rev > base.rev) return;
    if (current.payload === base.payload || isOlder(current, base)) {
      this.#track({ ...change, op: { ...op, baseRev: current.rev }, base: current });
    } else this.#refused({ t: "refused", rid, reason: "conflict", current });
  }

  /** The server took it, and its answer was lost with the connection: sent again, it would stand there twice. */
  #hasStatus({ docId, id, model, value }: StatusOp): boolean {
    const last = this.serverMarkup(docId, id)?.statuses.findLast((status) => status.model === model);
    return last?.value === value && last.author === this.you?.id;
  }

  /** Tries once more what the server could not take. */
  #shareRest(): void {
    if (!this.#mayDraw) return;
    for (const { unshared } of this.#documents.values()) {
      for (const { rid, op } of [...unshared.values()]) {
        unshared.delete(op.id);
        this.#begin(op, false); // on the revision of then: others may have changed it since
        this.#settled(rid);
      }
    }
  }

  #acknowledged({ rid, markup, removed }: AckMessage): void {
    const change = this.#forget(rid);
    if (!change) {
      this.#settled(rid); // a second answer, which may be old by now
      return;
    }
    const document = this.#of(markup.docId);
    const { confirmed, waiting } = document;
    document.learn(markup);
    this.hooks.confirmed([markup, ...removed]);
    // Those that came meanwhile, as from another window of this person's, or that somebody else asked to delete.
    this.#tellOfAnswers(removed.filter(({ id }) => !waiting.has(id) && confirmed.get(id)?.deleted === false));
    this.#settle(rid, change);
    this.#settleRemoved(markup.docId, removed);
    this.#applyFree(markup.docId, [markup]);
  }

  /** What waited for the answer goes out now. It is kept before the change that it follows is let go of. */
  #settle(rid: string, change: UnansweredChange): void {
    if (change.next) this.#enqueue(change.next);
    this.#settled(rid);
  }

  /** They went with another markup, whatever was done to them here. */
  #settleRemoved(docId: string, removed: readonly SessionMarkup[]): void {
    if (removed.length === 0) return;
    for (const markup of removed) this.#of(markup.docId).learn(markup);
    const ids = removed.filter((markup) => markup.docId === docId).map(({ id }) => id);
    this.#news.add(docId, [], ids);
  }

  #refused(refusal: RefusedMessage): void {
    const { rid, reason, current } = refusal;
    const change = this.#forget(rid);
    if (!change) {
      this.#settled(rid);
      return;
    }
    const wasThere = !change.isOffer && this.#mayBeThere(change.op);
    if (current) this.#of(current.docId).learn(current);
    if (change.op.type === "status") {
      this.#tellRefusal(reason, current);
      this.#settled(rid);
      if (current) this.#applyFree(current.docId, [current]);
      return;
    }
    const { op, next } = change;
    const document = this.#of(op.docId);
    const { confirmed } = document;
    const known = confirmed.get(op.id);
    if (isLoss(refusal)) confirmed.delete(op.id);
    if (reason === "deleted" && known) {
      const gone = { ...known, deleted: true };
      document.learn(gone);
      this.hooks.confirmed([gone]);
    }
    const copy = confirmed.get(op.id);
    const newest = next ?? op;
    // The server may have taken the change before, and its answer was lost with the connection.
    if (hasHappened(newest, copy)) {
      if (copy) this.hooks.confirmed([copy]);
      this.#settled(rid);
      if (copy) this.#applyFree(op.docId, [copy]); // review states may be news
      return;
    }
    const further = this.#goingOnAfter(refusal, change, op, copy);
    if (further) this.#settle(rid, further);
    else if (reason === "not-owner" && op.type === "delete" && this.#goesAlong(copy)) {
      this.#deletingIn.add(op.docId);
      this.#settled(rid);
    } else {
      const isOwn = reason === "not-owner" && !change.isOffer && this.#isAuthorOf(copy);
      if (isOwn && !isOutdated(change, copy)) {
        this.#askOwner(change, op, copy!);
        return;
      }
      const isNews = newest.type === "delete" || ![known?.payload, change.base?.payload].includes(newest.payload);
      if ((next || !change.isOffer) && isNews) this.#tellRefusal(isOwn ? "conflict" : reason, copy);
      // It went while the person was away.
      else if (wasThere && reason === "deleted" && copy?.parentId && !isThere(confirmed.get(copy.parentId)))
        this.#tellOfAnswers([copy]);
      if (copy && reason === "conflict") this.hooks.confirmed([copy]); // a later visit doesn't give the former one back
      this.#giveUp(change, newest, reason);
    }
  }

  /** The change with what is sent next, where a refusal isn't the end of it; else null. */
  #goingOnAfter(
    refusal: RefusedMessage,
    change: UnansweredChange,
    op: MarkupOp,
    copy: SessionMarkup | undefined,
  ): UnansweredChange | null {
    if (hasHappened(op, copy)) return change;
    const { reason, current } = refusal;
    const { next, base } = change;
    const again = { ...change, next: next ?? op };
    // The server has lost a markup that it knew, and gets it back. One that came with the file it never had.
    const isKnown = op.baseRev > 0 && (next !== null || this.#mayGive(change));
    if (isLoss(refusal) && again.next.type === "put" && isKnown) return again;
    if (copy && isOutdated(change, copy)) {
      if (this.#requests.isAsAsked(copy)) return again;
      // Only its revision is another one, as after a review state.
    } else if (reason === "conflict" && base && current && current.rev !== op.baseRev) return again;
    return reason === "not-owner" && next ? change : null;
  }

  /** As far as this page was told. */
  #mayBeThere({ docId, id }: Pick<SessionMarkup, "docId" | "id">): boolean {
    const { confirmed, untold } = this.#of(docId);
    return untold.has(id) || isThere(confirmed.get(id));
  }

  #tellRefusal(reason: string, copy: SessionMarkup | null | undefined): void {
    const isOwners = reason === "not-owner" && copy?.owner === this.session?.info.owner;
    const text = OWNER_SAYS.get(reason) ?? refusalText(reason);
    this.hooks.notice(isOwners ? `${text} ${CAME_ALONG}` : text, CONFLICTS.includes(reason) ? "conflict" : "info");
  }

  /** Not everything that was to be deleted was, or took its answers along. */
  #showAnswersAgain(): void {
    for (const docId of this.#deletingIn) {
      const changes = [...this.#of(docId).waiting.values()];
      if (changes.some(({ op, next }) => (next ?? op).type === "delete")) continue;
      this.#deletingIn.delete(docId);
      this.#applyFree(docId, this.liveMarkups(docId));
    }
  }

  /** The markup that this one answers is being deleted. */
  #goesAlong(copy: SessionMarkup | undefined): boolean {
    const change = copy?.parentId ? this.#of(copy.docId).waiting.get(copy.parentId) : undefined;
    return (change?.next ?? change?.op)?.type === "delete";
  }

  #mayGive({ isOffer, base }: UnansweredChange): boolean {
    return !isOffer || base !== undefined || this.#isOwner;
  }

  /** Shows the server's copy in place of a refused change; what nobody else has a copy of stays. */
  #giveUp({ rid, isOffer, next, base }: UnansweredChange, op: MarkupOp, reason: string): void {
    const { docId, id } = op;
    const copy = this.#of(docId).confirmed.get(id);
    const isOnlyHere = !copy || (isThere(copy) && NOT_TAKEN.includes(reason));
    const staysHere = op.type === "put" && reason !== "deleted" && isOnlyHere;
    if (staysHere) {
      if (isOffer && !next) return;
      this.#holdBack({ rid, op: { ...op, baseRev: base?.rev ?? 0 }, base });
      return;
    }
    this.#settled(rid);
    const put = isThere(copy) ? [{ markup: copy, payloadChanged: true }] : [];
    this.#news.add(docId, put, isThere(copy) ? [] : [id]);
  }

  #holdBack(markup: UnsharedMarkup): void {
    this.#of(markup.op.docId).unshared.set(markup.op.id, markup);
    this.hooks.keep({ ...markup, next: null });
  }

  #tellOfAnswers(removed: readonly SessionMarkup[]): void {
    const isOwn = (markup: SessionMarkup) =>
      markup.owner === this.you?.id && [null, this.hooks.author()].includes(authorOf(markup));
    if (removed.some(isOwn)) this.hooks.notice(ANSWER_GONE, "info");
  }

  #othersChanged({ markup, removed, by }: MarkupMessage): void {
    const changed = [markup, ...removed];
    if (by !== this.you?.id) this.#tellOfAnswers(removed);
    for (const one of changed) this.#of(one.docId).learn(one);
    this.#applyFree(
      markup.docId,
      changed.filter(({ docId }) => docId === markup.docId),
    );
  }

  /** A markup that is being changed here stays as it is: the server will take that change, or refuse it. */
  #applyFree(docId: string, markups: readonly SessionMarkup[]): void {
    const { waiting, unshared } = this.#of(docId);
    const free = markups.filter(({ id }) => !waiting.has(id) && !unshared.has(id));
    this.#apply(
      docId,
      free.filter(({ deleted }) => !deleted),
      free.filter(({ deleted }) => deleted).map(({ id }) => id),
    );
  }

  #apply(docId: string, markups: readonly SessionMarkup[], remove: readonly string[]): void {
    const document = this.#of(docId);
    const put = markups.map((markup) => ({ markup, payloadChanged: document.differsFromSheet(markup) }));
    this.#news.add(docId, put, remove);
  }

  #showNews(): void {
    for (const change of this.#news.take()) this.hooks.apply(change);
  }

  #attendeeChanged(attendee: Attendee): void {
    const before = this.you;
    if (attendee.id !== before?.id) return;
    this.you = attendee;
    if (attendee.status === "allowed") this.isWaiting = false;
    if (isSameList(attendee.permissions, before.permissions)) return;
    this.#shareRest(); // they may have the right by now
    this.askForMissing();
  }
}

/** The server's copy is as the change wants it. */
function hasHappened(op: MarkupOp, copy: SessionMarkup | undefined): boolean {
  return op.type === "put" ? isThere(copy) && copy.payload === op.payload : !isThere(copy);
}

/** The server has another version than the one that the change was made on. */
function isOutdated({ base }: UnansweredChange, copy: SessionMarkup | undefined): boolean {
  return copy !== undefined && base !== undefined && (copy.deleted || copy.payload !== base.payload);
}

/** The server knows nothing of the markup. */
function isLoss({ reason, current }: RefusedMessage): boolean {
  return reason === "unknown-markup" && !current;
}

function isThere(copy: SessionMarkup | undefined): copy is SessionMarkup {
  return copy !== undefined && !copy.deleted;
}

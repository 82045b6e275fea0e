import { countText } from "@app/model/wording";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { type MarkupMessage, putOp, type ServerMessage, type StatusOp } from "../protocol/sessionMessages";
import type { Attendee, PermissionId, SessionMarkup, SessionSnapshot } from "../protocol/sessionRecords";
import { ChangeRequests, type Claim } from "./ChangeRequests";
import { type ChangeHooks, OwnChanges } from "./OwnChanges";
import { type RemoteChange, RemoteNews } from "./RemoteNews";
import { PATIENCE_MS, ReturnedMarkups } from "./ReturnedMarkups";
import { ANSWERED, type AnswerHooks, ServerAnswers } from "./ServerAnswers";
import {
  type AppliedMarkup,
  isOlder,
  type LocalMarkup,
  NO_REVISION,
  SharedDocuments,
  type SharedSheetFacts,
  type UnsharedMarkup,
} from "./SharedDocument";
import { isAllowed, type SessionFacts, withNews } from "./sessionFacts";
import type { KeptChange, UnansweredChange } from "./unansweredChange";

export interface SessionHooks extends ChangeHooks, AnswerHooks {
  /** Whether the session's owner, who is asked then, has said that a person is that author. */
  isAuthor(claim: Claim): boolean;
  apply(change: RemoteChange): void;
  changed(): void;
  ended(reason: string): void;
}

const WHOLE_DRAWING: SharedSheetFacts = { isDeleted: () => true, fileIds: new Set() };

/**
 * What one page knows of a live session: the server's copy of each markup, and what of it is on the sheets here. It hears what
 * the server tells, also of this person's own changes.
 */
export class LiveSessionState {
  session: SessionFacts | null = null;
  /** This person as the server sees them. */
  you: Attendee | null = null;
  /** The owner hasn't let them in yet. */
  isWaiting = false;
  /** The session is over, and its drawings can't become the person's own: what they still do is kept as while offline. */
  keepsAside = false;

  readonly #documents = new SharedDocuments();
  readonly changes: OwnChanges;
  readonly #news = new RemoteNews(this.#documents);
  readonly #requests: ChangeRequests;
  readonly #answers: ServerAnswers;
  readonly #returned: ReturnedMarkups;
  #looking: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly hooks: SessionHooks) {
    this.#requests = new ChangeRequests(
      (message) => hooks.send(message),
      () => this.you?.id ?? "",
    );
    this.changes = new OwnChanges(this.#documents, hooks, (rid) => this.#requests.withdraw(rid));
    const parts = { documents: this.#documents, changes: this.changes, news: this.#news, requests: this.#requests };
    this.#answers = new ServerAnswers(this, parts, hooks);
    this.#returned = new ReturnedMarkups(this, this.#documents, this.changes, this.#requests);
  }

  /** To be called for each new connection, before anything is sent over it. */
  beginConnection(): void {
    this.changes.isWelcome = false;
  }

  get takesChanges(): boolean {
    return this.you?.status === "allowed" && this.session?.info.state === "open";
  }

  get #mayDraw(): boolean {
    return this.takesChanges && this.hasPermission("markup");
  }

  serverMarkup(docId: string, id: string): SessionMarkup | null {
    return this.#documents.of(docId).confirmed.get(id) ?? null;
  }

  /** The server's copies, without deleted ones. */
  liveMarkups(docId: string): readonly SessionMarkup[] {
    return this.#documents.of(docId).live;
  }

  /** The markups that others see, or will. They stay with them when they are hidden here. */
  sharedIds(docId: string): ReadonlySet<string> {
    const { seen } = this.#documents.of(docId);
    return new Set([...seen.keys(), ...this.liveMarkups(docId).map(({ id }) => id)]);
  }

  hasPermission(id: PermissionId): boolean {
    return isAllowed(this.you, id, this.session);
  }

  // ---- What is done here

  /** Sends what changed on the sheets of a drawing since the last time, and gives how many changes that were. */
  syncLocal(docId: string, markups: readonly LocalMarkup[], facts = WHOLE_DRAWING): number {
    if (!this.takesChanges && !this.keepsAside) return 0;
    const person = this.#mayDraw ? this.you!.id : null;
    const changes = this.#documents.of(docId).changesTo(markups, { ...facts, person });
    for (const { op, isOffer } of changes) if (!this.#returned.leavesToOwner(op)) this.changes.enqueue(op, isOffer);
    return changes.length;
  }

  /**
   * Offers the markups that the file of a drawing brought along, before it is open here. The server takes whoever does that
   * for their owner, who alone may change them from then on: only the session's owner does it, and may change all markups
   * anyhow. The others just ask whether they were deleted.
   */
  offer(docId: string, markups: readonly LocalMarkup[]): void {
    if (!this.isOwner || !this.takesChanges) return;
    const { confirmed, waiting } = this.#documents.of(docId);
    for (const markup of markups) {
      if (confirmed.has(markup.id) || waiting.has(markup.id)) continue;
      this.changes.enqueue(putOp({ docId, ...markup }), true);
    }
  }

  get isOwner(): boolean {
    return this.you !== null && this.you.id === this.session?.info.owner;
  }

  /** To be told what now stands on the sheets because the server said so: it isn't sent back. */
  noteApplied(docId: string, applied: readonly AppliedMarkup[]): void {
    this.#documents.of(docId).noteApplied(applied);
  }

  setStatus(docId: string, id: string, model: string, value: string): void {
    this.changes.begin({ type: "status", docId, id, model, value }, false);
  }

  /** The document's sheets are new: nothing of the session is on them yet. */
  forgetSheets(docId: string): void {
    this.#documents.of(docId).seen.clear();
  }

  /** Has everything applied in which the sheets of a document differ from what they should hold. */
  catchUp(docId: string): void {
    const document = this.#documents.of(docId);
    const ids = [...document.knownIds()];
    const standing = ids.flatMap((id) => document.standing(id) ?? []);
    const there = new Set(standing.map(({ id }) => id));
    this.#news.addStanding(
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
    for (const { missing, confirmed, waiting } of this.#documents.all) {
      for (const markup of [...missing.values()]) {
        const { id } = markup;
        missing.delete(id);
        const copy = confirmed.get(id);
        if (waiting.has(id) || !copy) continue;
        if (copy.deleted) this.changes.begin(putOp(markup, NO_REVISION), true);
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
    for (const { rid, op, next, base, isHidden } of kept) {
      if (this.changes.isOwn(rid) || this.changes.get(rid)) continue;
      if (isHidden && op.type === "put") {
        this.leftHidden(op.docId).set(op.id, { rid, op, isHidden });
        continue;
      }
      const isAnswered =
        (next ?? op).type === "delete" && this.#documents.of(op.docId).hasOthersAnswers(op.id, this.you?.id);
      if (isAnswered) this.hooks.notice(ANSWERED, "info");
      if (isAnswered || (op.type === "status" && this.#hasStatus(op))) {
        this.changes.settled(rid);
        continue;
      }
      touched.add(op.docId);
      const before = this.#documents.of(op.docId).waiting.get(op.id);
      if (op.type === "status" || !before) this.changes.track({ rid, op, next, isOffer: false, base });
      else {
        // Two changes of one markup were left: the newer one follows the other. What was drawn in this visit is newest.
        if (!this.changes.isOwn(before.rid)) this.changes.replace(before, next ?? op);
        this.changes.settled(rid);
        continue;
      }
      this.#rebase(this.changes.get(rid)!);
      const change = this.changes.get(rid);
      if (change) this.changes.send(change);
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
      const { docId, id } = copy;
      const document = this.#documents.of(docId);
      const { waiting, unshared } = document;
      const told = document.confirmed.get(id);
      const isGone = !told || told.deleted;
      if (isGone && documents.has(docId) && !waiting.has(id) && !unshared.has(id)) {
        if (!told) document.keepUntold(copy, true);
        document.missing.set(id, copy);
      }
      const mayChange = told?.owner === this.you?.id || this.hasPermission("fullControl");
      if (!told || !mayChange || waiting.has(id) || unshared.has(id) || !isOlder(told, copy)) return false;
      this.changes.enqueue(putOp(copy));
      return true;
    });
    for (const docId of new Set(restored.map((copy) => copy.docId))) this.catchUp(docId);
  }

  /** What an earlier visit left on hidden layers, by id. Whoever puts it on the sheets again takes it out. */
  leftHidden(docId: string): Map<string, UnsharedMarkup> {
    return this.#documents.of(docId).leftHidden;
  }

  /** Deletes markups of a drawing that needn't be open. */
  delete(docId: string, ids: readonly string[]): void {
    for (const id of ids) this.changes.enqueue({ type: "delete", docId, id, baseRev: 0 });
    this.hooks.changed();
  }

  /** Gives back what was deleted, unless it is there again. */
  bringBack(markups: readonly SessionMarkup[]): void {
    for (const markup of markups) {
      const op = putOp(markup);
      if (this.#documents.of(markup.docId).standing(markup.id) || this.#returned.leavesToOwner(op)) continue;
      this.changes.enqueue(op);
    }
    this.#showOwn(markups);
  }

  deleteAgain(markups: readonly SessionMarkup[]): void {
    for (const { docId, id } of markups) this.changes.enqueue({ type: "delete", docId, id, baseRev: 0 });
    this.#showOwn(markups);
  }

  #showOwn(markups: readonly SessionMarkup[]): void {
    for (const docId of new Set(markups.map((markup) => markup.docId))) this.catchUp(docId);
    this.hooks.changed();
  }

  // ---- What came with the file, and isn't the owner's

  /** Who asks the session's owner to change it, and has no answer yet. */
  get claims(): readonly Claim[] {
    return this.#requests.claims;
  }

  /** How many changes of this person's wait for the owner. */
  get asking(): number {
    return this.changes.all.filter(({ rid }) => this.#requests.stands(rid)).length;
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
    if (!this.isOwner || !this.takesChanges) return;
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
      isBusy: ({ docId, id }) =>
        this.#documents.of(docId).waiting.has(id) || this.#documents.of(docId).unshared.has(id),
      isAuthor: (claim) => answer(claim) ?? (this.hooks.isAuthor(claim) || null),
      change: (op) => {
        this.changes.enqueue(op, true);
        // The owner sees it at once: what they draw before the server has answered is drawn on it.
        const now = this.#documents.of(op.docId).standing(op.id);
        this.#news.addStanding(op.docId, now ? [now] : [], now ? [] : [op.id]);
      },
    });
  }

  // ---- What the server tells

  /** However many messages there are, each drawing changes once. */
  receive(messages: readonly ServerMessage[]): void {
    const news = messages.filter((message) => this.#receive(message));
    const changed = messages.flatMap((message) => (message.t === "markup" ? [message.markup, ...message.removed] : []));
    const gone = changed.filter(({ deleted }) => deleted);
    if (gone.length > 0) this.hooks.confirmed(gone); // a later visit doesn't give them back
    this.#fulfilRequests();
    this.#answers.showAnswersAgain();
    const answeredIn = this.#returned.giveBack();
    this.#showNews();
    for (const docId of answeredIn) this.catchUp(docId);
    if (this.#returned.isWaiting) this.#lookLater();
    if (news.length > 0) this.hooks.changed();
  }

  /** Somebody may not do what is theirs to do, without a word. */
  #lookLater(): void {
    this.#looking ??= setTimeout(() => {
      this.#looking = undefined;
      this.receive([]);
    }, PATIENCE_MS);
  }

  /** False for what is nothing new. */
  #receive(message: ServerMessage): boolean {
    const before = this.session;
    if (before) this.session = withNews(before, message);
    const request = this.#requests.hear(message);
    if (request) {
      this.#answers.heardOfRequest(request);
      if (message.t === "markup" && this.#returned.bringBackFor(message)) this.catchUp(message.markup.docId);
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
        this.#answers.acknowledged(message);
        break;
      case "refused":
        this.#answers.refused(message);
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
    for (const docId of told.keys()) this.#documents.of(docId);
    this.#keepAnswered(markups.filter(({ docId, id }) => !this.#documents.of(docId).confirmed.has(id)));
    const person = this.takesChanges ? you.id : null;
    const isAdmin = this.hasPermission("fullControl");
    const mayRestore = (owner: string) => isAdmin || owner === you.id;
    const lost = this.#documents.all.flatMap((document) => {
      const rest = document.takeCopies(told.get(document.docId) ?? [], person, mayRestore);
      for (const change of [...document.waiting.values()]) this.#rebase(change);
      return rest;
    });
    this.changes.isWelcome = true;
    for (const change of this.changes.all) {
      const { rid, op } = change;
      if (op.type === "status" && this.#hasStatus(op)) {
        this.changes.forget(rid);
        this.changes.settled(rid);
      } else this.changes.send(change);
    }
    const there = new Set(markups.map(({ id }) => id));
    for (const op of lost) {
      if (this.#mayDraw) this.changes.enqueue(op);
      else if (!this.#documents.of(op.docId).unshared.has(op.id)) {
        const base = this.#documents.of(op.docId).confirmed.get(op.id);
        this.changes.holdBack({ rid: this.changes.newRequest(), op: this.changes.rebased(op, false), base });
        if (!there.has(op.id)) this.#documents.of(op.docId).confirmed.delete(op.id); // the server has no copy to go back to
      }
    }
    if (this.#mayDraw) this.changes.shareRest();
    for (const { docId } of this.#documents.all) this.catchUp(docId);
  }

  /** Nobody deletes answers that they couldn't know of: a markup that got some meanwhile stays. */
  #keepAnswered(news: readonly SessionMarkup[]): void {
    for (const { docId, parentId, deleted } of news) {
      const change = parentId === null || deleted ? undefined : this.#documents.of(docId).waiting.get(parentId);
      if (!change || (change.next ?? change.op).type !== "delete") continue;
      if (change.op.type === "delete") {
        this.changes.forget(change.rid);
        this.changes.settled(change.rid);
      } else {
        const kept = { ...change, next: null };
        this.changes.track(kept);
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
    if (op.baseRev > 0 && (!current || this.#documents.of(op.docId).untold.has(op.id)))
      this.changes.track({ ...change, op: { ...op, baseRev: NO_REVISION } });
    if (!current || !base || current.deleted || current.rev > base.rev) return;
    if (current.payload === base.payload || isOlder(current, base)) {
      this.changes.track({ ...change, op: { ...op, baseRev: current.rev }, base: current });
    } else this.#answers.refused({ t: "refused", rid, reason: "conflict", current });
  }

  /** The server took it, and its answer was lost with the connection: sent again, it would stand there twice. */
  #hasStatus({ docId, id, model, value }: StatusOp): boolean {
    const last = this.serverMarkup(docId, id)?.statuses.findLast((status) => status.model === model);
    return last?.value === value && last.author === this.you?.id;
  }

  #othersChanged(message: MarkupMessage): void {
    const { markup, removed, by } = message;
    const changed = [markup, ...removed];
    if (by !== this.you?.id) {
      const { confirmed, waiting } = this.#documents.of(markup.docId);
      const former = confirmed.get(markup.id);
      // What they are just changing is refused, which says so.
      const isLoss = markup.deleted && former?.deleted === false && !waiting.has(markup.id);
      if (isLoss && former.owner === this.you?.id) {
        const answers = removed.flatMap(({ id }) => confirmed.get(id) ?? []).filter(({ deleted }) => !deleted);
        this.hooks.deleted([former, ...answers], by);
        this.#documents.of(markup.docId).takenBy.set(markup.id, by);
      } else this.#answers.tellOfRemoved(removed);
    }
    this.#returned.hear(message);
    this.#documents.of(markup.docId).learn(markup);
    for (const one of removed) this.#documents.of(one.docId).learnOfGone(one);
    this.#news.addFree(
      markup.docId,
      changed.filter(({ docId }) => docId === markup.docId),
    );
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
    if (this.#mayDraw) this.changes.shareRest(); // they may have the right by now
    this.askForMissing();
  }
}

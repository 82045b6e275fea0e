import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AckMessage, PutOp, RefusedMessage } from "../protocol/sessionMessages";
import type { Attendee, SessionMarkup } from "../protocol/sessionRecords";
import { refusalText } from "../protocol/sessionTexts";
import { authorOf, type ChangeRequests, type HeardRequest } from "./ChangeRequests";
import { hasOnlyFollowed } from "./following";
import { changedInFilePayload, inFilePayload, isInFile } from "./inFile";
import type { OwnChanges } from "./OwnChanges";
import type { RemoteNews } from "./RemoteNews";
import type { SharedDocuments } from "./SharedDocument";
import type { SessionFacts } from "./sessionFacts";
import type { MarkupOp, UnansweredChange } from "./unansweredChange";
import { whoDeleted } from "./whoDeleted";

export interface AnswerHooks {
  /** A markup as the drawing's file brought it along. */
  inFile(docId: string, id: string): Annotation | undefined;
  /** The name that the person draws under. */
  author(): string;
  /** The server's copies after a change of this person's. */
  confirmed(markups: readonly SessionMarkup[]): void;
  notice(text: string, kind: "conflict" | "info"): void;
  /**
   * Somebody else has deleted what this person drew, which comes first, and the answers to it. Null where the server doesn't
   * tell who.
   */
  deleted(markups: readonly SessionMarkup[], by: string | null): void;
}

/** The session and this person, as the server sees them now. */
interface SessionView {
  readonly session: SessionFacts | null;
  readonly you: Attendee | null;
  readonly isOwner: boolean;
}

interface SessionParts {
  readonly documents: SharedDocuments;
  readonly changes: OwnChanges;
  readonly news: RemoteNews;
  readonly requests: ChangeRequests;
}

/** Somebody else's version holds, which the person is told of as an error. */
const CONFLICTS: readonly string[] = ["conflict", "deleted"];
export const ANSWERED = "Someone answered a markup that you deleted. It stays.";
const ANSWER_GONE = "An answer of yours was deleted together with the markup that it answered.";
/** Why the session's owner didn't do what they were asked for. */
const OWNER_SAYS: ReadonlyMap<string, string> = new Map([
  ["answered", ANSWERED],
  ["declined", "The session's owner didn't let you change that markup."],
]);
const CAME_ALONG = "What came with the drawing can be changed by the session's owner, and by people with full control.";
/** The server takes no such change, whatever others did. What was drawn stays on the person's own sheet. */
const NOT_TAKEN: readonly string[] = ["session-finished", "not-in-session", "unknown-document", "too-large"];

/** What becomes of this person's changes once the server, or the session's owner, has answered. */
export class ServerAnswers {
  readonly #documents: SharedDocuments;
  readonly #changes: OwnChanges;
  readonly #news: RemoteNews;
  readonly #requests: ChangeRequests;
  /** Drawings with answers of others that go with what they answer, once the server has deleted that. */
  readonly #deletingIn = new Set<string>();

  constructor(
    private readonly view: SessionView,
    { documents, changes, news, requests }: SessionParts,
    private readonly hooks: AnswerHooks,
  ) {
    this.#documents = documents;
    this.#changes = changes;
    this.#news = news;
    this.#requests = requests;
  }

  acknowledged({ rid, markup, removed }: AckMessage): void {
    const change = this.#changes.forget(rid);
    if (!change) {
      this.#changes.settled(rid); // a second answer, which may be old by now
      return;
    }
    const document = this.#documents.of(markup.docId);
    const { confirmed, waiting } = document;
    if (markup.owner === this.view.you?.id) document.learn(markup);
    else document.learnOfGone(markup);
    this.hooks.confirmed([markup, ...removed]);
    // Those that came meanwhile, as from another window of this person's, or that somebody else asked to delete.
    this.tellOfRemoved(removed.filter(({ id }) => !waiting.has(id) && confirmed.get(id)?.deleted === false));
    this.#changes.settle(rid, change);
    this.#settleRemoved(markup.docId, removed);
    this.#news.addFree(markup.docId, [markup]);
  }

  /** They went with another markup, whatever was done to them here. */
  #settleRemoved(docId: string, removed: readonly SessionMarkup[]): void {
    if (removed.length === 0) return;
    for (const markup of removed) this.#documents.of(markup.docId).learnOfGone(markup);
    const ids = removed.filter((markup) => markup.docId === docId).map(({ id }) => id);
    this.#news.add(docId, [], ids);
  }

  refused(refusal: RefusedMessage): void {
    const { rid, reason, current } = refusal;
    const change = this.#changes.forget(rid);
    if (!change) {
      this.#changes.settled(rid);
      return;
    }
    const wasThere = !change.isOffer && this.#mayBeThere(change.op);
    if (current) this.#documents.of(current.docId).learn(current);
    if (change.op.type === "status") {
      this.#documents.of(change.op.docId).returned.delete(change.op.id);
      this.#tellRefusal(reason, current);
      this.#changes.settled(rid);
      if (current) this.#news.addFree(current.docId, [current]);
      return;
    }
    const { op, next } = change;
    if (reason === "too-large" && this.#sendWithoutPicture(change, op)) return;
    const document = this.#documents.of(op.docId);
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
      this.#changes.settled(rid);
      if (copy) this.#news.addFree(op.docId, [copy]); // review states may be news
      return;
    }
    const further = this.#goingOnAfter(refusal, change, op, copy);
    if (further) this.#changes.settle(rid, further);
    else if (reason === "not-owner" && op.type === "delete" && this.#goesAlong(copy)) {
      this.#deletingIn.add(op.docId);
      this.#changes.settled(rid);
    } else {
      const isOwn = reason === "not-owner" && !change.isOffer && this.#isAuthorOf(copy);
      if (isOwn && !isOutdated(change, copy)) {
        this.#askOwner(change, op, copy!);
        return;
      }
      const isNews = newest.type === "delete" || !(known?.payload === newest.payload || isNobodys(change, newest));
      if ((next || !change.isOffer) && isNews) this.#tellRefusal(isOwn ? "conflict" : reason, copy);
      else if (reason === "deleted" && copy) this.#tellOfLoss(copy, newest, wasThere);
      if (copy && reason === "conflict") this.hooks.confirmed([copy]); // a later visit doesn't give the former one back
      this.#giveUp(change, newest, reason);
    }
  }

  /** A picture that came with the file needn't go through the server: the change is sent again without it. */
  #sendWithoutPicture(change: UnansweredChange, op: MarkupOp): boolean {
    if (op.type !== "put" || isInFile(op)) return false;
    const payload = change.isOffer ? inFilePayload(authorOf(op)) : this.#changedInFile(op);
    if (payload === null) return false;
    const smaller = { ...change, op: { ...op, payload } };
    this.#changes.track(smaller);
    this.#changes.send(smaller);
    return true;
  }

  #changedInFile(op: PutOp): string | null {
    try {
      return changedInFilePayload(op, this.hooks.inFile(op.docId, op.id));
    } catch (error) {
      console.warn(`The markup ${op.id} could not be made smaller for the session:`, error);
      return null;
    }
  }

  /**
   * It went while the person was away. What wasn't there in this visit they may have deleted themselves, at another computer:
   * then they are told only where the session's log tells of somebody else.
   */
  #tellOfLoss(copy: SessionMarkup, op: MarkupOp, wasThere: boolean): void {
    const { parentId, docId, owner } = copy;
    const { you, session } = this.view;
    if (parentId && !isThere(this.#documents.of(docId).confirmed.get(parentId))) {
      if (wasThere) this.tellOfRemoved([copy]);
    } else if (owner === you?.id && op.type === "put") {
      const [by = null, ...others] = session ? whoDeleted(copy, session, owner) : [];
      const deleter = others.length > 0 ? null : by;
      if (deleter) this.#documents.of(docId).takenBy.set(copy.id, deleter); // who may want it back
      if (wasThere || by !== null) this.hooks.deleted([{ ...copy, payload: op.payload }], deleter);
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
    const { confirmed, untold } = this.#documents.of(docId);
    return untold.has(id) || isThere(confirmed.get(id));
  }

  #tellRefusal(reason: string, copy: SessionMarkup | null | undefined): void {
    const isOwners = reason === "not-owner" && copy?.owner === this.view.session?.info.owner;
    const text = OWNER_SAYS.get(reason) ?? refusalText(reason);
    this.hooks.notice(isOwners ? `${text} ${CAME_ALONG}` : text, CONFLICTS.includes(reason) ? "conflict" : "info");
  }

  /** Not everything that was to be deleted was, or took its answers along. */
  showAnswersAgain(): void {
    for (const docId of this.#deletingIn) {
      const changes = [...this.#documents.of(docId).waiting.values()];
      if (changes.some(({ op, next }) => (next ?? op).type === "delete")) continue;
      this.#deletingIn.delete(docId);
      this.#news.addFree(docId, this.#documents.of(docId).live);
    }
  }

  /** The markup that this one answers is being deleted. */
  #goesAlong(copy: SessionMarkup | undefined): boolean {
    const change = copy?.parentId ? this.#documents.of(copy.docId).waiting.get(copy.parentId) : undefined;
    return (change?.next ?? change?.op)?.type === "delete";
  }

  #mayGive({ isOffer, base }: UnansweredChange): boolean {
    return !isOffer || base !== undefined || this.view.isOwner;
  }

  /** Shows the server's copy in place of a refused change; what nobody else has a copy of stays. */
  #giveUp({ rid, isOffer, next, base }: UnansweredChange, op: MarkupOp, reason: string): void {
    const { docId, id } = op;
    const copy = this.#documents.of(docId).confirmed.get(id);
    const isOnlyHere = !copy || (isThere(copy) && NOT_TAKEN.includes(reason));
    const staysHere = op.type === "put" && reason !== "deleted" && isOnlyHere;
    if (staysHere) {
      if (isOffer && !next) return;
      this.#changes.holdBack({ rid, op: { ...op, baseRev: base?.rev ?? 0 }, base });
      return;
    }
    this.#changes.settled(rid);
    const put = isThere(copy) ? [{ markup: copy, payloadChanged: true }] : [];
    this.#news.add(docId, put, isThere(copy) ? [] : [id]);
  }

  tellOfRemoved(removed: readonly SessionMarkup[]): void {
    const isOwn = (markup: SessionMarkup) =>
      markup.owner === this.view.you?.id && [null, this.hooks.author()].includes(authorOf(markup));
    if (removed.some(isOwn)) this.hooks.notice(ANSWER_GONE, "info");
  }

  heardOfRequest({ rid, stands, refusal }: HeardRequest): void {
    const change = this.#changes.get(rid);
    if (stands) {
      const isOutdated = change ? change.next !== null : this.#changes.isOwn(rid);
      if (isOutdated) this.#requests.withdraw(rid);
      return;
    }
    if (!change) return;
    const copy = this.#documents.of(change.op.docId).confirmed.get(change.op.id);
    const isSame = copy?.deleted === false && copy.payload === change.base?.payload;
    if (isSame && change.next) {
      this.#changes.forget(rid);
      this.#changes.settle(rid, change);
      return;
    }
    const isAnswered =
      change.op.type === "delete" &&
      this.#documents.of(change.op.docId).hasOthersAnswers(change.op.id, this.view.you?.id);
    const isNotTaken = refusal !== null && [...NOT_TAKEN, "no-permission"].includes(refusal);
    const why = isNotTaken ? refusal : isAnswered ? "answered" : "declined";
    this.refused({ t: "refused", rid, reason: copy?.deleted ? "deleted" : isSame ? why : "conflict", current: null });
  }

  /** The markup is this person's, though the server takes it for the session owner's. */
  #isAuthorOf(copy: SessionMarkup | undefined): boolean {
    const isOwners = copy?.deleted === false && copy.owner === this.view.session?.info.owner;
    return isOwners && authorOf(copy) === this.hooks.author();
  }

  /** The change stays on its way meanwhile. */
  #askOwner(change: UnansweredChange, op: MarkupOp, copy: SessionMarkup): void {
    this.#changes.track({ ...change, op: { ...op, baseRev: copy.rev }, base: copy });
    const others = [...this.#documents.of(op.docId).confirmed.values()];
    const answers = others.flatMap(({ id, parentId }) => (parentId === op.id ? id : []));
    this.#requests.ask(change.rid, op, copy, answers);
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

/** The person did nothing to it: it is as before, or has only followed other markups. */
function isNobodys({ base }: UnansweredChange, { id, payload }: PutOp): boolean {
  return base !== undefined && (base.payload === payload || hasOnlyFollowed(id, base.payload, payload));
}

/** The server knows nothing of the markup. */
function isLoss({ reason, current }: RefusedMessage): boolean {
  return reason === "unknown-markup" && !current;
}

function isThere(copy: SessionMarkup | undefined): copy is SessionMarkup {
  return copy !== undefined && !copy.deleted;
}

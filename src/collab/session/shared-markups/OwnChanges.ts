import { randomBelow } from "../../namesAndJoinCodes";
import { type ClientMessage, putOp } from "../protocol/sessionMessages";
import type { SessionMarkup } from "../protocol/sessionRecords";
import { type LocalMarkup, NO_REVISION, type SharedDocuments, type UnsharedMarkup } from "./SharedDocument";
import type { KeptChange, MarkupOp, UnansweredChange } from "./unansweredChange";

export interface ChangeHooks {
  /** Without a connection the message may be dropped: what matters is sent again after the next welcome. */
  send(message: ClientMessage): void;
  /** To be kept until `settled`, in place of what was kept under the same name. */
  keep(change: KeptChange): void;
  settled(rid: string): void;
}

/**
 * The changes of this person that the server hasn't taken yet, and how they go to it. Of each markup one change at most is on
 * its way, so that the next one can tell on which revision it was made.
 */
export class OwnChanges {
  /** By the name of the request, in the order in which they were first sent. */
  readonly #changes = new Map<string, UnansweredChange>();
  /** The names of this visit's requests begin with it. */
  readonly visit = Array.from({ length: 6 }, () => randomBelow(36).toString(36)).join("");
  #requestCount = 0;
  /** The server has told over this connection what it holds. */
  isWelcome = false;

  constructor(
    private readonly documents: SharedDocuments,
    private readonly hooks: ChangeHooks,
    /** Takes back what the session's owner was asked for in place of a change. */
    private readonly withdraw: (rid: string) => void,
  ) {}

  get all(): readonly UnansweredChange[] {
    return [...this.#changes.values()];
  }

  get(rid: string): UnansweredChange | undefined {
    return this.#changes.get(rid);
  }

  /** How many changes of the person's the server doesn't have. */
  get pending(): number {
    const changes = [...this.#changes.values()].map(({ isOffer, next }) => (isOffer ? 0 : 1) + (next ? 1 : 0));
    return changes.reduce((sum, count) => sum + count, this.unshared);
  }

  /** How many of them it has refused: they are on this person's own sheets alone. */
  get unshared(): number {
    return this.documents.all.reduce((sum, { unshared }) => sum + unshared.size, 0);
  }

  /** The server has answered everything, offers as well. */
  get isAnswered(): boolean {
    return this.#changes.size === 0;
  }

  /** Whether the request was made in this visit. */
  isOwn(rid: string): boolean {
    return rid.startsWith(`${this.visit}-`);
  }

  /** What is done to a markup whose last change is unanswered waits for that answer. */
  enqueue(op: MarkupOp, isOffer = false): void {
    const { waiting, unshared, confirmed } = this.documents.of(op.docId);
    const before = waiting.get(op.id);
    const refused = unshared.get(op.id);
    unshared.delete(op.id);
    // Nobody else ever saw a markup that the server refused: there is nothing to delete.
    const isUnknown = refused && !before && !confirmed.has(op.id);
    if (before) this.replace(before, op);
    else if (op.type === "put" || !isUnknown) this.begin(this.rebased(op, isOffer), isOffer);
    if (refused) this.settled(refused.rid);
  }

  /**
   * Says which revision the change was made on. To be asked at the moment of sending. Revision 0 brings back a markup that
   * was deleted, as undoing does. An offer must not, and what the server may have lost it may have got back from others by
   * now: both ask first.
   */
  rebased<Op extends MarkupOp>(op: Op, isOffer: boolean): Op {
    const { confirmed, untold } = this.documents.of(op.docId);
    const copy = confirmed.get(op.id);
    const isBase = copy && (op.type === "delete" || !copy.deleted);
    const isAsking = isBase ? untold.has(op.id) : isOffer;
    return { ...op, baseRev: isAsking ? NO_REVISION : isBase ? copy.rev : 0 };
  }

  /** The server's copy that the change is made on. */
  #baseOf({ docId, id, baseRev }: MarkupOp): SessionMarkup | undefined {
    const { confirmed, untold } = this.documents.of(docId);
    const copy = confirmed.get(id);
    return baseRev === (untold.has(id) ? NO_REVISION : copy?.rev) ? copy : undefined;
  }

  newRequest(): string {
    return `${this.visit}-${++this.#requestCount}`;
  }

  /** For a change that follows no other. */
  begin(op: UnansweredChange["op"], isOffer: boolean): void {
    const base = op.type === "status" ? undefined : this.#baseOf(op);
    const change = { rid: this.newRequest(), op, next: null, isOffer, base };
    this.track(change);
    if (!isOffer) this.hooks.keep(change);
    this.send(change);
  }

  /** What is done before the welcome goes out with it. Twice, a review state would stand there twice. */
  send({ rid, op }: UnansweredChange): void {
    if (this.isWelcome) this.hooks.send({ t: "op", rid, op });
  }

  /** Has `next` follow a change, in place of what was to follow it. */
  replace(change: UnansweredChange, next: MarkupOp): void {
    const changed = { ...change, next };
    this.track(changed);
    this.hooks.keep(changed);
    this.withdraw(change.rid);
  }

  /** Notes a change as unanswered, or what has become of it. */
  track(change: UnansweredChange): void {
    const { rid, op } = change;
    this.#changes.set(rid, change);
    if (op.type !== "status") this.documents.of(op.docId).waiting.set(op.id, change);
  }

  /** The next visit needn't know of it. */
  settled(rid: string): void {
    this.hooks.settled(rid);
    this.withdraw(rid);
  }

  /** It is answered: gives what it was, and null when that had come before. */
  forget(rid: string): UnansweredChange | null {
    const change = this.#changes.get(rid) ?? null;
    this.#changes.delete(rid);
    if (change && change.op.type !== "status") this.documents.of(change.op.docId).waiting.delete(change.op.id);
    return change;
  }

  /** What waited for the answer goes out now. It is kept before the change that it follows is let go of. */
  settle(rid: string, change: UnansweredChange): void {
    if (change.next) this.enqueue(change.next);
    this.settled(rid);
  }

  /** For what the server can't take now. It is on this person's own sheet alone, and is tried again. */
  holdBack(markup: UnsharedMarkup): void {
    this.documents.of(markup.op.docId).unshared.set(markup.op.id, markup);
    this.hooks.keep({ ...markup, next: null });
  }

  /** Tries once more what the server could not take. */
  shareRest(): void {
    for (const { unshared } of this.documents.all) {
      for (const { rid, op } of [...unshared.values()]) {
        unshared.delete(op.id);
        this.begin(op, false); // on the revision of then: others may have changed it since
        this.settled(rid);
      }
    }
  }

  /**
   * Keeps for the next visit what the others don't get yet: markups with what somebody is typing about them, and hidden ones.
   * Those of before that aren't among them are let go.
   */
  keepForLater(docId: string, markups: readonly (LocalMarkup & Pick<KeptChange, "isHidden">)[]): void {
    const { typed } = this.documents.of(docId);
    for (const { isHidden, ...markup } of markups) {
      const { id, payload } = markup;
      const op = this.rebased(putOp({ docId, ...markup }), false);
      const before = typed.get(id);
      const isKept = before?.op.payload === payload && before.isHidden === isHidden;
      if (isKept && before.op.baseRev === op.baseRev) continue;
      const kept = { rid: before?.rid ?? this.newRequest(), op, base: this.#baseOf(op), isHidden };
      typed.set(id, kept);
      this.hooks.keep({ ...kept, next: null });
    }
    for (const [id, { rid }] of typed) {
      if (markups.some((markup) => markup.id === id)) continue;
      typed.delete(id);
      this.settled(rid);
    }
  }
}

import { type MarkupMessage, putOp } from "../protocol/sessionMessages";
import type { Attendee, SessionMarkup, SessionStatus } from "../protocol/sessionRecords";
import { askedBack, type ChangeRequests } from "./ChangeRequests";
import type { OwnChanges } from "./OwnChanges";
import type { SharedDocument, SharedDocuments } from "./SharedDocument";
import { isAllowed, type SessionFacts } from "./sessionFacts";
import type { MarkupOp } from "./unansweredChange";

/** The session and this person, as the server sees them now. */
interface SessionView {
  readonly session: SessionFacts | null;
  readonly you: Attendee | null;
  readonly takesChanges: boolean;
}

/** A computer that sleeps can pass for one where somebody sits: after so many milliseconds its person counts as away. */
export const PATIENCE_MS = 5000;

/**
 * A server takes a markup that was deleted and comes back for a new one: without its review states, and with whoever brought
 * it back as its owner. So everybody's page gives back by itself what its person had drawn, answered and decided. For those who
 * aren't there others do.
 */
export class ReturnedMarkups {
  constructor(
    private readonly view: SessionView,
    private readonly documents: SharedDocuments,
    private readonly changes: OwnChanges,
    private readonly requests: ChangeRequests,
  ) {}

  /** Whether that change would give back a markup whose owner does so. It stays on the sheet until then. */
  leavesToOwner(op: MarkupOp): boolean {
    const { confirmed, gone, waiting } = this.documents.of(op.docId);
    const former = gone.has(op.id) ? confirmed.get(op.id) : undefined;
    if (op.type === "delete" || !former || waiting.has(op.id) || !this.#isOthers(former)) return false;
    gone.set(op.id, Date.now());
    // Answers come back with what they answer.
    if (!confirmed.get(former.parentId ?? "")?.deleted) this.requests.askBack(former);
    this.changes.holdBack({ rid: this.changes.newRequest(), op: putOp(former) });
    return true;
  }

  /** Somebody wants back what they deleted of this person's. Gives whether it comes. */
  bringBackFor({ markup: request, by }: MarkupMessage): boolean {
    const id = request.deleted ? null : askedBack(request);
    const { confirmed, takenBy } = this.documents.of(request.docId);
    const copy = id === null || takenBy.get(id) !== by ? undefined : confirmed.get(id);
    if (copy) this.changes.enqueue(putOp(copy));
    return copy !== undefined;
  }

  /** To be told before the drawing's copies are. */
  hear({ markup, by }: MarkupMessage): void {
    const { docId, id, deleted } = markup;
    const { gone, confirmed, unshared } = this.documents.of(docId);
    if (deleted) return;
    const held = gone.has(id) ? unshared.get(id) : undefined;
    if (held) {
      unshared.delete(id); // its owner gave it back
      this.changes.settled(held.rid);
    }
    if (by !== this.view.you?.id) return;
    // Another window of this person's brought it back, and the answers that were theirs.
    for (const answerId of gone.keys()) {
      const answer = confirmed.get(answerId);
      if (answer?.parentId === id && answer.owner === by) gone.delete(answerId);
    }
  }

  /** Somebody else has yet to give something back. */
  get isWaiting(): boolean {
    return this.documents.all.some(({ docId, returned, gone, unshared }) => {
      const isLeft = unshared.size > 0 && [...gone.keys()].some((id) => unshared.has(id));
      return isLeft || [...returned.keys()].some((id) => !this.#isGiving(docId, id));
    });
  }

  /** To be called after every change that the server tells of. Gives the drawings in which this person gave answers back. */
  giveBack(): ReadonlySet<string> {
    const answeredIn = new Set<string>();
    if (!this.view.takesChanges) return answeredIn;
    for (const document of this.documents.all) {
      const { docId, gone, confirmed, unshared } = document;
      for (const [id, since] of gone) {
        const answer = confirmed.get(id);
        if (!answer) continue;
        const isBack = document.returned.has(answer.parentId ?? "");
        const isOwn = isBack && answer.owner === this.view.you?.id && !document.waiting.has(id);
        const isLeft = unshared.has(id) && (isLongAgo(since) || !this.#isOthers(answer));
        if (!isOwn && !isLeft) continue;
        gone.delete(id);
        this.changes.enqueue(putOp(answer));
        answeredIn.add(docId);
      }
      for (const id of document.returned.keys()) this.#giveStatusBack(document, id);
    }
    return answeredIn;
  }

  /** One after the other, each after those before it: the last one counts. */
  #giveStatusBack({ docId, confirmed, returned }: SharedDocument, id: string): void {
    const { at, statuses } = returned.get(id)!;
    const copy = confirmed.get(id);
    const next = copy && !copy.deleted ? nextStatus(statuses, copy.statuses) : null;
    const people = next && copy ? [next.author, copy.owner, this.view.session?.info.owner] : [];
    const giver = people.slice(isLongAgo(at) ? 1 : 0).find((person) => this.#isHere(person));
    if (!next || giver === undefined) {
      returned.delete(id);
      return;
    }
    if (giver !== this.view.you?.id || this.#isGiving(docId, id)) return;
    this.changes.begin({ type: "status", docId, id, model: next.model, value: next.value }, false);
  }

  /** A review state of this person's is on its way to the markup. */
  #isGiving(docId: string, id: string): boolean {
    return this.changes.all.some(({ op }) => op.type === "status" && op.docId === docId && op.id === id);
  }

  /** The markup is somebody else's, who is there. */
  #isOthers({ owner }: SessionMarkup): boolean {
    return owner !== this.view.you?.id && this.#isHere(owner);
  }

  #isHere(person: string | undefined): boolean {
    const { session } = this.view;
    const attendee = session?.attendees.find(({ id }) => id === person);
    return attendee?.online === true && isAllowed(attendee, "markup", session);
  }
}

function isLongAgo(time: number): boolean {
  return Date.now() - time >= PATIENCE_MS;
}

/** The first of the former states that isn't there again; null once all are, or somebody has given another one. */
function nextStatus(former: readonly SessionStatus[], now: readonly SessionStatus[]): SessionStatus | null {
  let place = 0;
  const isAt = ({ model, value }: SessionStatus, other: number) =>
    former[other]?.model === model && former[other]?.value === value;
  for (const status of now) {
    if (isAt(status, place)) place++;
    else if (!isAt(status, place - 1)) return null; // a second window may have given the same
  }
  return former[place] ?? null;
}

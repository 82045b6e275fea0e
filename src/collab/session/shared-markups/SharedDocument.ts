import { readPdfDate } from "@quorvel/annotations/xfdf/reader/dates";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { type PutOp, putOp } from "../protocol/sessionMessages";
import type { SessionMarkup, SessionStatus } from "../protocol/sessionRecords";
import { hasOnlyFollowed } from "./following";
import { isInFile } from "./inFile";
import type { KeptChange, MarkupOp, UnansweredChange } from "./unansweredChange";

/** A markup of the drawing as it is sent. */
export interface LocalMarkup {
  readonly id: string;
  readonly page: PageNumber;
  readonly parentId: string | null;
  readonly payload: string;
}

/** What stands on the sheet because the server told of it; a null payload for what was taken away. */
export interface AppliedMarkup {
  readonly id: string;
  readonly payload: string | null;
  /** The server's own text. The sheet's can differ from it, as in the label of a measurement. */
  readonly told: string;
}

export interface SharedSheetFacts {
  /** Whose legends this page keeps up to date with the server; null for a person who may change nothing. */
  readonly person?: string | null;
  /** The person deleted the markup. What is gone for other reasons, as with its page, stays with the others. */
  readonly isDeleted: (id: string) => boolean;
  /** Markups that the file brought along, without those that the person deleted at any time. */
  readonly fileIds: ReadonlySet<string>;
}

/** A markup that is kept for the next visit, and not on its way to the server. */
export interface UnsharedMarkup extends Pick<KeptChange, "isHidden"> {
  /** The request that was refused, or that would send it: the markup is kept under its name. */
  readonly rid: string;
  readonly op: PutOp;
  /** The server's copy that it was made on. */
  readonly base?: SessionMarkup | undefined;
}

/** No markup has so many revisions: what is made on this one is refused, and the refusal tells what the server has. */
export const NO_REVISION = 2 ** 31 - 1;

/** One drawing of a session. All maps are by the markups' ids. */
export class SharedDocument {
  /** The server's latest copies, deleted ones included. */
  readonly confirmed = new Map<string, SessionMarkup>();
  /** The ids of those that it has stopped telling of. */
  readonly untold = new Set<string>();
  /** What was last sent from the sheet, or put there. */
  readonly seen = new Map<string, { readonly payload: string; readonly told: string }>();
  readonly waiting = new Map<string, UnansweredChange>();
  /** The server can't take them. They stay on the sheet, and are sent again after the next welcome. */
  readonly unshared = new Map<string, UnsharedMarkup>();
  /** With what the person is typing about them. */
  readonly typed = new Map<string, UnsharedMarkup>();
  /** What an earlier visit left on hidden layers, until it is on the sheets again. */
  readonly leftHidden = new Map<string, UnsharedMarkup>();
  /** As the server told of them once, and no longer does. Whoever has to give them back may be gone. */
  readonly missing = new Map<string, SessionMarkup>();
  /**
   * What this person deleted of others', and answers that went with what they answered, with the time since when they are left
   * to their owners to bring back.
   */
  readonly gone = new Map<string, number>();
  /** This person's markups that somebody else deleted, with who did. */
  readonly takenBy = new Map<string, string>();
  /** Markups that were deleted and came back, with the review states that they had. */
  readonly returned = new Map<string, { readonly at: number; readonly statuses: readonly SessionStatus[] }>();

  constructor(readonly docId: string) {}

  /** The server's copies, without deleted ones. */
  get live(): readonly SessionMarkup[] {
    return [...this.confirmed.values()].filter(({ deleted }) => !deleted);
  }

  /** Whether anybody but this person has answered a markup. */
  hasOthersAnswers(id: string, person: string | undefined): boolean {
    return this.live.some(({ parentId, owner }) => parentId === id && owner !== person);
  }

  keepUntold(markup: SessionMarkup, isGone: boolean): void {
    this.confirmed.set(markup.id, { ...markup, deleted: markup.deleted || isGone });
    this.untold.add(markup.id);
  }

  /** What the server calls deleted wasn't lost. */
  learn(markup: SessionMarkup): void {
    const { id, deleted } = markup;
    const former = this.confirmed.get(id);
    const { statuses } = this.returned.get(id) ?? former ?? markup;
    const isBack = former?.deleted === true && !deleted;
    if (isBack) this.returned.set(id, { at: Date.now(), statuses });
    if (deleted) this.returned.delete(id);
    if (!deleted) {
      this.gone.delete(id);
      this.takenBy.delete(id);
    }
    this.confirmed.set(id, deleted && statuses.length > markup.statuses.length ? { ...markup, statuses } : markup);
    this.untold.delete(id);
    if (deleted) this.missing.delete(id);
  }

  /** As `learn`, for others' markups that this person has changed, and for what went with another one. */
  learnOfGone(markup: SessionMarkup): void {
    this.learn(markup);
    if (markup.deleted) this.gone.set(markup.id, 0);
  }

  /** What has to be sent since the last call, each with whether it is only an offer. */
  changesTo(
    markups: readonly LocalMarkup[],
    { isDeleted, fileIds, person = null }: SharedSheetFacts,
  ): { op: MarkupOp; isOffer: boolean }[] {
    const changes: { op: MarkupOp; isOffer: boolean }[] = [];
    const { docId } = this;
    const present = new Set<string>();
    for (const markup of markups) {
      const { id, payload } = markup;
      present.add(id);
      const before = this.seen.get(id);
      if (before?.payload === payload) continue;
      this.seen.set(id, { payload, told: payload });
      if (before && withoutDate(before.payload) === withoutDate(payload)) continue;
      const confirmed = this.confirmed.get(id);
      const follows = before !== undefined && hasOnlyFollowed(id, before.payload, payload);
      if (follows && confirmed && confirmed.owner !== person) continue;
      // What the server refused is only here, and an offer isn't kept for the next visit.
      const isOffer = follows ? !this.unshared.has(id) : !before && fileIds.has(id);
      const isKnown =
        confirmed?.deleted === false && (confirmed.payload === payload || (isOffer && isInFile(confirmed)));
      if (isKnown && !this.waiting.has(id)) continue;
      changes.push({ op: putOp({ docId, ...markup }), isOffer });
    }
    for (const id of [...this.seen.keys()].filter((seen) => !present.has(seen) && isDeleted(seen))) {
      this.seen.delete(id);
      const confirmed = this.confirmed.get(id);
      const isKnown = (confirmed && !confirmed.deleted) || this.waiting.has(id) || this.unshared.has(id);
      if (isKnown) changes.push({ op: { type: "delete", docId, id, baseRev: 0 }, isOffer: false });
    }
    return changes;
  }

  /**
   * Takes the server's copies in place of those of before. What it no longer tells of was deleted meanwhile, or the server
   * has lost it. Of the person's own markups that is asked, by sending those that are given once more. A server that was
   * restarted with an older state has older revisions: it gets the newer ones back from whoever `mayRestore` a markup of that
   * owner. Null for a person who may change nothing.
   */
  takeCopies(
    markups: readonly SessionMarkup[],
    person: string | null,
    mayRestore: (owner: string) => boolean,
  ): PutOp[] {
    const before = [...this.confirmed.values()];
    this.confirmed.clear();
    this.untold.clear();
    for (const markup of markups) this.confirmed.set(markup.id, markup);
    return before.flatMap((markup): PutOp[] => {
      const { id, owner, deleted } = markup;
      const told = this.confirmed.get(id);
      const isLost = !deleted && (!told || isOlder(told, markup));
      const mayAsk = told ? mayRestore(told.owner) : owner === person;
      const isAsked = isLost && mayAsk && person !== null && !this.waiting.has(id);
      const isDeletedOwn = !deleted && told?.deleted && owner === person; // who did it is found out by asking
      if ((isLost && !mayAsk) || isDeletedOwn) this.missing.set(id, markup);
      if (!told) this.keepUntold(markup, !isAsked);
      const payload = this.seen.get(id)?.payload ?? markup.payload; // the drawing needn't be open
      return isAsked ? [putOp({ ...markup, payload })] : [];
    });
  }

  noteApplied(applied: readonly AppliedMarkup[]): void {
    for (const { id, payload, told } of applied) {
      if (payload === null) this.seen.delete(id);
      else this.seen.set(id, { payload, told });
    }
  }

  /** The markup as it has to be on the sheet: the person's own changes count before the server's copy. */
  standing(id: string): SessionMarkup | null {
    const confirmed = this.confirmed.get(id) ?? null;
    const change = this.waiting.get(id);
    const op = change?.next ?? change?.op ?? this.unshared.get(id)?.op;
    if (op?.type === "delete") return null;
    if (op?.type !== "put") return confirmed?.deleted ? null : confirmed;
    const { docId, page, parentId, payload } = op;
    const { rev, owner, statuses } = confirmed ?? { rev: 0, owner: "", statuses: [] };
    return { docId, id, page, parentId, payload, rev, owner, statuses, deleted: false };
  }

  /** The sheet shows another content than this markup has. */
  differsFromSheet({ id, payload }: SessionMarkup): boolean {
    const seen = this.seen.get(id);
    return seen?.payload !== payload && seen?.told !== payload;
  }

  knownIds(): Set<string> {
    return new Set([...this.confirmed.keys(), ...this.waiting.keys(), ...this.unshared.keys()]);
  }
}

/** The drawings of a session. Each is there from the first question about it. */
export class SharedDocuments {
  readonly #documents = new Map<string, SharedDocument>();

  get all(): readonly SharedDocument[] {
    return [...this.#documents.values()];
  }

  of(docId: string): SharedDocument {
    const document = this.#documents.get(docId) ?? new SharedDocument(docId);
    this.#documents.set(docId, document);
    return document;
  }
}

/**
 * Whether the server has gone back to a version before this one. Its revisions count anew for markups that it had lost: what
 * is newer by its date was drawn since.
 */
export function isOlder(told: SessionMarkup, known: SessionMarkup): boolean {
  if (told.deleted || told.rev > known.rev || told.payload === known.payload) return false;
  const later = dateIn(known.payload) - dateIn(told.payload);
  return told.rev < known.rev ? later >= 0 : later > 0;
}

function dateIn(payload: string): number {
  return readPdfDate(/ date="([^"]*)"/.exec(payload)?.[1]) ?? 0;
}

/** A review state changes the date of its markup. It is sent by itself, also by people who may not change the markup. */
function withoutDate(payload: string): string {
  return payload.replace(/ date="[^"]*"/, "");
}

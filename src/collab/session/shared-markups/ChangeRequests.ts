import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { localName, makeJsonElement, textOf } from "@quorvel/core/guardedXml";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { shortHash } from "../../shared-folder/shortHash";
import { readMarkup } from "../protocol/readRecords";
import { type ClientMessage, putOp, type ServerMessage } from "../protocol/sessionMessages";
import type { SessionMarkup } from "../protocol/sessionRecords";
import { authorIn } from "./inFile";
import type { MarkupOp } from "./unansweredChange";

/** Somebody who changes what came with a drawing, and the author whose name stands on it. */
export interface Claim {
  /** An attendee's id. */
  readonly person: string;
  readonly author: string;
}

interface RequestedChange {
  readonly op: MarkupOp;
  /** Of the text that the markup had before the change. */
  readonly formerHash: string;
  /** The ids of the answers that the person knew of: a deletion takes them along. */
  readonly answers: ReadonlySet<unknown>;
}

/** The session as its owner's page has it. */
interface OwnersView {
  /** Null for what isn't the owner's to the server either: nobody but its own sender changes that. */
  copyOf(op: MarkupOp): SessionMarkup | null;
  /** The ids of the answers to that markup. */
  answersTo(op: MarkupOp): readonly string[];
  /** That person still takes part in the session. */
  isIn(person: string): boolean;
  /** A change of that markup is on its way. */
  isBusy(op: MarkupOp): boolean;
  /** Whether the person is that author; null until the owner has said so. */
  isAuthor(claim: Claim): boolean | null;
  change(op: MarkupOp): void;
}

/** What became of a request. */
export interface HeardRequest {
  /** The name of the change that this person asked for; empty for somebody else's. */
  readonly rid: string;
  readonly stands: boolean;
  /** Why the server didn't do what was asked of it. */
  readonly refusal: string | null;
}

const ELEMENT = "quorvel-change";
const PREFIX = `${ELEMENT}-`;
const END = "/end";

export function isChangeRequest({ id }: Pick<SessionMarkup, "id">): boolean {
  return id.startsWith(PREFIX);
}

/**
 * To a server, the markups that came with a drawing are the session owner's, who offered them: it takes no change of their
 * authors. So an author's page puts a request into the session, and the owner's page makes the change and takes the request
 * away. A request is a markup whose text holds a change in place of a markup, so that pages show nothing of it. Whoever sent
 * it is known from the server, and not by a name that anybody can type.
 */
export class ChangeRequests {
  /** By their senders and ids: nobody else's can take the place of one. */
  readonly #standing = new Map<string, SessionMarkup>();
  /** What this person asked for: markups with their texts, or without one where they were to be deleted. */
  readonly #asked = new Set<string>();
  /** The answers that a person knew of when they first asked, by the change's name. */
  readonly #answers = new Map<string, readonly string[]>();
  /** Those that the server was asked to fulfil. It may refuse. */
  readonly #tried = new Set<string>();
  /** The owner has yet to say whether they are true. */
  claims: readonly Claim[] = [];

  constructor(
    private readonly send: (message: ClientMessage) => void,
    /** This person as the server sees them. */
    private readonly me: () => string,
  ) {}

  /** Takes the server's requests in place of those of before, and gives the other markups. */
  takeFrom(markups: readonly SessionMarkup[]): readonly SessionMarkup[] {
    this.#standing.clear();
    for (const markup of markups) this.#note(markup);
    return markups.filter((markup) => !isChangeRequest(markup));
  }

  /** Null for a message that is about something else. */
  hear(message: ServerMessage): HeardRequest | null {
    if (message.t === "refused") {
      const id = message.rid.replace(END, "");
      if (!isChangeRequest({ id })) return null;
      const rid = id.slice(PREFIX.length);
      this.#standing.delete(this.#ownKey(rid));
      if (message.current) this.#note(message.current);
      return { rid, stands: this.stands(rid), refusal: message.reason };
    }
    if (message.t !== "ack" && message.t !== "markup") return null;
    const { markup, removed } = message;
    for (const one of [markup, ...removed]) this.#note(one);
    if (!isChangeRequest(markup)) return null;
    const rid = markup.owner === this.me() ? markup.id.slice(PREFIX.length) : "";
    return { rid, stands: !markup.deleted, refusal: null };
  }

  #note(markup: SessionMarkup): void {
    if (!isChangeRequest(markup)) return;
    if (markup.deleted) this.#standing.delete(keyOf(markup));
    else this.#standing.set(keyOf(markup), markup);
  }

  #ownKey(rid: string): string {
    return keyOf({ owner: this.me(), id: PREFIX + rid });
  }

  /** This person's request for that change is in the session. */
  stands(rid: string): boolean {
    return this.#standing.has(this.#ownKey(rid));
  }

  /** The change was made on this copy of the server's, which had these answers. */
  ask(rid: string, op: MarkupOp, { docId, page, payload }: SessionMarkup, answersNow: readonly string[]): void {
    const answers = this.#answers.get(rid) ?? answersNow;
    this.#answers.set(rid, answers);
    this.#asked.add(stateText(op, op.type === "put" ? shortHash(op.payload) : null));
    if (this.stands(rid)) return;
    const id = PREFIX + rid;
    const asked = makeJsonElement(ELEMENT, { ...op, formerHash: shortHash(payload), answers });
    const request = { docId, id, page, parentId: null, payload: writeXfdf([], { other: [asked] }) };
    this.send({ t: "op", rid: id, op: putOp(request) });
  }

  /**
   * Asks whoever drew a markup to bring it back, which this person has deleted: by anybody else it would be theirs from then
   * on. The session's owner takes this request away as any other that can't be met.
   */
  askBack({ docId, id: markup, page, rev }: SessionMarkup): void {
    const id = `${PREFIX}${shortHash(markup)}-${rev}`;
    const payload = writeXfdf([], { other: [makeJsonElement(ELEMENT, { back: markup })] });
    this.send({ t: "op", rid: id, op: putOp({ docId, id, page, parentId: null, payload }) });
  }

  /** The server's copy is what this person asked for, and not what somebody else made of it. */
  isAsAsked(copy: SessionMarkup): boolean {
    return this.#asked.size > 0 && this.#asked.has(stateText(copy, copy.deleted ? null : hashOf(copy)));
  }

  /** Takes the request for a change back, if there is one. */
  withdraw(rid: string): void {
    const request = this.#standing.get(this.#ownKey(rid));
    if (request) this.#end(request);
  }

  #end(request: SessionMarkup): void {
    const { docId, id, rev } = request;
    this.#standing.delete(keyOf(request));
    this.send({ t: "op", rid: id + END, op: { type: "delete", docId, id, baseRev: rev } });
  }

  /** To be called on the owner's page: makes the changes that it can, and ends the requests that are done or can't be met. */
  fulfil({ copyOf, answersTo, isIn, isBusy, isAuthor, change }: OwnersView): void {
    const claims = new Map<string, Claim>();
    for (const request of [...this.#standing.values()]) {
      const asked = readRequest(request);
      if (asked && isBusy(asked.op)) continue;
      const isNew = asked && !this.#tried.has(keyOf(request)) && isIn(request.owner);
      const author = isNew ? authorToClaim(asked, copyOf(asked.op)) : null;
      const knowsAll = asked?.op.type === "put" || (asked && answersTo(asked.op).every((id) => asked.answers.has(id)));
      if (!asked || author === null || !knowsAll) {
        this.#end(request);
        continue;
      }
      const claim = { person: request.owner, author };
      const answer = isAuthor(claim);
      if (answer === null) claims.set(JSON.stringify([claim.person, author]), claim);
      else if (answer) {
        this.#tried.add(keyOf(request));
        change(asked.op);
      } else this.#end(request);
    }
    this.claims = [...claims.values()];
  }
}

function keyOf({ owner, id }: Pick<SessionMarkup, "owner" | "id">): string {
  return `${id} ${owner}`;
}

function stateText({ docId, id }: Pick<SessionMarkup, "docId" | "id">, hash: string | null): string {
  return JSON.stringify([docId, id, hash]);
}

/** Null when the change can't be made: the markup is another one by now, or would be somebody else's. */
function authorToClaim({ op, formerHash }: RequestedChange, copy: SessionMarkup | null): string | null {
  if (!copy || copy.deleted || hashOf(copy) !== formerHash) return null;
  const author = authorOf(copy);
  return op.type === "delete" || authorOf(op) === author ? author : null;
}

/** Thousands of requests can wait for the owner, and are looked at with every message: each record is read once. */
function readOnce<Source extends object, Result>(read: (source: Source) => Result): (source: Source) => Result {
  const results = new WeakMap<Source, { readonly result: Result }>();
  return (source) => {
    const known = results.get(source) ?? { result: read(source) };
    results.set(source, known);
    return known.result;
  };
}

/** Null for what can't be read, and for what nobody has signed. */
export const authorOf = readOnce((markup: Pick<SessionMarkup, "id" | "payload">): string | null => {
  try {
    return authorIn(markup);
  } catch {
    return null;
  }
});

const hashOf = readOnce(({ payload }: SessionMarkup) => shortHash(payload));
const readRequest = readOnce(readChange);

/** The id of the markup that a request wants back; null for all others. */
export function askedBack(request: SessionMarkup): string | null {
  try {
    const fields = fieldsOf(request);
    return isPlainObject(fields) && typeof fields.back === "string" ? fields.back : null;
  } catch {
    return null;
  }
}

/** Fails for what can't be read. */
function fieldsOf({ payload }: SessionMarkup): unknown {
  const element = readXfdf(payload).other.find(({ name }) => localName(name) === ELEMENT);
  return element && parseJson(textOf(element));
}

function readChange(request: SessionMarkup): RequestedChange | null {
  const { docId } = request;
  try {
    const fields = fieldsOf(request);
    const markup = isPlainObject(fields) ? readMarkup({ ...fields, docId }) : null;
    if (!isPlainObject(fields) || !markup || isChangeRequest(markup)) return null;
    const op: MarkupOp =
      fields.type === "delete" ? { type: "delete", docId, id: markup.id, baseRev: 0 } : putOp(markup);
    const { formerHash, answers } = fields;
    return { op, formerHash: String(formerHash), answers: new Set(Array.isArray(answers) ? answers : []) };
  } catch {
    return null;
  }
}

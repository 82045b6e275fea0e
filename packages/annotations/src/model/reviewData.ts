import { isPlainObject } from "@quorvel/core/plainObject";
import { MARKUP_DATA_KEYS } from "./dataKeys";
import { type Annotation, type MarkupData, type PlainValue, REVIEW_STATUSES, type ReviewStatus } from "./markupRecord";

/**
 * A markup's review data stands in its `data` map and comes from files, other viewers and live sessions. The readers
 * here never fail: what is too long is cut, what is unusable gives a default.
 */

/** Lengths in UTF-16 units, counts in entries. */
export const MARKUP_LIMITS = {
  author: 120,
  date: 40,
  layer: 60,
  /** All text of a formatted comment together. */
  comment: 4000,
  /** Status changes of one markup. */
  history: 200,
  scaleLabel: 80,
} as const;

/** Up to 5 decimal places, from 8 to 64 fraction denominators, below 1 rounding steps. */
export const PRECISION_CHOICES: readonly number[] = [0, 1, 2, 3, 4, 5, 8, 16, 32, 64, 0.1, 0.01, 0.001, 0.0001];

const DEFAULT_PRECISION = 2;
export const DEFAULT_LAYER = "Markups";

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to take out.
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g;

export function replaceControlCharacters(text: string, replacement: string, kept = ""): string {
  return text.replace(CONTROL_CHARACTERS, (character) => (kept.includes(character) ? character : replacement));
}

/** The text without control characters, cut to a length; with line breaks its tabs stay too. */
export function cleanReviewText(text: string, maxLength: number, keepLineBreaks = false): string {
  return replaceControlCharacters(text, "", keepLineBreaks ? "\t\n" : "").slice(0, maxLength);
}

function isReviewStatus(value: unknown): value is ReviewStatus {
  return REVIEW_STATUSES.some((status) => status === value);
}

export function readReviewStatus(value: unknown): ReviewStatus {
  return isReviewStatus(value) ? value : "open";
}

export function readLayerName(value: unknown): string {
  const name = typeof value === "string" ? cleanReviewText(value, MARKUP_LIMITS.layer).trim() : "";
  return name || DEFAULT_LAYER;
}

/** Of any length, like the texts of other markups: what isn't read is lost with the next edit. */
export function readComment(value: unknown): string {
  return typeof value === "string" ? cleanReviewText(value, value.length, true) : "";
}

export function readPrecision(value: unknown): number {
  return typeof value === "number" && PRECISION_CHOICES.includes(value) ? value : DEFAULT_PRECISION;
}

export function readFlag(value: unknown): boolean {
  return value === true;
}

export interface StatusChange {
  readonly status: ReviewStatus;
  readonly author: string;
  /** As its writer gave it. */
  readonly date: string;
}

export interface StatusHistoryEntry extends StatusChange {
  /** Set on changes that this run of the page did not record itself; never stored. */
  readonly imported?: true;
}

/** The status changes of a markup, oldest first; `isOwn` knows those that this run of the page recorded. */
export function readStatusHistory(
  value: unknown,
  isOwn: (change: StatusChange) => boolean = () => false,
): StatusHistoryEntry[] {
  if (!Array.isArray(value)) return [];
  return value.slice(0, MARKUP_LIMITS.history).flatMap((entry: unknown): StatusHistoryEntry[] => {
    const change = readStatusChange(entry);
    if (!change) return [];
    return [isOwn(change) ? change : { ...change, imported: true }];
  });
}

function readStatusChange(entry: unknown): StatusChange | null {
  if (!isPlainObject(entry)) return null;
  const { status, author, date } = entry;
  if (!isReviewStatus(status) || typeof author !== "string" || typeof date !== "string") return null;
  return {
    status,
    author: cleanReviewText(author, MARKUP_LIMITS.author),
    date: cleanReviewText(date, MARKUP_LIMITS.date),
  };
}

/** What somebody decided about a markup, as its file tells it. */
export interface ReviewDecision {
  readonly status: ReviewStatus;
  readonly author: string;
  /** Null where it isn't told. Files know no parts of a second. */
  readonly date: number | null;
}

/** The oldest first. Those without a date come before all others. */
export function byDecisionDate(a: ReviewDecision, b: ReviewDecision): number {
  return (a.date ?? 0) - (b.date ?? 0);
}

/**
 * Who gave a markup its status, and when; its own author where nobody was noted. Null for one about which nobody has
 * decided anything.
 */
export function decisionOn({ data, author, modifiedAt }: Annotation, status: ReviewStatus): ReviewDecision | null {
  const change = lastChange(data);
  if (change?.status === status) return decisionOf(change);
  return status === "open" ? null : { status, author: author ?? "", date: modifiedAt };
}

/** The last decision of each person about a markup, the newest at the end; none while all of them left it open. */
export function decisionsOn(markup: Annotation): ReviewDecision[] {
  const newest = decisionOn(markup, readReviewStatus(markup.data[MARKUP_DATA_KEYS.status]));
  if (!newest) return [];
  const decisions = lastOfEach([...decisionsIn(markup.data), newest]);
  return decisions.some(({ status }) => status !== "open") ? decisions : [];
}

/** The last decision of each person, in the order in which they were made. */
export function lastOfEach(decisions: readonly ReviewDecision[]): ReviewDecision[] {
  const byPerson = new Map<string, ReviewDecision>();
  for (const decision of decisions) {
    byPerson.delete(decision.author);
    byPerson.set(decision.author, decision);
  }
  return [...byPerson.values()];
}

/** All that people decided about a markup, the oldest first. */
export function decisionsIn(data: MarkupData): ReviewDecision[] {
  return readStatusHistory(data[MARKUP_DATA_KEYS.history]).map(decisionOf);
}

/** Whether a markup has its date from somebody's decision about it. */
export function isDatedByDecision({ data, modifiedAt }: Annotation): boolean {
  const decided = decisionsIn(data).at(-1)?.date;
  return typeof decided === "number" && Math.abs(decided - (modifiedAt ?? 0)) < 1000; // files know whole seconds
}

/** The data of a markup with all that its file tells of decisions about it, the oldest first. */
export function withDecisions(data: MarkupData, told: readonly ReviewDecision[]): MarkupData {
  const newest = told.at(-1);
  const decided = newest ? withDecision(data, newest) : data;
  const changes = readStatusHistory(decided[MARKUP_DATA_KEYS.history]);
  const unknown = told.filter((decision) => decision.date !== null && !knowsDecision(decided, decision));
  if (unknown.length === 0) return decided;
  for (const { date, ...decision } of unknown) {
    const next = changes.findIndex((change) => (decisionOf(change).date ?? 0) > date!);
    // The last change is the one that gave the markup its status.
    const isLast = next < 0 && decision.status === decided[MARKUP_DATA_KEYS.status];
    const at = isLast ? changes.length : next < 0 ? Math.max(0, changes.length - 1) : next;
    changes.splice(at, 0, { ...decision, date: new Date(date!).toISOString() });
  }
  return { ...decided, [MARKUP_DATA_KEYS.history]: storedHistory(changes) };
}

/** The data of a markup with a decision from its file, unless somebody changed the status later than that. */
export function withDecision(data: MarkupData, told: ReviewDecision): MarkupData {
  const { status, history } = MARKUP_DATA_KEYS;
  if (readReviewStatus(data[status]) === told.status) return data;
  const known = lastChange(data);
  const isNewer = known === undefined || (told.date ?? 0) > wholeSeconds(decisionOf(known).date ?? 0);
  // Another computer's clock may be ahead: somebody here has decided after what is known already.
  if (!isNewer || knowsDecision(data, told)) return data;
  if (told.date === null) return { ...data, [status]: told.status };
  const change: StatusChange = { ...told, date: new Date(told.date).toISOString() };
  return { ...data, [status]: told.status, [history]: storedHistory([...readStatusHistory(data[history]), change]) };
}

/** Readers take the first entries: the oldest give way. */
export function storedHistory(changes: readonly StatusChange[]): PlainValue {
  return changes.slice(-MARKUP_LIMITS.history).map(({ status, author, date }) => ({ status, author, date }));
}

/** Whether a decision that a file tells stands in a markup's history. */
export function knowsDecision(data: MarkupData, { status, date }: ReviewDecision): boolean {
  const isSame = (time: number | null) => time !== null && date !== null && Math.abs(time - date) < 1000;
  const changes = readStatusHistory(data[MARKUP_DATA_KEYS.history]);
  return changes.some((change) => change.status === status && isSame(decisionOf(change).date));
}

const wholeSeconds = (time: number) => Math.ceil(time / 1000) * 1000;

function lastChange(data: MarkupData): StatusChange | undefined {
  return readStatusHistory(data[MARKUP_DATA_KEYS.history]).at(-1);
}

function decisionOf({ status, author, date }: StatusChange): ReviewDecision {
  const time = Date.parse(date);
  return { status, author, date: Number.isNaN(time) ? null : time };
}

/** Tells one status change of a drawing from all others. */
export function statusHistoryKey(markupId: string, { status, author, date }: StatusChange): string {
  return [markupId, status, author, date].join("\u0000");
}

import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";

/** What may change while the picture of a markup stays the same. */
const LOOKLESS: ReadonlySet<string> = new Set([
  "extras",
  "modifiedAt",
  "createdAt",
  "data",
  "author",
  "subject",
  "inReplyTo",
  "replyType",
  "toolName",
]);

const fingerprints = new WeakMap<Annotation, string>();

/** Notes on a markup that the file's own picture shows it as it is now. */
export function stampOwnLook(markup: Annotation): Annotation {
  const stamped = { ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.ownLook]: fingerprintOf(markup) } };
  carryOwnLookFingerprint(markup, stamped);
  return stamped;
}

/** The markup still looks as it did when it was stamped, on whatever page it is now. */
export function ownLookStillValid(markup: Annotation): boolean {
  const stamped = markup.data[MARKUP_DATA_KEYS.ownLook];
  // Older stamps counted the page in.
  return typeof stamped === "string" && (stamped === fingerprintOf(markup) || stamped === digest(markup, true));
}

/** For a copy that looks the same: it needn't be looked at again. */
export function carryOwnLookFingerprint(before: Annotation, after: Annotation): void {
  const known = fingerprints.get(before);
  if (known) fingerprints.set(after, known);
}

function fingerprintOf(markup: Annotation): string {
  const known = fingerprints.get(markup) ?? digest(markup, false);
  fingerprints.set(markup, known);
  return known;
}

/** Whether two states of a markup have the same fingerprint. Most of their members are the very same objects. */
export function looksAlike(a: Annotation, b: Annotation): boolean {
  const valueIn = (markup: Annotation, name: string) => {
    const value: unknown = Reflect.get(markup, name);
    return name !== "page" && tellsLook(markup, name, value) ? value : undefined;
  };
  const isSame = (name: string) =>
    Reflect.get(a, name) === Reflect.get(b, name) || isSameValue(valueIn(a, name), valueIn(b, name));
  return Object.keys(a).every(isSame) && Object.keys(b).every((name) => name in a || isSame(name));
}

function isSameValue(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a === "number" && typeof b === "number") return Object.is(rounded(a), rounded(b));
  if (typeof a !== "object" || typeof b !== "object" || !a || !b) return false;
  const names = Object.keys(a);
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => isSameValue(Reflect.get(a, name), Reflect.get(b, name)))
  );
}

function digest(markup: Annotation, withPage: boolean): string {
  const isTold = (name: string) =>
    (name !== "page" || withPage) && tellsLook(markup, name, Reflect.get(markup, name) as unknown);
  return hashed(membersText(markup, Object.keys(markup).filter(isTold)));
}

function tellsLook({ type }: Annotation, name: string, value: unknown): boolean {
  // The rectangle of a text follows its letters, whose widths differ from one machine to the next.
  return !LOOKLESS.has(name) && !(name === "rect" && type === "freetext") && !(name === "rotation" && value === 0);
}

/**
 * The same text for the same values, whatever order they were put together in. It is the JSON of the value, whose hash
 * stands in files; `JSON.stringify` takes several times as long once it has to sort and round.
 */
function textOf(value: unknown): string {
  if (typeof value === "number") return Number.isFinite(value) ? String(rounded(value)) : "null";
  if (typeof value !== "object" || value === null) return JSON.stringify(value) ?? "null";
  if (Array.isArray(value)) return `[${value.map(textOf).join()}]`;
  return membersText(value, Object.keys(value));
}

function membersText(object: object, names: string[]): string {
  let text = "";
  for (const name of names.sort()) {
    const value: unknown = Reflect.get(object, name);
    if (value !== undefined) text += `${text && ","}"${name}":${textOf(value)}`;
  }
  return `{${text}}`;
}

function rounded(value: number): number {
  return Math.round(value * 1000) / 1000;
}

/** Two hashes of 32 bits, as 16 hexadecimal digits. */
function hashed(text: string): string {
  let first = 2_166_136_261;
  let second = 16_777_619 ^ text.length;
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    first = Math.imul(first ^ code, 16_777_619);
    second = Math.imul(second ^ code, 1_540_483_477);
  }
  return [first, second].map((hash) => (hash >>> 0).toString(16).padStart(8, "0")).join("");
}

import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { DraftRecord } from "./draftRecords";
import { nameInKey } from "./keyNames";

const DRAFT_PREFIX = "quorvel-markup.draft.";
const LIST_KEY = "quorvel-markup.drafts";
const MAX_DRAFTS = 12;
const MAX_XFDF = 3_000_000;

const FULL = "browser storage is full or blocked";

type LocalStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** What stands under a key; null where that is nothing, and where it can't be read. */
export function readStoredJson(storage: Pick<Storage, "getItem"> | null, key: string): unknown {
  try {
    return parseJson(storage?.getItem(key) ?? null);
  } catch {
    return null;
  }
}

const isText = (value: unknown) => typeof value === "string";
const isNumber = (value: unknown) => typeof value === "number";
const listOf = (isItem: (value: unknown) => boolean) => (value: unknown) => Array.isArray(value) && value.every(isItem);

/** What a draft may have. Changed pages lie in the browser's database, which has the drafts that tell of them, too. */
const OPTIONAL: { readonly [field in keyof DraftRecord]?: (value: unknown) => boolean } = {
  seq: isNumber,
  file: isText,
  libraryFile: isText,
  documentId: isText,
  gone: listOf(isText),
  unredacted: listOf(isText),
  withoutPages: listOf(isNumber),
  modified: isPlainObject,
  typed: isPlainObject,
  redactionLeft: listOf(isPlainObject),
};

/** Null for a draft that is missing or can't be read. */
export function readLocalDraft(storage: LocalStorage | null, key: string): DraftRecord | null {
  const stored = readStoredJson(storage, DRAFT_PREFIX + key);
  if (!isPlainObject(stored)) return null;
  const { name, xfdf, at } = stored;
  if (typeof name !== "string" || typeof xfdf !== "string" || typeof at !== "number") return null;
  const others = Object.entries(OPTIONAL).filter(([field, isRight]) => isRight(stored[field]));
  return { name, xfdf, at, ...Object.fromEntries(others.map(([field]) => [field, stored[field]])) };
}

/**
 * Makes room by dropping the oldest drafts, and none when that doesn't help. Gives a sentence's end when it fails: why the
 * draft isn't kept.
 */
export function writeLocalDraft(storage: LocalStorage | null, key: string, record: DraftRecord): string | null {
  if (!storage) return "this browser does not allow saving";
  if (record.xfdf.length > MAX_XFDF) return "too many markups to keep in the browser; download the PDF";
  const others = localDraftKeys(storage).filter((other) => other !== key);
  const before = localDraftKeys(storage);
  const text = JSON.stringify(record);
  const dropped: { readonly item: string; readonly text: string }[] = [];
  while (!isWritten(storage, DRAFT_PREFIX + key, text)) {
    const oldest = others.pop();
    if (oldest === undefined) {
      for (const { item, text } of dropped) isWritten(storage, item, text);
      writeList(storage, before);
      return FULL;
    }
    const item = DRAFT_PREFIX + oldest;
    const draft = storage.getItem(item);
    if (draft !== null) dropped.push({ item, text: draft });
    removeItem(storage, item);
    writeList(storage, others);
  }
  listDraft(storage, key);
  return null;
}

/** The most recently written first. */
export function localDraftKeys(storage: LocalStorage | null): string[] {
  const list = readStoredJson(storage, LIST_KEY);
  return Array.isArray(list) ? list.filter((key) => typeof key === "string") : [];
}

/** Notes that there are drafts under this key, wherever they are kept. */
export function listDraft(storage: LocalStorage | null, key: string): void {
  if (!storage) return;
  const before = localDraftKeys(storage);
  if (before[0] === key) return;
  const keys = [key, ...before.filter((other) => other !== key)];
  for (const old of keys.slice(MAX_DRAFTS)) removeItem(storage, DRAFT_PREFIX + old);
  writeList(storage, keys.slice(0, MAX_DRAFTS));
}

export function removeLocalDraft(storage: LocalStorage | null, key: string): void {
  if (!storage) return;
  removeItem(storage, DRAFT_PREFIX + key);
  const keys = localDraftKeys(storage);
  if (keys.includes(key)) {
    writeList(
      storage,
      keys.filter((other) => other !== key),
    );
  }
}

/** The names of drawings with drafts, as `nameForKey` gives them. */
export function draftNames(storage: LocalStorage | null): ReadonlySet<string> {
  return new Set(localDraftKeys(storage).map(nameInKey));
}

/** The list only tells which drafts there are: one that it lacks is found all the same when its drawing is opened. */
function writeList(storage: LocalStorage, keys: readonly string[]): void {
  isWritten(storage, LIST_KEY, JSON.stringify(keys));
}

function isWritten(storage: LocalStorage, key: string, text: string): boolean {
  try {
    storage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

function removeItem(storage: LocalStorage, key: string): void {
  try {
    storage.removeItem(key);
  } catch {
    // Storage that the browser has blocked meanwhile gives nothing back either.
  }
}

import { parseJson } from "@quorvel/core/parseJson";
import { keptText } from "../keptSetting";
import { cleanColumnStore, isEmptyColumnStore } from "./columnCleaning";
import { COLUMN_LIMITS, type ColumnStore } from "./columnTypes";

/** Reads the columns that travel with a drawing; null when the text holds none. */
export function readColumnStoreText(text: string): ColumnStore | null {
  if (text.length > COLUMN_LIMITS.storeText) return null;
  try {
    const store = cleanColumnStore(JSON.parse(text));
    return isEmptyColumnStore(store) ? null : store;
  } catch {
    return null;
  }
}

/** Null for an empty store, and for one too large to be read again. */
export function writeColumnStoreText(store: ColumnStore): string | null {
  if (isEmptyColumnStore(store)) return null;
  const text = storeText(store);
  return text.length > COLUMN_LIMITS.storeText ? null : text;
}

function storeText({ columns, constants, filters }: ColumnStore): string {
  return JSON.stringify({ columns, constants, filters });
}

const kept = keptText(
  "quorvel.customColumns",
  (text) => cleanColumnStore(text && text.length < COLUMN_LIMITS.storeText ? parseJson(text) : null),
  storeText,
);

/** The user's columns as this browser keeps them. */
export const loadColumnStore = kept.get;

export function saveColumnStore(store: ColumnStore): void {
  const text = storeText(store);
  // Loading refuses a longer text, so writing it would lose what is stored now.
  if (text.length >= COLUMN_LIMITS.storeText) return;
  kept.set(store);
}

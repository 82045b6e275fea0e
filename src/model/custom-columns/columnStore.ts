import { cleanColumnStore, EMPTY_COLUMN_STORE, isEmptyColumnStore } from "./columnCleaning";
import { COLUMN_LIMITS, type ColumnStore } from "./columnTypes";

export * from "./columnCleaning";
export * from "./columnDates";

export * from "./columnTypes";

const STORAGE_KEY = "quorvel.customColumns";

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

/** The user's columns as this browser keeps them. */
export function loadColumnStore(): ColumnStore {
  try {
    const text = localStorage.getItem(STORAGE_KEY);
    return text && text.length < COLUMN_LIMITS.storeText ? cleanColumnStore(JSON.parse(text)) : EMPTY_COLUMN_STORE;
  } catch {
    return EMPTY_COLUMN_STORE;
  }
}

export function saveColumnStore(store: ColumnStore): void {
  const text = storeText(store);
  // Loading refuses a longer text, so writing it would lose what is stored now.
  if (text.length >= COLUMN_LIMITS.storeText) return;
  try {
    localStorage.setItem(STORAGE_KEY, text);
  } catch {
    // Without storage the columns last as long as the page.
  }
}

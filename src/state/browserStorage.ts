/** The page's local storage; null where there is none, or where the browser refuses it. */
export function browserStorage(): Storage | null {
  try {
    return globalThis.localStorage ?? null;
  } catch {
    return null;
  }
}

/** Null where nothing is stored, and where the browser refuses its storage. */
export function storedText(key: string): string | null {
  try {
    return browserStorage()?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** For choices, not for work: a full or blocked storage costs the choice at the next start, and nothing now. */
export function storeText(key: string, text: string): void {
  try {
    browserStorage()?.setItem(key, text);
  } catch {
    // The choice holds until the page is left.
  }
}

const UNSAVED = "quorvel-markup.unsaved";

/** Whether the page before this one left drawings that will be opened again. */
export function hasLostDrawings(): boolean {
  return lostNames().length > 0;
}

/** The window's own storage outlives the page, and no other window sees it. */
export function lostNames(): readonly string[] {
  try {
    const names: unknown = JSON.parse(sessionStorage.getItem(UNSAVED) ?? "[]");
    return Array.isArray(names) ? names.filter((name) => typeof name === "string") : [];
  } catch {
    return [];
  }
}

let written: string | null = null;

export function noteUnsaved(names: readonly string[]): void {
  const text = JSON.stringify(names);
  if (text === written) return;
  written = text;
  try {
    sessionStorage.setItem(UNSAVED, text);
  } catch {
    // The drafts come back all the same when the person opens the drawing.
  }
}

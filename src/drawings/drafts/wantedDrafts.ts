/** Keys of drafts, and ids of files in the library, whose drafts the person wants: the drawing is being opened again for them. */
const wanted = new Set<string>();
/** Keys of drafts that were made for a file as it was before somebody else changed it. */
const doubtful = new Set<string>();

export function wantDrafts(key: string): void {
  wanted.add(key);
}

export function unwantDrafts(key: string): void {
  wanted.delete(key);
}

export function doubtDrafts(key: string): void {
  doubtful.add(key);
}

/** Whether these drafts are laid over their drawing without a question. That they are wanted counts once. */
export function comeBackUnasked(key: string, isKnownFile: boolean): boolean {
  return wanted.delete(key) || (isKnownFile && !doubtful.has(key));
}

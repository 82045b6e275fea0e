/** Keys of drafts that the person wants, since their drawing is being opened from a copy. */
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
  const wish = [...wanted].find((start) => key.startsWith(start)); // equal copies of a file have a number behind the key
  if (wish !== undefined) return wanted.delete(wish);
  return isKnownFile && !doubtful.has(key);
}

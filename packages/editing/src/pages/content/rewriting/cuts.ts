/** A stretch of content and what takes its place. */
export interface Cut {
  readonly start: number;
  readonly end: number;
  text: string;
}

/** The text with its cuts made, which stand in the order of their places; null when there are none. */
export function applyCuts(text: string, cuts: readonly Cut[]): string | null {
  if (cuts.length === 0) return null;
  const pieces: string[] = [];
  let end = 0;
  for (const cut of cuts) {
    if (cut.start < end) continue;
    pieces.push(text.slice(end, cut.start), cut.text);
    end = cut.end;
  }
  pieces.push(text.slice(end));
  return pieces.join("");
}

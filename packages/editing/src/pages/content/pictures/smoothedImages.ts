/*
 * Finds where the headers of inline pictures turn interpolation on, and gives each such entry as a
 * cut with empty text.
 */
import type { Cut } from "../rewriting/cuts";
import { contentOps } from "../streams/contentOps";

const SMOOTHED = /\/I(?:nterpolate)?\s+true(?![^\s/])/;

/** Where the pictures within content ask to be smoothed. */
export function interpolationCuts(text: string): Cut[] {
  if (!SMOOTHED.test(text)) return [];
  const cuts: Cut[] = [];
  for (const { op, start, end } of contentOps(text)) {
    if (op !== "BI") continue;
    const image = text.slice(start, end);
    const [header] = contentOps(image.slice(2), 1);
    // `header` was read from behind the two letters of BI, hence the 2; ending the search there
    // keeps picture data that happens to look like the entry from being cut.
    const match = header?.op === "ID" ? SMOOTHED.exec(image.slice(0, 2 + header.end)) : null;
    if (match) cuts.push({ start: start + match.index, end: start + match.index + match[0].length, text: "" });
  }
  return cuts;
}

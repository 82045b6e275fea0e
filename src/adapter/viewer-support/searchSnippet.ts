import type { HitWords } from "@app/state/app-store";
import { clamp } from "@quorvel/core/geometry";
import { hitContext } from "@quorvel/text/search/textSearch";

/** A hit between the words around it, as the list of hits shows it. */
export function searchSnippet(text: string, start: number, end: number, before = 20, after = 60): HitWords {
  const from = clamp(start, 0, text.length);
  const to = clamp(end, from, text.length);
  const words = hitContext(text, from, to, before, after);
  return {
    ...words,
    clippedStart: isLonger(text.slice(0, from), words.before),
    clippedEnd: isLonger(text.slice(to), words.after),
  };
}

function isLonger(all: string, shown: string): boolean {
  return all.trim().replace(/\s+/g, " ").length > shown.trim().length;
}

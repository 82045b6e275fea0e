import type { HitWords } from "@app/state/app-store/appState";
import { clamp } from "@quorvel/core/geometry/numbers";
import { hitContext } from "@quorvel/text/search/text-search/hitContext";

/** A hit between the words around it, as the list of hits shows it. */
export function searchSnippet(text: string, start: number, end: number, before = 20, after = 60): HitWords {
  const from = clamp(start, 0, text.length);
  const to = clamp(end, from, text.length);
  const words = hitContext(text, from, to, before, after);
  // A sheet can have 100,000 letters and as many hits: nobody may go through all of it for each one.
  const [first, last] = [Math.max(0, from - before), to + after];
  return {
    ...words,
    clippedStart: hasWords(text.slice(0, first)) || isLonger(text.slice(first, from), words.before),
    clippedEnd: hasWords(text.slice(last)) || isLonger(text.slice(to, last), words.after),
  };
}

function hasWords(text: string): boolean {
  return /\S/.test(text);
}

function isLonger(all: string, shown: string): boolean {
  return all.trim().replace(/\s+/g, " ").length > shown.trim().length;
}

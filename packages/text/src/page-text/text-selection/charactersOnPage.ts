import type { Quad } from "@quorvel/core/geometry/geometry";
import { characterQuad } from "../building/characterBoxes";
import type { PageText, PageTextLine, TextRange, TextWord } from "../building/pageText";

/** One character with its box; the two units of a surrogate pair count as two with the same box. */
export interface CharacterBox {
  readonly index: number;
  readonly quad: Quad;
}

/** False for the spaces and line breaks that aren't on the page. */
export function isOnPage({ glyphs }: PageText, index: number): boolean {
  return glyphs[index] >= 0;
}

export function* charactersOf(pageText: PageText, { start, end }: PageTextLine): Generator<CharacterBox> {
  for (let index = start; index < end; index++) {
    if (isOnPage(pageText, index)) yield { index, quad: characterQuad(pageText, index) };
  }
}

/** The first unit of the character that the unit at `index` belongs to. */
export function characterStart(text: string, index: number): number {
  return index > 0 && (text.codePointAt(index - 1) ?? 0) > 0xffff ? index - 1 : index;
}

/** One past the last unit of the character that begins at `index`. */
export function characterEnd(text: string, index: number): number {
  return index + ((text.codePointAt(index) ?? 0) > 0xffff ? 2 : 1);
}

/** The part of a range that lies on the page. */
export function limitRange({ text }: PageText, { start, end }: TextRange): { start: number; end: number } {
  return { start: Math.max(0, start), end: Math.min(text.length, end) };
}

/** Which of the page's lines or words holds the character, or -1. */
export function indexOfSpan(spans: readonly (PageTextLine | TextWord)[], index: number): number {
  let low = 0;
  let high = spans.length - 1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    if (index < spans[middle].start) high = middle - 1;
    else if (index >= spans[middle].end) low = middle + 1;
    else return middle;
  }
  return -1;
}

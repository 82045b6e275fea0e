/** Words that a person checks before they are written. */
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { OcrWord } from "@quorvel/text/ocr/textLayer";

export type WordsByPage = ReadonlyMap<PageIndex, readonly OcrWord[]>;

export interface OcrReviewItem {
  readonly id: number;
  readonly page: PageIndex;
  readonly text: string;
  /** From 0 to 100. */
  readonly confidence: number;
  /** Null for a word of the saved text. */
  readonly word: OcrWord | null;
  /** For a word of the saved text alone. */
  readonly piece?: SavedPiece;
}

/** What stands between two blanks of the saved text, with the signs around the word. */
export interface SavedPiece {
  readonly text: string;
  /** Where the word begins in it. */
  readonly at: number;
  /** Which of the page's equal pieces it is, from 0. */
  readonly place: number;
}

/** The least sure words first. */
export function reviewListOf(words: WordsByPage): OcrReviewItem[] {
  const items = [...words].flatMap(([page, onPage]) => onPage.map((word) => ({ page, word })));
  return items
    .map(({ page, word }, id) => ({ id, page, text: word.text, confidence: Math.round(word.conf ?? 100), word }))
    .sort((a, b) => a.confidence - b.confidence || a.id - b.id);
}

const LONGEST_WORD = 80;

/** The words as they are to be written: those that were emptied are left out. */
export function reviewedWords(items: readonly OcrReviewItem[], edits: ReadonlyMap<number, string>): WordsByPage {
  const pages = new Map<PageIndex, OcrWord[]>();
  for (const { id, page, text, word } of items.toSorted((a, b) => a.id - b.id)) {
    const typed = edits.get(id);
    const now = typed === undefined || typed === text ? text : cleanWord(typed);
    if (!word || now === "") continue;
    const onPage = pages.get(page) ?? [];
    onPage.push(now === text ? word : { ...word, text: now });
    pages.set(page, onPage);
  }
  return pages;
}

export function cleanWord(typed: string): string {
  const printable = typed.replace(/\p{Cc}/gu, " ");
  return printable.replace(/\s+/g, " ").trim().slice(0, LONGEST_WORD);
}

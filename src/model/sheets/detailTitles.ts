import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import type { ReaderSpace } from "@quorvel/core/geometry/readerSpace";
import { rectCentre, rectHeight, rectUnion, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isCalloutLabel, isScaleText, titleTokens } from "./titleWords";

/** Where a link between sheets lands: on the title of a detail, or on the sheet that a text names by its title. */

export interface PageWord {
  readonly text: string;
  /** In page space. */
  readonly rect: Rect;
}

export interface DetailTitle {
  readonly rect: Rect;
  /** Where a link lands, with the detail below and beside it in view. */
  readonly at: Point;
}

const MAX_WORDS = 20_000;
const MAX_NUMBER_WORD = 12;
const MAX_TITLE_WORD = 40;

/** Neighbours in the order of the page's words, and how far they may lie apart in heights of the number. */
const WORDS_BEFORE = 6;
const WORDS_AFTER = 12;
const MAX_RISE = 4;
const MAX_GAP = 30;

const MARGIN_LEFT = 60;
const MARGIN_ABOVE = 160;

/** The title of a numbered detail on its sheet; null when there is none, or more than one that could be it. */
export function findDetailTitle(
  wordsOnPage: readonly PageWord[],
  detail: string,
  { fromPage, toPage }: Pick<ReaderSpace, "fromPage" | "toPage">,
): DetailTitle | null {
  if (!/^\d{1,3}$/.test(detail)) return null;
  const words = wordsOnPage.map(({ text, rect }) => ({ text, rect: transformRect(fromPage, rect) }));
  let found: Rect | null = null;
  for (const [index, word] of words.slice(0, MAX_WORDS).entries()) {
    const title = isNumber(word, detail) ? titleBeside(words, index) : undefined;
    if (!title) continue;
    if (found) return null;
    found = rectUnion(word.rect, title.rect);
  }
  if (!found) return null;
  const corner = { x: Math.max(0, found.x1 - MARGIN_LEFT), y: found.y2 + MARGIN_ABOVE };
  return { rect: transformRect(toPage, found), at: transformPoint(toPage, corner) };
}

/** "(3)", "#3" and "3." are the number 3 too. */
function isNumber({ text }: PageWord, detail: string): boolean {
  return text.length <= MAX_NUMBER_WORD && text.replace(/^[([{"'#]+|[)\]}"',.:;]+$/g, "") === detail;
}

function titleBeside(words: readonly PageWord[], index: number): PageWord | undefined {
  const number = words[index].rect;
  const height = Math.max(1, rectHeight(number));
  return words.slice(Math.max(0, index - WORDS_BEFORE), index + WORDS_AFTER + 1).find((word) => {
    const { text, rect } = word;
    if (word === words[index] || text.length > MAX_TITLE_WORD) return false;
    return (
      (isCalloutLabel(text) || isScaleText(text)) &&
      Math.abs(rectCentre(rect).y - rectCentre(number).y) <= MAX_RISE * height &&
      Math.abs(rect.x1 - number.x2) <= MAX_GAP * height
    );
  });
}

export interface TitleEntry {
  readonly tokens: readonly string[];
  readonly pages: readonly PageIndex[];
  /** Too little to tell a sheet by: a single word, or the title of several sheets. */
  readonly ambiguous: boolean;
}

export interface TitleIndex {
  /** By first token, the longest titles first. */
  readonly byFirst: ReadonlyMap<string, readonly TitleEntry[]>;
  readonly groups: readonly TitleEntry[];
}

const MAX_ENTRIES_OF_TOKEN = 20;

/** Page labels that begin with a sheet number are no titles: pass them through `labelAsTitle`. */
export function buildTitleIndex(
  pages: readonly { readonly title?: string | null; readonly label?: string | null }[],
): TitleIndex {
  const pagesByTitle = new Map<string, Set<number>>();
  for (const [page, { title, label }] of pages.entries()) {
    for (const text of [title, label]) {
      const tokens = titleTokens(text ?? "");
      if (tokens.every((token) => /^\d+$/.test(token))) continue;
      const key = tokens.join(" ");
      pagesByTitle.set(key, (pagesByTitle.get(key) ?? new Set()).add(page));
    }
  }
  const groups = Array.from(pagesByTitle, ([key, titled]): TitleEntry => {
    const tokens = key.split(" ");
    return { tokens, pages: [...titled], ambiguous: titled.size > 1 || tokens.length === 1 };
  });
  return { byFirst: byFirstToken(groups), groups };
}

function byFirstToken(groups: readonly TitleEntry[]): Map<string, TitleEntry[]> {
  const byFirst = new Map<string, TitleEntry[]>();
  for (const entry of groups.toSorted((a, b) => b.tokens.length - a.tokens.length)) {
    const entries = byFirst.get(entry.tokens[0]);
    if (!entries) byFirst.set(entry.tokens[0], [entry]);
    else if (entries.length < MAX_ENTRIES_OF_TOKEN) entries.push(entry);
  }
  return byFirst;
}

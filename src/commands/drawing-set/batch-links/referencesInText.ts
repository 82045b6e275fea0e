import type { PageWord, TitleEntry, TitleIndex } from "@app/model/sheets/detailTitles";
import {
  normaliseSheetNumber,
  type SheetIndex,
  sheetKey,
  splitSheetReference,
} from "@app/model/sheets/title-blocks/sheetReferences";
import { isCalloutLabel, isScaleText, titleToken } from "@app/model/sheets/titleWords";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectHeight, rectUnion, rectUnionAll, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** Finds where the text of a sheet names other sheets. */

export interface ReferenceWord extends PageWord {
  /** Words with one number stand in one line. */
  readonly line: number;
}

export interface SheetReference {
  readonly via: "number" | "title";
  readonly text: string;
  readonly rect: Rect;
  readonly target: PageIndex;
  /** The number of a detail on that sheet. */
  readonly detail: string | null;
  /** Set on a title that doesn't tell its sheet by itself: the pages that it may mean. */
  readonly choices?: readonly PageIndex[];
}

const MAX_REFERENCES = 400;
/** How far apart the letters and the digits of a number may stand, in sizes of the letters. */
const MAX_GAP = 1.5;
const LETTERS = /^[A-Z]{1,4}[-.]?$/;
const DETAIL = /^\/(\d{1,3})[)\]}"'>,.;:!?]*$/;

/** Whether a word may be part of a reference by number, or of the title of a detail. */
export function isReferenceWord(text: string): boolean {
  return (
    /\d/.test(text) || /^[a-z]{1,4}[-.]?$/i.test(text) || text === "/" || isCalloutLabel(text) || isScaleText(text)
  );
}

/** "A-101", "5/A-501", "A 101". A sheet's own number names no other, nor an older issue of itself. */
export function findNumbers(
  words: readonly ReferenceWord[],
  page: PageIndex,
  { byNumber, sheets }: SheetIndex,
): SheetReference[] {
  const own = sheetKey(sheets.find((sheet) => sheet.page === page)?.number ?? "");
  const found: SheetReference[] = [];
  for (let at = 0; at < words.length && found.length < MAX_REFERENCES; at++) {
    const number = numberAt(words, at);
    const target = byNumber.get(number?.key ?? "")?.page;
    if (!number || target === undefined) continue;
    const last = at + number.words.length - 1;
    if (number.key !== own) {
      const detail = number.detail ?? detailBehind(words, last);
      const rect = rectUnionAll(number.words.map((word) => word.rect));
      found.push({ via: "number", text: number.words.map(({ text }) => text).join(""), rect, target, detail });
    }
    at = last;
  }
  return found;
}

interface FoundNumber {
  readonly key: string;
  readonly detail: string | null;
  readonly words: readonly ReferenceWord[];
}

function numberAt(words: readonly ReferenceWord[], at: number): FoundNumber | null {
  const word = words[at]!;
  const { num, detail } = splitSheetReference(word.text);
  // Without letters, "1.50" is a dimension.
  const key = /^\d+\.\d+$/.test(num) ? null : sheetKey(num);
  if (key !== null) return { key, detail, words: [word] };
  const next = words[at + 1];
  if (!LETTERS.test(num) || !next || next.line !== word.line) return null;
  const size = Math.max(1, rectWidth(word.rect), rectHeight(word.rect));
  const rest = splitSheetReference(next.text);
  if (!/^\d/.test(rest.num) || gapBetween(word.rect, next.rect) > MAX_GAP * size) return null;
  const joined = normaliseSheetNumber(num + rest.num);
  return joined === null ? null : { key: joined, detail: rest.detail, words: [word, next] };
}

function gapBetween(a: Rect, b: Rect): number {
  return Math.max(0, b.x1 - a.x2, a.x1 - b.x2, b.y1 - a.y2, a.y1 - b.y2);
}

/** "A-501 /5" and "A-501 / 5". */
function detailBehind(words: readonly ReferenceWord[], at: number): string | null {
  const [next, second] = [words[at + 1], words[at + 2]];
  const { line } = words[at]!;
  if (next?.line !== line) return null;
  const text = next.text === "/" && second?.line === line ? `/${second.text}` : next.text;
  return DETAIL.exec(text)?.[1] ?? null;
}

/** Whether two texts run on the same row; on turned sheets rows run up or down the page. */
function isOnRow(text: Rect, number: Rect): boolean {
  const { x, y } = rectCentre(text);
  const isUpright = rectHeight(number) > rectWidth(number);
  return isUpright ? number.x1 <= x && x <= number.x2 : number.y1 <= y && y <= number.y2;
}

/** Titles beside a number that names the same sheet say nothing new. */
export function findTitles(
  words: readonly ReferenceWord[],
  page: PageIndex,
  titles: TitleIndex,
  numbers: readonly SheetReference[],
): SheetReference[] {
  const tokens = words.flatMap((word) => {
    const token = titleToken(word.text);
    return token ? [{ token, word }] : [];
  });
  const found: SheetReference[] = [];
  for (let at = 0; at < tokens.length && found.length < MAX_REFERENCES; at++) {
    const { line } = tokens[at]!.word;
    const fits = (entry: TitleEntry) =>
      entry.tokens.every((token, way) => tokens[at + way]?.token === token && tokens[at + way]?.word.line === line);
    const entry = titles.byFirst.get(tokens[at]!.token)?.find(fits);
    if (!entry) continue;
    const used = tokens.slice(at, at + entry.tokens.length).map(({ word }) => word);
    at += used.length - 1;
    if (entry.pages.includes(page)) continue; // the sheet's own title, which may hold a shorter one of another
    const rect = used.map((word) => word.rect).reduce(rectUnion);
    const target = entry.pages[0]!;
    if (numbers.some((number) => number.target === target && isOnRow(rect, number.rect))) continue;
    const text = used.map((word) => word.text).join(" ");
    found.push({ via: "title", text, rect, target, detail: null, ...(entry.ambiguous && { choices: entry.pages }) });
  }
  return found;
}

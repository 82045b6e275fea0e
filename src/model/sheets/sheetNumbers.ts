import type { Rect } from "@quorvel/core/geometry/geometry";
import { nearestQuarter } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";

/** Construction sheets are numbered by discipline: the letters of A-101 say that it is an architect's. */
export interface DisciplinePrefix {
  readonly prefix: string;
  readonly name: string;
}

const MAX_NUMBER = 16;
const MAX_TEXT = 20000;

/** A-101, M2.01, E101A. */
const LETTERS_NUMBER = /^([A-Z]{1,3})-?\d{1,4}(?:[.-]\d{1,3})?[A-Z]?$/;
/** M.201 */
const DOTTED = /^([A-Z]{1,3})\.\d{2,4}(?:[.-]\d{1,3})?[A-Z]?$/;
/** 101-A */
const NUMBER_FIRST = /^\d{2,4}-([A-Z]{1,2})$/;
/** What stands behind a number for other reasons: units, times of day, "No". */
const NO_DISCIPLINE = /^(?:MM|CM|KG|KW|HZ|KV|KA|PA|AM|PM|DB|NO)$/;

export function isPaperSize(word: string): boolean {
  return /^[AB][0-5]$/.test(word);
}

/** The discipline letters of a sheet number; "" for any other text. */
export function sheetNumberPrefix(text: string): string {
  const word = text.trim();
  if (word.length > MAX_NUMBER || isPaperSize(word)) return "";
  const letters = (LETTERS_NUMBER.exec(word) ?? DOTTED.exec(word))?.[1];
  if (letters) return letters;
  const last = NUMBER_FIRST.exec(word)?.[1] ?? "";
  return NO_DISCIPLINE.test(last) ? "" : last;
}

/** Wider than the tests that guess a number from a bookmark or find one in a page's text: those keep to patterns of their own. */
export function isSheetNumber(text: string): boolean {
  return sheetNumberPrefix(text) !== "";
}

/** The words of a title block, or of as much text as is worth reading for one. */
export function titleBlockWords(text: string): string[] {
  return text.slice(0, MAX_TEXT).split(/\s+/).filter(Boolean);
}

/** The look-behind keeps long runs of marks from being tried anew at each one. */
export function withoutPunctuation(word: string): string {
  return word.replace(/(?<![,;:])[,;:]+$/, "");
}

export function lastSheetNumberInText(text: string): string | null {
  return titleBlockWords(text).map(withoutPunctuation).findLast(isSheetNumber) ?? null;
}

/** The discipline letters of what a person typed as a sheet number, complete or not. */
export function sheetLetters(text: string): string {
  const typed = text.trim().toUpperCase();
  return sheetNumberPrefix(typed) || (/^[A-Z]{1,3}/.exec(typed)?.[0] ?? "");
}

/** The share of a page's width and height that its title block is looked for in. */
const CORNER = 0.4;

/** The lower right corner of the page as it is shown, in page space. */
export function titleBlockCorner(cropBox: Rect | null | undefined, rotation: number): Rect | null {
  if (!cropBox || !Object.values(cropBox).every(Number.isFinite)) return null;
  const width = rectWidth(cropBox);
  const height = rectHeight(cropBox);
  if (width <= 0 || height <= 0) return null;
  const turned = nearestQuarter(rotation);
  const atRight = turned === 0 || turned === 90;
  const atTop = turned === 90 || turned === 180;
  const { x1, y1, x2, y2 } = cropBox;
  return {
    x1: atRight ? x2 - CORNER * width : x1,
    x2: atRight ? x2 : x1 + CORNER * width,
    y1: atTop ? y2 - CORNER * height : y1,
    y2: atTop ? y2 : y1 + CORNER * height,
  };
}

/** Offered when the user lists none. */
export const defaultDisciplines: readonly DisciplinePrefix[] = [
  { prefix: "G", name: "General" },
  { prefix: "C", name: "Civil" },
  { prefix: "L", name: "Landscape" },
  { prefix: "A", name: "Architectural" },
  { prefix: "I", name: "Interiors" },
  { prefix: "S", name: "Structural" },
  { prefix: "M", name: "Mechanical" },
  { prefix: "P", name: "Plumbing" },
  { prefix: "FP", name: "Fire protection" },
  { prefix: "E", name: "Electrical" },
  { prefix: "T", name: "Telecommunications" },
];

/** The form in which a person edits the list. */
export function disciplineTableText(disciplines: readonly DisciplinePrefix[]): string {
  return disciplines.map(({ prefix, name }) => `${prefix} = ${name}`).join("\n");
}

import { withPlainHyphens } from "@quorvel/core/plainHyphens";
import type { SheetPosition } from "./regions";

/** What title blocks say at the names of their fields, as at "SHEET NO." or "DRAWING TITLE". It goes before what stands near. */

/** A line of text, placed by its centre. */
export interface PageLine extends SheetPosition {
  readonly text: string;
  /** In fractions of the sheet's. Without them a line is a point. */
  readonly width?: number;
  readonly height?: number;
}

interface FieldValue extends SheetPosition {
  readonly text: string;
  /** The field asks for just that: "SHEET NO", not "SHEET" alone, which notes begin with, too. */
  readonly isSure: boolean;
}

export interface TitleFields {
  readonly number: FieldValue | null;
  readonly title: FieldValue | null;
}

/** "SHEET NO. A-101", "Drawing: A-101", "DWG" with the number below. */
const NUMBER_FIELD = /^(?:sheet|drawing|drg|dwg)\b\.?\s*((?:no|nr|number)\b\.?|#)?\s*[:-]?\s*(.*)$/i;
const TITLE_FIELD = /^(?:(?:sheet|drawing|drg|dwg)\b\.?\s*(?:title|name)|title)\b\s*[.:-]?\s*(.*)$/i;

export const fieldWords = new Set(
  (
    "SHEET DRAWING DWG NO NUMBER TITLE SCALE DATE DRAWN CHECKED APPROVED REV REVISION PROJECT CLIENT STATUS JOB BY " +
    "SIZE OF ISSUE ISSUED FOR NTS"
  ).split(" "),
);
/** More words that name a field, but stand in titles, too. */
const otherFieldWords = new Set(
  "NAME DESIGNED DESIGNER REVISIONS ADDRESS DESCRIPTION PHASE STAGE CODE FILE".split(" "),
);

/** Stricter than a reference: a title block is full of other codes. */
const LETTERS_FIRST = /^[A-Z]{1,3}[-.]?\d{1,4}(?:[.-]\d{1,3}){0,2}[A-Z]?$/;
const PROJECT_FIRST = /^(?=.*[A-Z])\d{3,6}(?:-[A-Z\d]{1,4}){2,5}$/;
const DIGITS_ONLY = /^\d{1,4}[.-]\d{2,4}$/;
/** Whatever stands at "DRAWING NO" is its number, as "XYZ-00-01-DR-A-1001" is, but for dates and small counts. */
const ANY_NUMBER =
  /^(?=.*\d)(?!\d{1,2}$)(?!\d{1,4}([-./])\d{1,2}\1\d{1,4}$)[A-Z\d]{1,12}(?:[-._/][A-Z\d]{1,12}){0,9}$/i;
const MAX_TOKEN = 24;

/** How far from its name a value may stand, in fractions of the sheet. */
const MAX_BELOW = 0.08;
const MAX_BESIDE = 0.2;
const MAX_FIELDS = 60;
/** So many numbers, or texts, under one name make a list of drawings. */
const LISTED_NUMBERS = 3;
const LISTED_TITLES = 6;
/** Lines of one title: how far apart their middles are at most, in heights of the text. */
const LINE_SPACING = 2.2;

export function isNumberToken(token: string): boolean {
  const text = token.toUpperCase();
  return text.length <= MAX_TOKEN && (LETTERS_FIRST.test(text) || PROJECT_FIRST.test(text));
}

/** 200-00: a sheet only where something says so, as a field of its title block does. */
export function digitsOnlyNumber(text: string): string | null {
  const number = withPlainHyphens(text.trim());
  return DIGITS_ONLY.test(number) ? number : null;
}

/** "DWG NO: 200-00 REV:", as a box around the number may take in, is 200-00; other texts stay whole. */
export function withoutFieldNames(text: string): string {
  const words = text.trim().split(/\s+/);
  const isName = (word: string) => fieldWords.has(word.toUpperCase().replace(/[.:#]+$/, ""));
  const [number = "", ...others] = words.filter((word) => !isName(word));
  const isNumber = isNumberToken(withPlainHyphens(number)) || digitsOnlyNumber(number) !== null;
  return isNumber && others.length === 0 ? number : text;
}

/** The sheet number that a field holds: alone, or before "of 12" and the like. */
function numberIn(text: string, isSure: boolean): string | null {
  const [first = "", next = ""] = withPlainHyphens(text.trim()).split(/\s+/, 2);
  const number = first.replace(/[,;:]$/, "");
  const isNumber = isNumberToken(number) || digitsOnlyNumber(number) !== null || (isSure && ANY_NUMBER.test(number));
  return isNumber && (next === "" || /^(?:of|rev)/i.test(next)) ? number : null;
}

const DIMENSION = /\d\s*['"\u2032\u2033]/;
const ADDRESS = /@|www\.|https?:/i;
const LOT = /^(?:lot|plot|stand|parcel|erf)\b.*\d/i;

/** Dimensions, lot numbers and addresses stand near titles, and are none. */
export function isNoTitle(text: string): boolean {
  return DIMENSION.test(text) || ADDRESS.test(text) || LOT.test(text.trim()) || !/\p{L}{3}|\p{Lo}{2}/u.test(text);
}

function namesField(text: string): boolean {
  const words = text.toUpperCase().match(/[A-Z]+/g) ?? [];
  return (
    /:\s*$/.test(text) ||
    (words.length > 1 && /\bNO\.?\s*$/i.test(text)) ||
    (words.length > 0 && !/\d/.test(text) && words.every((word) => fieldWords.has(word) || otherFieldWords.has(word)))
  );
}

interface Box {
  readonly line: PageLine;
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

function boxOf(line: PageLine): Box {
  const [width, height] = [(line.width ?? 0) / 2, (line.height ?? 0) / 2];
  return { line, left: line.fx - width, right: line.fx + width, top: line.fy - height, bottom: line.fy + height };
}

/** Of several values the one nearest to the lower right corner counts. */
function betterOf(known: FieldValue | null, found: FieldValue | null): FieldValue | null {
  const score = ({ fx, fy, isSure }: FieldValue) => fx + fy + (isSure ? 2 : 0);
  return !known || (found && score(found) > score(known)) ? found : known;
}

/** Reads the fields of a sheet. */
export function titleFields(lines: readonly PageLine[]): TitleFields {
  const boxes = lines.map(boxOf);
  const names = boxes.filter(({ line }) => namesField(line.text));
  const values = boxes.filter((box) => !names.includes(box));
  let number: FieldValue | null = null;
  let title: FieldValue | null = null;
  const fields = boxes.filter(({ line }) => /^\s*(?:sheet|drawing|drg|dwg|title)\b/i.test(line.text));
  for (const field of fields.slice(-MAX_FIELDS)) {
    const { line } = field;
    const text = line.text.trim();
    const [isTitle, titleBeside = ""] = TITLE_FIELD.exec(text) ?? [];
    const [, isNumber, numberBeside = ""] = NUMBER_FIELD.exec(text) ?? [];
    const beside = isTitle === undefined ? numberBeside : titleBeside;
    const held = beside ? [{ ...boxOf(line), line: { ...line, text: beside } }] : valuesAt(field, names, values);
    const foundNumber = isTitle === undefined ? numberOf(held, isNumber !== undefined) : null;
    number = betterOf(number, foundNumber);
    // Some name the title's field "Drawing".
    const holdsTitle = isTitle !== undefined || (!foundNumber && isNumber === undefined && !beside);
    title = betterOf(title, holdsTitle ? titleOf(held, isTitle !== undefined) : null);
  }
  return { number, title };
}

/** What stands below the name of a field or to its right, up to the next ones, from the top down. */
function valuesAt(field: Box, names: readonly Box[], values: readonly Box[]): Box[] {
  let [right, bottom] = [field.right + MAX_BESIDE, field.bottom + MAX_BELOW];
  for (const name of names) {
    if (name === field) continue;
    const isInColumn = name.left < field.right && name.right > field.left;
    const isInRow = name.top < field.bottom && name.bottom > field.top;
    if (isInColumn && name.top >= field.bottom) bottom = Math.min(bottom, name.top);
    if (isInRow && name.left >= field.right) right = Math.min(right, name.left);
  }
  const held = values.filter(
    (value) => value.right >= field.left && value.left < right && value.line.fy >= field.top && value.line.fy < bottom,
  );
  return held.sort((a, b) => a.line.fy - b.line.fy || a.line.fx - b.line.fx);
}

function numberOf(held: readonly Box[], isSure: boolean): FieldValue | null {
  const numbers = held.flatMap(({ line: { text, fx, fy } }) => {
    const number = numberIn(text, isSure);
    return number === null ? [] : [{ text: number, fx, fy, isSure }];
  });
  return numbers.length < LISTED_NUMBERS ? (numbers[0] ?? null) : null;
}

/** With the lines that go on below the first. */
function titleOf(held: readonly Box[], isSure: boolean): FieldValue | null {
  const [first, ...others] = held.filter(({ line }) => !isNoTitle(line.text));
  if (!first || held.length >= LISTED_TITLES) return null;
  const { fx, fy, height = 0 } = first.line;
  const texts = [first.line.text.trim()];
  let last = fy;
  for (const { line } of others) {
    const isSameSize = Math.abs((line.height ?? 0) - height) <= 0.15 * height;
    if (!isSameSize || line.fy === last || line.fy - last > LINE_SPACING * height) break;
    texts.push(line.text.trim());
    last = line.fy;
  }
  return { text: texts.join(" "), fx, fy, isSure };
}

import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";

/** A word that stands on a sheet, with its centre in page units. */
export interface RoomWord extends Point {
  readonly text: string;
  readonly line: number;
}

const MAX_NAME = 80;
/** How far away a clicked word may be. */
const REACH = 72;
const MAX_SUGGESTIONS = 5;
const MAX_WORDS_OF_NAME = 4;
/** A tag and the longer name that holds it belong together when they are no further apart. */
const SAME_NAME_REACH = 200;
const MAX_NUMBERS = 4;

const UNSEEN = /[\p{Cc}\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff\ufff9-\ufffb]/gu;

/** "B12", "RM-101A", "L2.03" */
const TAG = /^\p{Lu}{1,4}[ .-]?\d{1,4}\p{Lu}?(?:[.-]\d{1,3})?$/u;
/** "101 OFFICE" */
const NUMBERED = /^\d{1,3}\p{Lu}?[ .-]\p{Lu}{2,}(?: \p{Lu}{2,}){0,3}$/u;
/** "PLANT ROOM" */
const CAPITALS = /^\p{Lu}[\p{Lu}&'/-]{2,}(?: \p{Lu}[\p{Lu}&'/-]{2,}){0,3}$/u;
const ROOM_NUMBER = /^(?:[A-Z]{1,2}[.-]?\d{1,4}[A-Z]?(?:\.\d{1,3})?|\d{1,3}\.\d{1,3}(?:\.\d{1,3})?)$/;
/** Unlike the sizes of doors and windows. */
const WORD = /\p{L}{3}/u;
/** The size of a room often stands behind its number: "G13 18.1 m²". */
const UNIT = /^(?:mm|m|m2|m²|sqm|sq\.?|sf|ft|ft2|ft²)$/i;

/** The text as a name: on one line, and without what can't be seen. */
export function cleanRoomName(text: string): string {
  const plain = text.replace(UNSEEN, " ").replace(/[<>]/g, "").replace(/\s+/g, " ").trim();
  return [...plain].slice(0, MAX_NAME).join("").trim();
}

export function wordNear(words: readonly RoomWord[], point: Point): RoomWord | null {
  let nearest: RoomWord | null = null;
  for (const word of words) {
    const distance = pointDistance(word, point);
    if (distance <= REACH && (!nearest || distance < pointDistance(nearest, point))) nearest = word;
  }
  return nearest;
}

export function roomLineText(words: readonly RoomWord[], line: number): string {
  const ofLine = words.filter((word) => word.line === line);
  return cleanRoomName(ofLine.map(({ text }) => text).join(" "));
}

/** Tells the rooms of a line with several names apart: "B12", "1.04". */
export function roomNumbers(text: string): string[] {
  const words = text.split(" ");
  const isNumber = (word: string, at: number) => ROOM_NUMBER.test(word) && !UNIT.test(words[at + 1] ?? "");
  return [...new Set(words.filter(isNumber))].slice(0, MAX_NUMBERS);
}

/** The numbers that stand in one line with a suggested name. */
export function numbersBeside(words: readonly RoomWord[], name: string): string[] {
  const lines = new Set(words.map(({ line }) => line));
  for (const line of lines) {
    const text = roomLineText(words, line);
    if (holdsWords(text, name)) return roomNumbers(text).filter((number) => number !== name);
  }
  return [];
}

interface Candidate extends Point {
  readonly text: string;
  readonly count: number;
}

/**
 * The room names and tags nearest to a place; `first` decides between equally near ones. Those inside a measured area come
 * first, and one that holds other words gets no name of its neighbours.
 */
export function nearestRooms(
  words: readonly RoomWord[],
  centre: Point,
  first: Point,
  isInside: (point: Point) => boolean = () => false,
): string[] {
  const candidates = candidatesOf(words);
  const inside = new Set(candidates.filter(isInside)); // sheets have thousands, and areas as many corners
  if (inside.size === 0 && words.some((word) => WORD.test(word.text) && isInside(word))) return [];
  const isPartOf = (part: Candidate, whole: Candidate) =>
    whole.text.length > part.text.length &&
    whole.count > part.count &&
    pointDistance(part, whole) <= SAME_NAME_REACH &&
    holdsWords(whole.text, part.text);
  const byNearness = (a: Candidate, b: Candidate) => {
    if (inside.has(a) !== inside.has(b)) return inside.has(a) ? -1 : 1;
    const difference = pointDistance(a, centre) - pointDistance(b, centre);
    return Math.abs(difference) > 1e-6 ? difference : pointDistance(a, first) - pointDistance(b, first);
  };
  const names = new Set<string>();
  for (const candidate of candidates.toSorted(byNearness)) {
    if (names.size === MAX_SUGGESTIONS) break;
    if (!candidates.some((other) => isPartOf(candidate, other))) names.add(candidate.text);
  }
  return [...names];
}

function candidatesOf(words: readonly RoomWord[]): Candidate[] {
  const candidates: Candidate[] = [];
  for (const [at, word] of words.entries()) {
    for (let count = 1; count <= MAX_WORDS_OF_NAME && words[at + count - 1]?.line === word.line; count++) {
      const run = words.slice(at, at + count);
      const text = cleanRoomName(run.map((one) => one.text).join(" "));
      if (!isRoomName(text)) continue;
      candidates.push({ text, count, x: mean(run.map(({ x }) => x)), y: mean(run.map(({ y }) => y)) });
    }
  }
  return candidates;
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}

function isRoomName(text: string): boolean {
  return text.length >= 2 && text.length <= 40 && [TAG, NUMBERED, CAPITALS].some((pattern) => pattern.test(text));
}

function holdsWords(text: string, part: string): boolean {
  return ` ${text} `.includes(` ${part} `);
}

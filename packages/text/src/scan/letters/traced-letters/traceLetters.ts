/** Traces the letters of scanned words whose text is known. */
import { inkMapOf, inkWidth } from "../../inkMap";
import type { PixelMap } from "../../pixelMaps";
import { luminanceAt, type PixelBox, type ScanPixels, type ScanWord, upperMedian } from "../../scanPixels";
import { strokeWidth } from "../strokes";
import { inkedCharacters, inkOfGroup, joinedGroups, type LetterGroup, letterGroups } from "./letterGroups";
import { isSameLettering } from "./letterLikeness";
import { type OutlineSegment, traceOutlines } from "./letterOutlines";

/** A letter of the scan as an outline, in pixels of the picture it was traced in. */
export interface TracedLetter {
  readonly character: string;
  /** y runs downwards from the baseline. */
  readonly outline: readonly OutlineSegment[];
  readonly width: number;
  /** Its rows, from the baseline. */
  readonly top: number;
  readonly bottom: number;
  /** How high capitals of its size are, by which it is brought to another size. */
  readonly unit: number;
  /** The row of the baseline in the picture. */
  readonly baseline: number;
  readonly stroke: number;
  /** How much darker it is than the paper. */
  readonly contrast: number;
  /** To the nearer of its neighbours. */
  readonly gap: number;
}

/** One letter for each character. */
export type TracedLetters = ReadonlyMap<string, TracedLetter>;

export interface TracingLevels {
  /** What is darker is ink. */
  readonly ink: number;
  readonly paper: number;
}

/** How a line of letters lies in the picture. */
export interface WordMetrics {
  /** The row of the baseline. */
  readonly baseline: number;
  /** How high capitals are. */
  readonly unit: number;
}

export const MOST_LETTERS = 40;
const MARGIN = 3;
const LEAST_UNIT = 4;
const NO_NEIGHBOUR = 99;
/** Small letters against capitals, where the scan shows only one of them. */
const USUAL_X_HEIGHT = 0.72;
export const CAPITALS = /[A-IK-PR-Z]/;
export const X_HIGH_LETTERS = /[acemnorsuvwxz]/;
/** On the baseline. Half the signs of 3'-0" hang above it. */
const STANDING_LETTERS = /(?![gjpqy])[\p{L}\p{N}]/u;

/** Whether words are drawn with letters traced from the scan; on unless the person's settings hold a 0. */
export function tracedLettersEnabled(readSetting: (key: string) => string | null): boolean {
  return readSetting("quorvel.scanTracedLetters") !== "0";
}

export interface TracingOptions {
  /** Take only words whose ink falls apart into just as many letters. */
  readonly isStrict?: boolean;
  /** Take letters from words that look like this one, where bold and plain ones stand side by side. */
  readonly like?: ScanWord;
}

/** Strokes that differ more, against the height of capitals, belong to other lettering. */
const MOST_STROKE_OFF = 0.2;
/** More copies of a letter aren't held against each other. */
const MOST_COPIES = 6;

interface LetterCopy {
  readonly letter: TracedLetter;
  readonly score: number;
}

/** The best copy of each letter. */
export function traceLetters(
  pixels: ScanPixels,
  words: readonly ScanWord[],
  levels: TracingLevels,
  { isStrict = false, like }: TracingOptions = {},
): Map<string, TracedLetter> {
  const found = words.flatMap((word) => findLetters(pixels, word, levels.ink, isStrict) ?? []);
  const xHeight = xHeightOf(found);
  const lettersOf = (word: FoundWord) =>
    word.letters.flatMap((_, index) => traceLetter(pixels, word, index, levels, unitOf(word, xHeight)) ?? []);
  const weightOf = (word: FoundWord) => strokeWidth(word.map, word.map.on) / unitOf(word, xHeight);
  const model = like && findLetters(pixels, like, levels.ink, false);
  const modelLetters = model ? lettersOf(model) : [];
  const wanted = model ? weightOf(model) : upperMedian(found.map(weightOf));

  const copies = new Map<string, LetterCopy[]>();
  for (const word of found) {
    if (unitOf(word, xHeight) < LEAST_UNIT || Math.abs(weightOf(word) / wanted - 1) > MOST_STROKE_OFF) continue;
    const letters = lettersOf(word);
    if (!isSameLettering(modelLetters, letters)) continue;
    for (const letter of letters) {
      // Where letters touch, those beside them may have been taken for others.
      const score = letter.contrast * Math.min(1, letter.gap / 2) * (word.isApart ? 1 : 0.3);
      copies.set(letter.character, [...(copies.get(letter.character) ?? []), { letter, score }]);
    }
  }
  return new Map([...copies].map(([character, all]) => [character, bestCopy(all)]));
}

/** The best one that looks like most others: a letter that doesn't was read or cut wrongly. */
function bestCopy(copies: readonly LetterCopy[]): TracedLetter {
  const best = [...copies].sort((a, b) => b.score - a.score).slice(0, MOST_COPIES);
  const isUsual = ({ letter }: LetterCopy) => {
    const others = best.filter((other) => other.letter !== letter);
    return others.filter((other) => isSameLettering([letter], [other.letter])).length >= others.length / 2;
  };
  return (best.find(isUsual) ?? best[0]!).letter;
}

/** Where a word's letters stand, for others that take their place. `letters`: those traced from its block. */
export function measureTracedWord(
  pixels: ScanPixels,
  word: ScanWord,
  levels: TracingLevels,
  letters: TracedLetters,
): WordMetrics | null {
  const found = findLetters(pixels, word, levels.ink, false);
  if (!found) return null;
  const heightOf = (kind: RegExp) =>
    upperMedian(
      [...letters.values()].filter(({ character }) => kind.test(character)).map(({ top, unit }) => -top / unit),
    );
  const unit = unitOf(found, heightOf(X_HIGH_LETTERS) || USUAL_X_HEIGHT);
  return unit < LEAST_UNIT ? null : { baseline: found.crop.y1 + found.baseline, unit };
}

interface FoundLetter {
  readonly character: string;
  readonly group: LetterGroup;
  readonly gap: number;
}

/** A word's ink, and those of its letters that stand alone in it. */
interface FoundWord {
  readonly crop: PixelBox;
  readonly map: PixelMap;
  readonly labels: Int32Array;
  readonly letters: readonly FoundLetter[];
  /** The row in the crop. */
  readonly baseline: number;
  /** Whether no letters touch. */
  readonly isApart: boolean;
}

function findLetters(pixels: ScanPixels, word: ScanWord, inkLevel: number, isStrict: boolean): FoundWord | null {
  const characters = inkedCharacters(word.text);
  const { x1, y1, x2, y2 } = word.box;
  if (characters.length === 0 || characters.length > MOST_LETTERS || ![x1, y1, x2, y2].every(Number.isFinite))
    return null;
  const crop = {
    x1: Math.floor(x1) - MARGIN,
    y1: Math.floor(y1) - MARGIN,
    x2: Math.ceil(x2) + MARGIN,
    y2: Math.ceil(y2) + MARGIN,
  };
  const [width, height] = [crop.x2 - crop.x1, crop.y2 - crop.y1];
  const inner = height - 2 * MARGIN;
  if (width < 3 || height < 3 || width * height > pixels.width * pixels.height * 2) return null;
  const map = inkMapOf(pixels, crop, inkLevel);
  const least = Math.max(3, Math.round(0.004 * inner ** 2));
  const { labels, groups: pieces } = letterGroups(map, (component) => {
    const { box } = component;
    const centre = (box.x1 + box.x2) / 2;
    const inside = Math.min(box.y2, height - MARGIN) - Math.max(box.y1, MARGIN);
    return component.pixels >= least && centre >= 2 && centre <= width - 2 && inside > (box.y2 - box.y1) / 2;
  });
  const groups = withWholeQuotes(pieces, characters);
  if (isStrict && groups.length !== characters.length) return null;
  const merged = mergedToCount(groups, characters.length, Math.max(2, inner / 6));
  const letters = assignLetters(merged, characters);
  if (!letters || letters.length === 0) return null;
  const standing = letters.filter(({ character }) => STANDING_LETTERS.test(character));
  const bottoms = (standing.length > 0 ? standing : letters).map(({ group }) => group.box.y2);
  return { crop, map, labels, letters, baseline: upperMedian(bottoms), isApart: merged.length === characters.length };
}

/** Joins the two strokes of each sign for inches. */
function withWholeQuotes(pieces: readonly LetterGroup[], characters: readonly string[]): readonly LetterGroup[] {
  const counts = characters.map((character) => (/["\u201c\u201d]/.test(character) ? 2 : 1));
  if (pieces.length === characters.length || pieces.length !== counts.reduce((sum, count) => sum + count, 0))
    return pieces;
  let next = 0;
  return counts.map((count) => {
    next += count;
    return count === 1 ? pieces[next - 1]! : joinedGroups(pieces[next - 2]!, pieces[next - 1]!);
  });
}

/** Joins the nearest neighbours while there are more groups than letters. */
function mergedToCount(groups: readonly LetterGroup[], count: number, mostGap: number): LetterGroup[] {
  const merged = [...groups];
  while (merged.length > count) {
    const gaps = merged.slice(1).map(({ box }, index) => box.x1 - merged[index]!.box.x2);
    const least = Math.min(...gaps);
    if (least > mostGap) break;
    const at = gaps.indexOf(least);
    merged.splice(at, 2, joinedGroups(merged[at]!, merged[at + 1]!));
  }
  return merged;
}

/** The groups that hold a single letter. Wide ones hold several; null when the letters don't come out even. */
function assignLetters(groups: readonly LetterGroup[], characters: readonly string[]): FoundLetter[] | null {
  const widths = groups.map(({ box }) => box.x2 - box.x1);
  const usual = widths.reduce((sum, width) => sum + width, 0) / characters.length;
  const isEven = groups.length === characters.length;
  const shares = widths.map((width) => (isEven ? 1 : Math.max(1, Math.round(width / usual))));
  if (shares.reduce((sum, share) => sum + share, 0) !== characters.length) return null;
  let next = 0;
  return groups.flatMap((group, index) => {
    const character = characters[next]!;
    next += shares[index]!;
    if (shares[index] !== 1) return [];
    const [before, after] = [groups[index - 1], groups[index + 1]];
    const gaps = [before && group.box.x1 - before.box.x2, after && after.box.x1 - group.box.x2];
    return { character, group, gap: Math.min(...gaps.map((gap) => gap ?? NO_NEIGHBOUR)) };
  });
}

/** The heights above the baseline of the word's letters of one kind. */
function heightsOf({ letters, baseline }: FoundWord, kind: RegExp): number[] {
  return letters.filter(({ character }) => kind.test(character)).map(({ group }) => baseline - group.box.y1);
}

/** Small letters against capitals in these words. */
function xHeightOf(words: readonly FoundWord[]): number {
  const small = upperMedian(words.flatMap((word) => heightsOf(word, X_HIGH_LETTERS)));
  const capital = upperMedian(words.flatMap((word) => heightsOf(word, CAPITALS)));
  return small > 0 && capital > small ? small / capital : USUAL_X_HEIGHT;
}

function unitOf(word: FoundWord, xHeight: number): number {
  const capitals = heightsOf(word, /[A-IK-PR-Z0-9]/);
  if (capitals.length > 0) return upperMedian(capitals);
  const small = heightsOf(word, X_HIGH_LETTERS);
  if (small.length > 0) return upperMedian(small) / xHeight;
  return upperMedian(word.letters.map(({ group }) => group.box.y2 - group.box.y1));
}

function traceLetter(
  pixels: ScanPixels,
  { crop, map, labels, letters, baseline }: FoundWord,
  index: number,
  levels: TracingLevels,
  unit: number,
): TracedLetter | null {
  const { character, group, gap } = letters[index]!;
  const { x1, y1, x2, y2 } = group.box;
  const isCut = x1 <= 0 || y1 <= 0 || x2 >= map.width || y2 >= map.height;
  if (isCut || gap < 1) return null;
  const ink = inkOfGroup(map, labels, group);
  const outline = traceOutlines(ink);
  if (outline.length === 0) return null;
  const inkLevels: number[] = [];
  for (let pixel = 0; pixel < ink.on.length; pixel++) {
    const [x, y] = [crop.x1 + x1 + (pixel % ink.width), crop.y1 + y1 + Math.floor(pixel / ink.width)];
    if (ink.on[pixel]) inkLevels.push(luminanceAt(pixels, y * pixels.width + x));
  }
  const moved = ({ x, y }: { x: number; y: number }) => ({ x, y: y + y1 - baseline });
  return {
    character: checkedUOrV(character, ink),
    outline: outline.map(({ from, control, to }) => ({
      from: moved(from),
      ...(control && { control: moved(control) }),
      to: moved(to),
    })),
    width: x2 - x1,
    top: y1 - baseline,
    bottom: y2 - baseline,
    unit,
    baseline: crop.y1 + baseline,
    stroke: strokeWidth(ink, ink.on),
    contrast: levels.paper - upperMedian(inkLevels),
    gap,
  };
}

/** Text recognition mixes them up; a V comes to a point below. */
function checkedUOrV(character: string, ink: PixelMap): string {
  if (!/^[UVuv]$/.test(character)) return character;
  const part = Math.max(1, Math.round(ink.height / 8));
  const isV = inkWidth(ink, ink.height - part, ink.height) < 0.55 * inkWidth(ink, 0, part);
  const isCapital = character === character.toUpperCase();
  return isV ? (isCapital ? "V" : "v") : isCapital ? "U" : "u";
}

/** Letters that a block lacks, taken from other blocks of the sheet with the same lettering. */
import type { ScanPixels, ScanWord } from "../../scanPixels";
import { upperMedian } from "../../scanPixels";
import { inkedCharacters } from "./letterGroups";
import { isSameLettering } from "./letterLikeness";
import {
  CAPITALS,
  type TracedLetter,
  type TracedLetters,
  type TracingLevels,
  traceLetters,
  X_HIGH_LETTERS,
} from "./traceLetters";

export interface LetteringSummary {
  /** The height of capitals and of small letters; null where there are none. */
  readonly cap: number | null;
  readonly x: number | null;
  readonly stroke: number;
}

/** Null where the letters show too little. */
function letteringSummary(letters: TracedLetters): LetteringSummary | null {
  const all = [...letters.values()];
  const heightOf = (kind: RegExp) => {
    const heights = all.filter(({ character }) => kind.test(character)).map(({ top }) => -top);
    return heights.length > 0 ? upperMedian(heights) : null;
  };
  const summary = {
    cap: heightOf(CAPITALS),
    x: heightOf(X_HIGH_LETTERS),
    stroke: upperMedian(all.map(({ stroke }) => stroke).filter((stroke) => stroke > 0)),
  };
  return summary.stroke > 0 && (summary.cap !== null || summary.x !== null) ? summary : null;
}

export interface LetteringMatch {
  readonly ok: boolean;
  /** How many times as high the own letters are, in their pictures' pixels. */
  readonly factor: number;
  /** Why they don't match. */
  readonly why: string;
}

const MOST_HEIGHT_OFF = 0.2;
const MOST_STROKE_OFF = 0.15;

/** Whether two blocks have the same lettering on paper. The scales are pixels a point. */
export function compareLettering(
  own: LetteringSummary,
  ownScale: number,
  other: LetteringSummary,
  otherScale: number,
): LetteringMatch {
  const heights = [
    [own.cap, other.cap],
    [own.x, other.x],
  ].find(([a, b]) => a && b) as [number, number] | undefined;
  if (!heights) return { ok: false, factor: 1, why: "no height to compare" };
  const factor = heights[0] / heights[1];
  const off = (mine: number, theirs: number) => Math.abs(theirs / otherScale / (mine / ownScale) - 1);
  const percent = (share: number) => `${Math.round(100 * share)} percent off`;
  const heightOff = off(...heights);
  if (heightOff > MOST_HEIGHT_OFF) return { ok: false, factor, why: `height ${percent(heightOff)}` };
  const strokeOff = off(own.stroke, other.stroke);
  if (strokeOff > MOST_STROKE_OFF) return { ok: false, factor, why: `stroke ${percent(strokeOff)}` };
  return { ok: true, factor, why: "" };
}

/** Another block of the sheet whose letters may be borrowed. */
export interface LetterSource {
  readonly id: string;
  readonly pixels: ScanPixels;
  /** Pixels a point. */
  readonly scale: number;
  readonly words: readonly ScanWord[];
  readonly distance: number;
  readonly isOnSameLine: boolean;
}

export interface BorrowOptions {
  /** Characters that aren't to be borrowed. */
  readonly exclude?: ReadonlySet<string>;
  readonly maxBlocks?: number;
  readonly milliseconds?: number;
  /** The letters of each block that was traced, by its id. */
  readonly cache?: Map<string, TracedLetters>;
  readonly now?: () => number;
}

export interface BorrowedLetters {
  /** The own letters, and those borrowed. */
  readonly letters: TracedLetters;
  /** For each letter of the word: "own", the id of the block it came from, or "face". */
  readonly source: readonly string[];
  /** How many blocks were traced. */
  readonly searched: number;
  readonly milliseconds: number;
  /** Why a block gave nothing, by its id. */
  readonly skipped: ReadonlyMap<string, string>;
}

/** `scale`: pixels a point of the picture that the own letters were traced in. */
export function borrowSheetLetters(
  word: string,
  own: TracedLetters,
  scale: number,
  blocks: readonly LetterSource[],
  levels: TracingLevels,
  { exclude, maxBlocks = 12, milliseconds = 250, cache = new Map(), now = () => performance.now() }: BorrowOptions = {},
): BorrowedLetters {
  const start = now();
  const wanted = inkedCharacters(word);
  const missing = new Set(wanted.filter((character) => !own.has(character) && !exclude?.has(character)));
  const summary = letteringSummary(own);
  const ownUnit = upperMedian([...own.values()].map(({ unit }) => unit));
  const letters = new Map<string, TracedLetter>(own);
  const sources = new Map<string, string>([...own.keys()].map((character) => [character, "own"]));
  const skipped = new Map<string, string>();
  let searched = 0;
  const nearest = [...blocks].sort(
    (a, b) => Number(b.isOnSameLine) - Number(a.isOnSameLine) || a.distance - b.distance,
  );
  for (const block of summary ? nearest : []) {
    if (missing.size === 0 || searched >= maxBlocks) break;
    if (now() - start > milliseconds) {
      skipped.set(block.id, "time cap");
      break;
    }
    if (!block.words.some(({ text }) => [...text].some((character) => missing.has(character)))) continue;
    const traced = cache.get(block.id) ?? traceLetters(block.pixels, block.words, levels, { isStrict: true });
    cache.set(block.id, traced);
    searched++;
    const other = letteringSummary(traced);
    const match = other && summary && compareLettering(summary, scale, other, block.scale);
    if (!match?.ok || !isSameLettering([...own.values()], [...traced.values()])) {
      skipped.set(block.id, match ? match.why || "different lettering" : "no letters traced");
      continue;
    }
    for (const character of missing) {
      const letter = traced.get(character);
      if (!letter) continue;
      letters.set(character, { ...letter, unit: ownUnit / match.factor });
      sources.set(character, block.id);
      missing.delete(character);
    }
  }
  const source = wanted.map((character) => sources.get(character) ?? "face");
  return { letters, source, searched, milliseconds: now() - start, skipped };
}

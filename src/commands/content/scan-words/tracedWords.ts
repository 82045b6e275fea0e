/** Draws words with the scan's own letters, and with those of other texts on the sheet. */
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight } from "@quorvel/core/geometry/rect";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { faceLetterMask } from "@quorvel/text/scan/letters/scanFaces";
import { composeTracedWord } from "@quorvel/text/scan/letters/traced-letters/composeTracedWord";
import { borrowSheetLetters, type LetterSource } from "@quorvel/text/scan/letters/traced-letters/sheetLetters";
import {
  measureTracedWord,
  type TracedLetters,
  traceLetters,
} from "@quorvel/text/scan/letters/traced-letters/traceLetters";
import { freeRoom, inkedWords, type MeasuredScan, wordsOnScan } from "./measuredScan";
import type { LetterBandArea } from "./sheetLetters";
import type { ChangedWord } from "./wordChanges";
import type { DrawnWord } from "./wordPatch";

export interface TracedWord {
  readonly drawn: DrawnWord;
  /** The letters that were traced, those among them that the text itself has, and those drawn in the typeface. */
  readonly characters: string;
  readonly own: string;
  readonly faced: string;
}

const MOST_SOURCES = 24;
/** In heights of capitals, for marks above them and for tails. */
const ABOVE = 1.5;
const BELOW = 0.6;

/** The letters that can be traced for an edit. */
export class TracedSheet {
  readonly #sources: readonly LetterSource[];
  readonly #cache = new Map<string, TracedLetters>();

  constructor(
    private readonly scan: MeasuredScan,
    block: TextBlock,
    bands: readonly LetterBandArea[],
  ) {
    this.#sources = letterSources(scan, block, bands);
  }

  get #levels() {
    return { ink: this.scan.middle, paper: this.scan.levels.paper };
  }

  /** Null where too few letters can be had, or the word has no room. Letters that were avoided come from the typeface. */
  draw(old: ChangedWord, face: string, avoided: ReadonlySet<string>): TracedWord | null {
    const { area, outline } = this.scan;
    const { word, text, box } = old;
    // A block may hold bold and plain words: the new one takes its letters from those like the old one.
    const like = { text, box };
    const own = traceLetters(area, inkedWords(this.scan.words), this.#levels, { like });
    const usable = new Map([...own].filter(([character]) => !avoided.has(character)));
    const options = { exclude: avoided, cache: this.#cache };
    const { letters } = borrowSheetLetters(word, usable, area.scale, this.#sources, this.#levels, options);
    if (![...word].some((character) => letters.has(character))) return null;
    const metrics = measureTracedWord(area, like, this.#levels, own);
    if (!metrics) return null;
    const { baseline, unit } = metrics;
    const top = Math.floor(baseline - ABOVE * unit);
    const height = Math.ceil(baseline + BELOW * unit) - top;
    const faceLetter = (character: string) => faceLetterMask(face, character, outline / unit);
    const compose = (width: number) =>
      composeTracedWord(word, letters, faceLetter, { width, height, baseline: baseline - top, unit });
    const width = box.x2 - box.x1;
    const inPlace = compose(width);
    const wider = Math.min(inPlace.need, width + freeRoom(this.scan, box));
    const { mask, traced, faced } = wider > width ? compose(wider) : inPlace;
    if (!mask) return null;
    const ownCharacters = [...traced].filter((character) => usable.has(character)).join("");
    return { drawn: { mask, x: box.x1, y: top }, characters: traced, own: ownCharacters, faced };
  }
}

/** Texts of the sheet, those on the same line first. */
function letterSources(scan: MeasuredScan, block: TextBlock, bands: readonly LetterBandArea[]): LetterSource[] {
  const sources = bands.flatMap(({ area, blocks }) =>
    blocks.map((other): LetterSource => {
      const words = inkedWords(wordsOnScan(area, other, { ink: scan.middle, faint: scan.darkLevel }));
      const overlap = Math.min(other.bounds.y2, block.bounds.y2) - Math.max(other.bounds.y1, block.bounds.y1);
      return {
        id: other.id,
        pixels: area,
        scale: area.scale,
        words,
        distance: pointDistance(rectCentre(other.bounds), rectCentre(block.bounds)),
        isOnSameLine: overlap > 0.5 * Math.min(rectHeight(other.bounds), rectHeight(block.bounds)),
      };
    }),
  );
  return sources
    .sort((a, b) => Number(b.isOnSameLine) - Number(a.isOnSameLine) || a.distance - b.distance)
    .slice(0, MOST_SOURCES);
}

/** Changes words of a scan with letters that are copied from it pixel by pixel. */

import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import {
  cutLibraryLetters,
  cutWordLetters,
  glyphInkGrey,
  type LetterGlyph,
  type LibraryLetter,
} from "@quorvel/text/scan/letters/letterCutouts";
import { drawStrokeLetter } from "@quorvel/text/scan/letters/strokeLetters";
import {
  composeWordPicture,
  type WordPictureResult,
  wordPicturePlace,
} from "@quorvel/text/scan/letters/word-pictures/composeWordPicture";
import { checkPOrLShape, deriveMissingLetters } from "@quorvel/text/scan/letters/word-pictures/derivedLetters";
import { paperAround, patchPaperFromScan } from "@quorvel/text/scan/letters/word-pictures/paperPatches";
import { upperMedian } from "@quorvel/text/scan/scanPixels";
import type { WordPicture } from "@quorvel/text/scan/word-edits/placeWordPictures";
import { freeRoom, inkedWords, type MeasuredScan, wordsOnScan } from "./measuredScan";
import { toPage, toPixels } from "./scanArea";
import type { LetterBandArea } from "./sheetLetters";
import { type ChangedWord, tooLong } from "./wordChanges";

const PAPER_RING = 6;
const USUAL_STROKE = 0.05;
/** Round the word's recognised box, in heights of it. */
const ROOM = 0.22;

/**
 * Returns one picture for each changed word, in the same order, or throws at the first that can't
 * be built.
 */
export function drawCopiedWords(
  scan: MeasuredScan,
  changed: readonly ChangedWord[],
  bands: readonly LetterBandArea[],
): WordPicture[] {
  // This first cut, without a line height, only tells which letters the text has itself and how
  // grey they are. copyWord cuts again for the height of its line.
  const { glyphs } = cutWordLetters(scan.area, inkedWords(scan.words), scan.levels, null);
  // Only A to Z count here, so a missing digit alone doesn't bring in the letters of the bands.
  const letters = changed.flatMap(({ word }) => word.match(/[A-Za-z]/g) ?? []);
  const isShort = letters.some((letter) => !glyphs.has(letter));
  const library = isShort ? bands.flatMap((band) => lettersOfBand(scan, band)) : [];
  const greys = [...glyphs.values()].map(glyphInkGrey).filter((grey) => grey !== null);
  // One choice serves the whole edit; with one per word, a borrowed letter could look different
  // from word to word.
  const choice = new LetterChoice(library, upperMedian(greys, scan.levels.ink));
  return changed.map((word) => copyWord(scan, word, choice));
}

function lettersOfBand({ middle, darkLevel, levels }: MeasuredScan, { area, blocks }: LetterBandArea): LibraryLetter[] {
  // The words of a band are told from paper by the grey levels of the edited scan, not by levels
  // of their own.
  const words = blocks.flatMap((block) => inkedWords(wordsOnScan(area, block, { ink: middle, faint: darkLevel })));
  return cutLibraryLetters(area, words, levels);
}

const SIMILAR_HEIGHT = 1.6;

/** Picks letters of the sheet, for each character the same one throughout an edit. */
class LetterChoice {
  /**
   * Keyed by character alone: the first word that lacks a character settles it, and later words
   * take that letter without a new look at heights.
   */
  readonly #chosen = new Map<string, LibraryLetter>();

  constructor(
    private readonly library: readonly LibraryLetter[],
    private readonly grey: number,
  ) {}

  /** The own letters that have the right shape, and others for what is missing. */
  lettersFor(word: string, own: ReadonlyMap<string, LetterGlyph>, height: number): Map<string, LetterGlyph> {
    // A new map, so what is added here and in copyWord doesn't get into the cut letters. An own
    // letter that fails the shape check is replaced like a missing one.
    const glyphs = new Map([...own].filter(([character, glyph]) => checkPOrLShape(character, glyph)));
    for (const character of word) {
      if (glyphs.has(character)) continue;
      const letter = this.#chosen.get(character) ?? this.#likest(character, height);
      // The character stays out of the map. copyWord goes on to derived letters, and gives
      // composeWordPicture a way to draw what is still missing.
      if (!letter) continue;
      this.#chosen.set(character, letter);
      glyphs.set(character, letter.glyph);
    }
    return glyphs;
  }

  #likest(character: string, height: number): LibraryLetter | null {
    const misfit = (letter: LibraryLetter) =>
      Math.abs(Math.log(letter.wordHeight / height)) + Math.abs(letter.grey - this.grey) / 255;
    const [best] = this.library
      .filter((letter) => letter.character === character && checkPOrLShape(character, letter.glyph))
      .filter(({ wordHeight }) => Math.max(wordHeight / height, height / wordHeight) <= SIMILAR_HEIGHT)
      .sort((a, b) => misfit(a) - misfit(b));
    return best ?? null;
  }
}

function copyWord(scan: MeasuredScan, old: ChangedWord, choice: LetterChoice): WordPicture {
  const { area, colours, levels, lettering, middle } = scan;
  const { word, seed } = old;
  // From here on places are in pixels of the area, until toPage turns the finished box back.
  const own = toPixels(area, rectFromQuad(old.run.quad));
  const { box, line } = wordPicturePlace(old, word, inflateRect(own, ROOM * rectHeight(own)));
  const [width, height] = [rectWidth(box), rectHeight(box)];
  const { glyphs: cut, gap } = cutWordLetters(area, inkedWords(scan.words), levels, line.height);
  const glyphs = choice.lettersFor(word, cut, line.height);
  deriveMissingLetters(glyphs, word);
  // Paper is taken anew for each width, since the box decides what lies around it. With middle
  // 140, paper 240 and ink 40, the surroundings are cut at 190, but the paper ring at 140.
  const compose = (wide: number): WordPictureResult => {
    const around = {
      pixels: area,
      box: { ...box, x2: box.x1 + wide },
      paperCut: middle + 0.25 * (levels.paper - levels.ink),
    };
    return composeWordPicture({
      ...{ text: word, width: wide, height, line, glyphs, gap, around, seed },
      patchPaper: patchPaperFromScan,
      paper: paperAround({ ...around, paperCut: middle }, PAPER_RING, levels.ink),
      ink: [colours.ink.r, colours.ink.g, colours.ink.b],
      stroke: Math.max(1, (lettering?.stroke ?? USUAL_STROKE) * line.height),
      drawMissing: drawStrokeLetter,
    });
  };
  let wide = width;
  let result = compose(wide);
  if (!result.ok && result.why === "too-wide") {
    // Widens by what is lacking, as far as there is free room: width 100, need 130 and room 20
    // give 120. That second try may still be too wide and then ends in tooLong; without free room
    // there is none.
    wide += Math.min(result.need - width, freeRoom(scan, old.box));
    if (wide > width) result = compose(wide);
  }
  if (!result.ok) {
    if (result.why === "too-wide") throw tooLong(old);
    if (result.why === "missing") throw new Error(`The scan has no letters to build "${word}".`);
    throw new Error("This scanned word could not be changed.");
  }
  const rect = toPage(area, { ...box, x2: box.x1 + wide });
  // How far the picture goes past the right end of the old run, plus 0.5: an end moved from 100 to
  // 106 gives 6.5, a shorter word 0.5.
  const reach = Math.max(0, rect.x2 - old.run.bounds.x2) + 0.5;
  // Width and height count pixels of rgb, while rect, reach and length are in page units.
  return { id: old.run.id, text: word, width: wide, height, rgb: result.rgb, rect, reach, length: rect.x2 - rect.x1 };
}

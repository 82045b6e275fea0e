import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectHeight } from "@quorvel/core/geometry/rect";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { measureScanShape } from "@quorvel/text/scan/letters/scanShape";
import { hollowLettering } from "@quorvel/text/scan/letters/traced-letters/hollowLettering";
import { roomToRight } from "@quorvel/text/scan/letters/word-pictures/paperPatches";
import {
  type InkLevels,
  inkLevels,
  type PaperAndInk,
  type PixelBox,
  type ScanWord,
} from "@quorvel/text/scan/scanPixels";
import { guessScanFamily, type ScanFamilyGuess } from "@quorvel/text/scan/style/familyGuess";
import { measureScanLettering, type ScanLettering } from "@quorvel/text/scan/style/lettering";
import { scanPaperAndInk } from "@quorvel/text/scan/style/paperAndInk";
import { guessScanFace } from "@quorvel/text/scan/word-edits/scanFace";
import { scanWordsInLines } from "@quorvel/text/scan/word-edits/scanWords";
import { findInkBoxes, inkSearchBox, type SearchLevels } from "./inkBoxes";
import { type ScanArea, toPixels } from "./scanArea";

/** A recognised word, and where its ink is in the picture; null where none was found. */
export interface WordOnScan {
  readonly run: TextObject;
  readonly text: string;
  readonly box: PixelBox | null;
}

/** The picture round a text, and all that it tells. */
export interface MeasuredScan {
  readonly area: ScanArea;
  readonly colours: PaperAndInk;
  readonly levels: InkLevels;
  /** What is darker is ink, if only its soft edge. */
  readonly darkLevel: number;
  readonly middle: number;
  /** In the order in which they are read. */
  readonly words: readonly WordOnScan[];
  readonly lettering: ScanLettering | null;
  readonly family: ScanFamilyGuess;
  /** The stroke's width of hollow letters, in pixels; 0 for others. */
  readonly outline: number;
}

const HOLLOW_SHARE = 0.5;
const THINNEST_OUTLINE = 0.2;

/** The block is level, as the picture is. */
export function measureScan(area: ScanArea, block: TextBlock): MeasuredScan {
  const colours = scanPaperAndInk(area, 0.5 * block.style.size * area.scale);
  const levels = inkLevels(colours);
  const darkLevel = levels.paper - 0.25 * (levels.paper - levels.ink);
  const middle = (levels.paper + levels.ink) / 2;
  const words = wordsOnScan(area, block, { ink: middle, faint: darkLevel });
  const searched = words.map(({ run }) => toPixels(area, inkSearchBox(rectFromQuad(run.quad))));
  const lettering = measureScanLettering(area, searched, colours);
  const serif = measureScanShape(area, inkedWords(words), levels)?.serif;
  const family = guessScanFamily(guessScanFace(block), lettering, serif);
  Object.assign(globalThis, { __scanFace44: { get: () => ({ ...family, lettering }) } }); // for a look from the browser's console
  const isHollow =
    family.outline ||
    (lettering !== null && hollowLettering(area, inkedWords(words), darkLevel, null).share >= HOLLOW_SHARE);
  const outline =
    lettering && isHollow ? Math.max(THINNEST_OUTLINE * area.scale, lettering.stroke * lettering.height) : 0;
  return { area, colours, levels, darkLevel, middle, words, lettering, family, outline };
}

export function wordsOnScan(area: ScanArea, block: TextBlock, levels: SearchLevels): WordOnScan[] {
  const words = scanWordsInLines(block);
  const searched = words.map(({ run }) => toPixels(area, inkSearchBox(rectFromQuad(run.quad))));
  const boxes = findInkBoxes(area, searched, levels);
  return words.map(({ run, text }, index) => ({ run, text, box: boxes[index]! }));
}

export function inkedWords(words: readonly WordOnScan[]): ScanWord[] {
  return words.flatMap(({ text, box }) => (box ? [{ text, box }] : []));
}

/** In heights of a word: nobody means longer ones to take its place. */
const MOST_ROOM = 6;

/** How many columns right of a word may be drawn on, so that the next ink stays clear. */
export function freeRoom({ area, darkLevel }: MeasuredScan, box: PixelBox): number {
  const height = rectHeight(box);
  return Math.min(MOST_ROOM * height, Math.max(0, roomToRight(area, box, darkLevel) - Math.ceil(height / 3)));
}

/*
 * Estimates what share of a scan's letters are drawn as outlines rather than solid strokes. Each
 * word's ink is cut into one group per character, and only characters whose plain shape encloses
 * nothing are kept. Each kept letter yields the enclosed share of its box, and those reaching a
 * threshold count as hollow.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectArea } from "@quorvel/core/geometry/rect";
import { inkMapOf, openPaper } from "../../inkMap";
import { dilateByDisc, type PixelMap } from "../../pixelMaps";
import { isFiniteBox, type ScanPixels, type ScanWord } from "../../scanPixels";
import { inkedCharacters, inkOfGroup, letterGroups } from "./letterGroups";
import { MOST_LETTERS } from "./traceLetters";

export interface HollowLettering {
  /** Of the letters that were looked at. */
  readonly share: number;
  readonly letters: number;
  readonly hollow: number;
  /** How much of each letter's box is enclosed. */
  readonly holes: readonly number[];
}

const MOST_WORDS = 60;
const MOST_PIXELS = 400_000;
const MARGIN = 2;
/** Letters that enclose nothing unless they are hollow. */
const OPEN_LETTERS = /^[CE-NSTU-Zcfhk-nr-z12357]$/;
const LEAST_HOLE = 0.1;

/** How many letters are drawn as outlines. `outline`: their stroke's width in pixels, where it is known. */
export function hollowLettering(
  pixels: ScanPixels,
  words: readonly ScanWord[],
  inkLevel: number,
  outline: number | null,
): HollowLettering {
  // The limit comes before any test, so words that yield no letters use it up too.
  const holes = words.slice(0, MOST_WORDS).flatMap((word) => holesOfWord(pixels, word, inkLevel, outline));
  const hollow = holes.filter((share) => share >= LEAST_HOLE).length;
  const share = holes.length === 0 ? 0 : Math.round((1000 * hollow) / holes.length) / 1000;
  return { share, letters: holes.length, hollow, holes };
}

function holesOfWord(pixels: ScanPixels, { text, box }: ScanWord, inkLevel: number, outline: number | null): number[] {
  const characters = inkedCharacters(text);
  if (characters.length === 0 || characters.length > MOST_LETTERS || !isFiniteBox(box)) return [];
  const crop = {
    x1: Math.floor(box.x1) - MARGIN,
    y1: Math.floor(box.y1) - MARGIN,
    x2: Math.ceil(box.x2) + MARGIN,
    y2: Math.ceil(box.y2) + MARGIN,
  };
  const height = crop.y2 - crop.y1 - 2 * MARGIN;
  if (height <= 0 || crop.x2 - crop.x1 <= 2 * MARGIN || rectArea(crop) > MOST_PIXELS) return [];
  const map = inkMapOf(pixels, crop, inkLevel);
  // At a height of 50 a piece needs 10 pixels; below about 30 the floor of 3 holds. The height
  // test also drops a full stop, which still counts as a character, so such a word fails the count
  // below.
  const least = Math.max(3, Math.round(0.004 * height ** 2));
  const { labels, groups } = letterGroups(
    map,
    (component) => component.pixels >= least && component.box.y2 - component.box.y1 >= 0.4 * height,
  );
  // Groups and characters are paired by index, so one touching or broken letter would shift all
  // that follow.
  if (groups.length !== characters.length) return [];
  // Without a known stroke, a height of 60 gives 1.5, rounded to 2.
  const radius = clamp(Math.round(outline ?? height / 40), 1, 3);
  return groups
    .filter((_, index) => OPEN_LETTERS.test(characters[index]!))
    .map((group) => enclosedShare(inkOfGroup(map, labels, group), radius));
}

/** The share of the letter's box that can't be reached from outside through gaps wider than twice the radius. */
function enclosedShare({ width, height, on }: PixelMap, radius: number): number {
  // Thickened ink grows by the radius, so a ring of clear paper stays around it, joining all
  // sides.
  const border = 2 * radius + 1;
  const size = { width: width + 2 * border, height: height + 2 * border };
  const ink = new Uint8Array(size.width * size.height);
  for (let y = 0; y < height; y++) {
    ink.set(on.subarray(y * width, (y + 1) * width), (y + border) * size.width + border);
  }
  const closed = new Uint8Array(ink.length);
  dilateByDisc({ ...size, on: ink }, closed, radius);
  const open = openPaper({ ...size, on: closed });
  // Growing the open paper back by the same radius undoes the thickening along outer edges, which
  // would otherwise count as enclosed.
  const outside = new Uint8Array(ink.length);
  dilateByDisc(open, outside, radius);
  const enclosed = ink.reduce((count, value, pixel) => count + (value || outside[pixel] ? 0 : 1), 0);
  return enclosed / (width * height);
}

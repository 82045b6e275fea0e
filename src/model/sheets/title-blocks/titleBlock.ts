import { withPlainHyphens } from "@quorvel/core/plainHyphens";
import { isPaperSize } from "../sheetNumbers";
import { type SheetPosition, type TitleBlockRegion, titleBlockRegions } from "./regions";
import { TITLE_BLOCK_LIMITS } from "./sheetReferences";
import { fieldWords, isNoTitle, isNumberToken, type PageLine, titleFields } from "./titleFields";

/**
 * Finds a page's title block by where its text lines stand. What stands at "SHEET NO." or "TITLE" counts first. For the rest
 * every line is read once; each region then weighs what its lines hold: a sheet number, a title, and the words that title
 * blocks label their fields with.
 */

export interface SheetRead {
  /** As written. */
  readonly number: string | null;
  readonly title: string | null;
  readonly region: TitleBlockRegion | null;
}

const MAX_TITLE = 80;
const MIN_TITLE = 4;
const LONG_WORD = 8;
/** How many lines stand nearer to the sheet's corner than a number that nothing says to be the sheet's. */
const MAX_OUTSIDE = 5;

/** Shorter words beside field names are initials and the like: "Drawn by ML". */
const SHORTEST_BESIDE_FIELD = 3;

/**
 * A title stands next to the sheet's number: a hundredth of the sheet nearer to it counts as much as ten more
 * characters. Notes and addresses are longer than any title.
 */
const NEARNESS_WEIGHT = 1000;

const labelWords = new Set(["SHEET", "DWG", "DRAWING", "NUMBER", "NO", "TITLE"]);

/** Behind "Rev", "P03" is the revision and no sheet. */
const REVISION_LABEL = /^REV(?:ISION)?$/;
const REVISION = /^[A-Z]\d{1,2}$/i;

/** Most title blocks say their paper size: A1 is a sheet's number only where there is no other. */
const PAPER_SIZE_PENALTY = 10;

/** "Drawing title:" before the title itself. */
const TITLE_LABEL = /^\s*(?:(?:sheet|drawing|dwg)\s*)?(?:title|name)\b\s*[:.-]?/i;

/** By this key old and new issues of a sheet are matched; leading zeros count. */
export function titleBlockNumberKey(number: string): string {
  return withPlainHyphens(number)
    .toUpperCase()
    .replace(/\s/g, "")
    .replace(/^([A-Z]+)[-.]/, "$1");
}

export function titleWordsOf(line: string): string[] {
  const words = line.toLowerCase().split(/[^\p{L}\p{N}]+/u);
  return words.filter(Boolean).slice(0, TITLE_BLOCK_LIMITS.titleWords);
}

interface NumberFound extends SheetPosition {
  readonly text: string;
  readonly isLabelled: boolean;
  readonly score: number;
}

interface LineRead extends SheetPosition {
  readonly number: NumberFound | null;
  readonly labels: readonly string[];
  readonly title: string | null;
}

export function findTitleBlock(page: readonly PageLine[]): SheetRead {
  const texts = page.slice(0, TITLE_BLOCK_LIMITS.linesOfPage).map((line) => {
    const text = withPlainHyphens(line.text.slice(0, TITLE_BLOCK_LIMITS.line));
    return { ...line, text: text.replace(/\p{Cc}/gu, " ") }; // some fonts have those for blanks
  });
  const { number, title } = titleFields(texts);
  const read = texts.map(readLine);
  const found = number ?? title;
  const region = found && titleBlockRegions.find(({ holds }) => holds(found));
  if (!region) return findByRegion(read);
  const lines = read.filter(region.holds);
  const near = readRegion(lines, number);
  const isOfSheet = near.number !== null && (near.number.isLabelled || isOutermost(near.number, lines, region.corner));
  return {
    number: number?.text ?? (isOfSheet ? near.number.text : null),
    title: title?.text.slice(0, MAX_TITLE) ?? near.title,
    region: region.id,
  };
}

function findByRegion(read: readonly LineRead[]): SheetRead {
  let best: SheetRead = { number: null, title: null, region: null };
  let bestScore = Number.NEGATIVE_INFINITY;
  for (const { id, holds, corner, isUsual } of titleBlockRegions) {
    const lines = read.filter(holds);
    const { number, labels, title } = readRegion(lines);
    // Most sheets without a number have no title block: what stands in their corners are rooms and notes.
    if (number === null && (title === null || labels < 2)) continue;
    // Doors and details are numbered like sheets.
    if (number && !number.isLabelled && labels === 0 && !isOutermost(number, lines, corner)) continue;
    const numberScore = number === null ? 0 : number.isLabelled ? 1.5 : 1;
    const score = numberScore + 0.25 * Math.min(labels, 4) + (title === null ? 0 : 0.25) + (isUsual ? 1 : 0);
    if (score <= bestScore) continue;
    bestScore = score;
    best = { number: number?.text ?? null, title, region: id };
  }
  return best;
}

function isOutermost(place: SheetPosition, lines: readonly SheetPosition[], corner: SheetPosition): boolean {
  const distance = ({ fx, fy }: SheetPosition) => Math.hypot(fx - corner.fx, fy - corner.fy);
  return lines.filter((line) => distance(line) < distance(place)).length <= MAX_OUTSIDE;
}

function readLine({ text: line, fx, fy }: PageLine): LineRead {
  // What is not above the blank are blanks and control characters.
  const tokens = (line.match(/[!-\uffff]+/g) ?? []).slice(0, TITLE_BLOCK_LIMITS.tokensOfLine);
  const words = tokens.map((token) => token.toUpperCase().replace(/[^A-Z]/g, ""));
  const numbers = tokens.flatMap((token, index): NumberFound[] => {
    const label = words[index - 1] ?? "";
    if (!isNumberToken(token) || (REVISION_LABEL.test(label) && REVISION.test(token))) return [];
    const isLabelled = fieldWords.has(label);
    if (!isLabelled && token !== token.toUpperCase()) return [];
    // Within a sentence stand post codes, lots and standards.
    if (!isLabelled && index > 0 && index < tokens.length - 1) return [];
    const place = fx + fy + (isLabelled ? 0.5 : 0) + (tokens.length === 1 ? 0.2 : 0);
    const score = isPaperSize(token.toUpperCase()) ? place - PAPER_SIZE_PENALTY : place;
    return [{ text: token, fx, fy, isLabelled, score }];
  });
  return {
    fx,
    fy,
    number: highest(numbers),
    labels: words.filter((word) => labelWords.has(word)),
    title: titleOf(line, tokens),
  };
}

/** The first of equals. */
function highest<Item extends { readonly score: number }>(items: readonly Item[]): Item | null {
  return items.reduce<Item | null>((best, item) => (best && best.score >= item.score ? best : item), null);
}

const hasLetter = (word: string) => /\p{L}/u.test(word);
const isFieldWord = (word: string) => fieldWords.has(word.toUpperCase());

/** Null for a line that is no title: numbers, single short words and the names of fields. */
function titleOf(line: string, tokens: readonly string[]): string | null {
  if (isNoTitle(line)) return null;
  const words = titleWordsOf(line).filter(hasLetter);
  const isLongEnough = words.length > 1 || (words[0]?.length ?? 0) >= LONG_WORD;
  const withoutNumbers = tokens.filter((token) => !isNumberToken(token)).join(" ");
  const naming = titleWordsOf(withoutNumbers).filter((word) => hasLetter(word) && !isFieldWord(word));
  const shortest = words.some(isFieldWord) ? SHORTEST_BESIDE_FIELD : 1;
  if (!isLongEnough || !naming.some((word) => word.length >= shortest)) return null;
  const title = line.replace(TITLE_LABEL, "").trim();
  return title.length >= MIN_TITLE ? title : null;
}

function readRegion(
  lines: readonly LineRead[],
  known: SheetPosition | null = null,
): {
  readonly number: NumberFound | null;
  /** How many different label words. */
  readonly labels: number;
  readonly title: string | null;
} {
  const number = highest(lines.flatMap((line) => line.number ?? []));
  const titles = lines.flatMap(({ title, fx, fy }) => {
    if (title === null) return [];
    const place = known ?? number;
    const distance = place ? Math.hypot(fx - place.fx, fy - place.fy) : 0;
    return [{ title, score: Math.min(title.length, MAX_TITLE) - NEARNESS_WEIGHT * distance }];
  });
  return {
    number,
    labels: new Set(lines.flatMap(({ labels }) => labels)).size,
    title: highest(titles)?.title.slice(0, MAX_TITLE) ?? null,
  };
}

/** Finds words in the text of a file as the search does, and changes them where they stand. */

import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { readPageState } from "@quorvel/editing/content/objects/page-objects/pageState";
import { collectGarbage } from "@quorvel/editing/pages/frame/collectGarbage";
import { isSignedFile, loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { editTextBlock } from "@quorvel/text/editing/blockEdits/blockEdits";
import { type FlowedText, flowText, writeFlowed } from "@quorvel/text/editing/flowing/flowText";
import { type BlockPlaces, type BlockRange, placesInBlock } from "@quorvel/text/editing/flowing/textUnder";
import { checkTextBlockFit } from "@quorvel/text/editing/text-blocks/blockFit";
import { listTextBlocks } from "@quorvel/text/editing/text-blocks/listTextBlocks";
import type { TextBlock } from "@quorvel/text/editing/text-blocks/textBlock";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import type { SearchHit } from "@quorvel/text/search/searchHit";
import { type CompiledSearch, compileSearch } from "@quorvel/text/search/text-search/compileSearch";
import { searchableText } from "@quorvel/text/search/text-search/searchableText";
import { searchPage } from "@quorvel/text/search/text-search/searchPage";
import { loadTextFaces } from "../../content/edit-commands/textFaces";
import { Cancelled } from "./cancelled";

/**
 * `characters` bounds the text to find and the replacement alike, counted as string length.
 */
const REPLACE_LIMITS = { pages: 500, matches: 2000, characters: 200, context: 60 } as const;

const SHOWN_REASON = 80;
const SPLIT = "split across two texts, cannot be changed";
const HIDDEN = "hidden text layer of a scan left alone";
const UNREACHED = "part of a reused block, cannot be changed";
const UNTOLD = "its letters can't be told one by one";
const NO_ROOM = "not enough room below its paragraph";
const UNREADABLE = "page content could not be read";

export interface Wanted {
  readonly find: string;
  readonly caseSensitive: boolean;
}

interface TextReplacement extends Wanted {
  readonly replace: string;
  readonly allowSigned: boolean;
}

export interface Skip {
  /** Null for what concerns the whole file. */
  readonly page: PageNumber | null;
  readonly why: string;
}

export interface ReplacedText {
  /**
   * The very array that was passed in when nothing changed.
   */
  readonly bytes: Uint8Array;
  readonly found: number;
  /**
   * Counts ranges in texts rather than hits, so a hit on a text and its shadow adds two.
   */
  readonly changed: number;
  /** Texts for which a standard font drew what their own lacks. */
  readonly substituted: number;
  readonly skipped: readonly Skip[];
}

/**
 * Searches one opened copy of the bytes and edits another, page by page, so an edit never shifts
 * what the search finds later. Bad input and signed files are refused before anything is loaded
 * for editing. A match that can't be changed becomes an entry in `skipped` and doesn't stop the
 * rest.
 */
export async function replaceText(
  bytes: Uint8Array,
  change: TextReplacement,
  isCancelled: () => boolean = () => false,
): Promise<ReplacedText> {
  checkWanted(change);
  if (change.replace.length > REPLACE_LIMITS.characters) throw tooLong();
  if (!change.allowSigned && (await isSignedFile(bytes))) {
    throw new Error("Signed file: changing text would invalidate the signature");
  }
  const document = await loadPdf(bytes);
  const skipped: Skip[] = [];
  let [found, changed, substituted] = [0, 0, 0];
  const pages = await eachPage(bytes, change, async (hits, page) => {
    // Asked before each page is edited. The throw passes through `eachPage`, which closes the
    // renderer, and the half-edited document is dropped.
    if (isCancelled()) throw new Cancelled();
    const skip = (why: string) => skipped.push({ page: page + 1, why });
    if (!hits) return void skip(UNREADABLE);
    const taken = hits.slice(0, REPLACE_LIMITS.matches - found);
    found += hits.length;
    if (taken.length < hits.length) skip(`more than ${REPLACE_LIMITS.matches} matches, the rest left alone`);
    if (taken.length === 0) return;
    const outcome = await changePage(document, page, { hits: taken, change, skip });
    changed += outcome.changed;
    substituted += outcome.substituted;
  });
  // `pages` is the length of the file, not the number visited: 620 pages give "only the first 500
  // of 620 pages were searched".
  if (pages > REPLACE_LIMITS.pages) {
    skipped.push({ page: null, why: `only the first ${REPLACE_LIMITS.pages} of ${pages} pages were searched` });
  }
  // Without a change nothing is written anew, so the file keeps its bytes exactly.
  if (changed > 0) collectGarbage(document);
  return { bytes: changed > 0 ? await savePdf(document) : bytes, found, changed, substituted, skipped };
}

/**
 * Runs first in both exported searches, so an empty or overlong text fails before the file is
 * opened.
 */
function checkWanted({ find }: Wanted): void {
  if (find === "") throw new Error("Type the text to find");
  if (find.length > REPLACE_LIMITS.characters) throw tooLong();
}

const tooLong = () => new Error(`At most ${REPLACE_LIMITS.characters} characters`);

const searchFor = ({ find, caseSensitive }: Wanted): CompiledSearch => compileSearch(find, { caseSensitive });

/** Tells what the search finds on each page, null for one that can't be read. Gives the number of pages. */
async function eachPage(
  bytes: Uint8Array,
  wanted: Wanted,
  visit: (hits: readonly SearchHit[] | null, page: PageIndex) => Promise<void>,
): Promise<number> {
  const { openPdfWithRenderer } = await import("@quorvel/viewer/document/opening/openPdfWithRenderer");
  const search = searchFor(wanted);
  const shown = await openPdfWithRenderer(bytes);
  try {
    const texts = new PageTextCache(shown, { capacity: 1 });
    for (let page = 0; page < Math.min(shown.pageCount, REPLACE_LIMITS.pages); page++) {
      // Lets other work run between pages; without it a cancel could hardly arrive before the next
      // check.
      await yieldToLoop();
      // A page that fails becomes null, and the search goes on with the next.
      const text = await texts.get(page).catch(() => null);
      await visit(text && searchPage(text, search), page);
    }
    return shown.pageCount;
  } finally {
    await shown.destroy();
  }
}

/** A text of the page with what is to be changed in it. */
interface TextToChange {
  readonly block: TextBlock;
  /**
   * Half-open offsets into `block.text` that never overlap, which `replaced` relies on.
   */
  readonly ranges: readonly BlockRange[];
}

/**
 * Ties the hits of the search, placed by their quads, to the texts that can be edited. Call `note`
 * for each hit and then `texts`, before anything on the page is edited: the blocks are read once,
 * in the constructor, and the ranges are offsets into their text of that moment.
 */
class PageMatches {
  /**
   * A block whose `places` are null takes no match, but stays in the list so that `#reasonAt` can
   * say what lies there.
   */
  readonly #blocks: readonly { readonly block: TextBlock; readonly places: BlockPlaces | null }[];
  readonly #found = new Map<TextBlock, BlockRange[]>();

  constructor(
    document: PDFDocument,
    page: PageIndex,
    private readonly wanted: Wanted,
  ) {
    const state = readPageState(document, page);
    this.#blocks = listTextBlocks(document, page)
      .filter((object) => object.kind === "text")
      .map((block) => ({ block, places: placesInBlock(state, block) }));
  }

  /** Why a match can't be changed; null when it can, and is noted. */
  note({ quads }: SearchHit): string | null {
    const parts = this.#blocks.flatMap(({ block, places }) => {
      const range = places?.(quads);
      return range ? [{ block, range }] : [];
    });
    // Shadows are the same text once more.
    const whole = parts.filter(({ block, range }) => this.#isWanted(block.text.slice(range.start, range.end)));
    for (const { block, range } of whole) {
      const known = this.#found.get(block) ?? [];
      // A range that overlaps a known one is dropped, as cutting both would garble the text. With
      // 0–5 known, 4–8 is dropped (4 < 5 and 0 < 8), while 5–8 only touches and is kept.
      if (!known.some(({ start, end }) => range.start < end && start < range.end)) known.push(range);
      this.#found.set(block, known);
    }
    // One text that holds the whole match is enough, even if pieces of it lie in others.
    if (whole.length > 0) return null;
    return parts.length > 0 ? SPLIT : this.#reasonAt(quads);
  }

  texts(): TextToChange[] {
    return Array.from(this.#found, ([block, ranges]) => ({ block, ranges }));
  }

  #isWanted(text: string): boolean {
    const { find, caseSensitive } = this.wanted;
    // Where words stand apart without a blank, each reader has its own idea of how wide one is.
    const [own, wanted] = [text, find].map((each) => searchableText(each, { caseSensitive }).text.replaceAll(" ", ""));
    // A block reading "roofplan" thus answers a search for "roof plan", while a piece reading
    // "roof" doesn't and can end as `SPLIT`.
    return own === wanted;
  }

  #reasonAt([quad]: SearchHit["quads"]): string {
    const under = this.#blocks.find(({ block: { bounds } }) => {
      // The boxes must overlap on both axes; touching edges don't count. A quad of x 10–50 and y
      // 100–112 meets bounds of x 40–90 and y 105–120.
      return quad && quad[0].x < bounds.x2 && quad[1].x > bounds.x1 && quad[0].y < bounds.y2 && quad[2].y > bounds.y1;
    });
    if (!under) return UNREACHED;
    return under.block.runs.every(({ invisible }) => invisible) ? HIDDEN : UNTOLD;
  }
}

interface PageChange {
  readonly hits: readonly SearchHit[];
  readonly change: TextReplacement;
  readonly skip: (why: string) => void;
}

/**
 * Notes all hits first, lays out each changed text against the page as it was, then writes. Texts
 * that `flowText` can lay out go in one batch; the rest, and the whole batch if it fails, are
 * edited one by one.
 */
async function changePage(document: PDFDocument, page: PageIndex, { hits, change, skip }: PageChange) {
  const matches = new PageMatches(document, page, change);
  for (const hit of hits) {
    const why = matches.note(hit);
    if (why) skip(why);
  }
  const outcome = { changed: 0, substituted: 0 };
  const state = readPageState(document, page);
  const flowed: (TextToChange & { readonly text: string; readonly laidOut: FlowedText })[] = [];
  const others: (TextToChange & { readonly text: string })[] = [];
  for (const { block, ranges } of matches.texts()) {
    const text = replaced(block.text, ranges, change.replace);
    await loadTextFaces(document, text, block.style).catch(() => {}); // written with what is there
    const laidOut = flowText(state, block, text);
    const grows = laidOut !== null && laidOut.lines > block.lines.length;
    // The fit matters only when the text needs more lines than before. A reason is given for each
    // range, so a text with three matches that doesn't fit adds three skips.
    if (grows && !checkTextBlockFit(document, block, { text }).fits) for (const _ of ranges) skip(NO_ROOM);
    else if (laidOut) flowed.push({ block, ranges, text, laidOut });
    else others.push({ block, ranges, text });
  }
  // Counts are added after the edit has succeeded, so a failing text adds only skips and the next
  // ones still get their turn.
  const tryTo = (ranges: readonly BlockRange[], edit: () => number) => {
    try {
      outcome.substituted += edit();
      outcome.changed += ranges.length;
    } catch (error) {
      for (const _ of ranges) skip(`could not be edited: ${(error as Error).message.slice(0, SHOWN_REASON)}`);
    }
  };
  try {
    writeFlowed(
      document,
      flowed.map(({ laidOut }) => laidOut),
    );
    outcome.changed += flowed.reduce((sum, { ranges }) => sum + ranges.length, 0);
    outcome.substituted += flowed.filter(({ laidOut }) => laidOut.face !== null).length;
  } catch {
    others.push(...flowed); // one that can't be written keeps back no others
  }
  for (const { block, ranges, text } of others) {
    tryTo(ranges, () => {
      // Edits before this one may have altered the page, so the block is looked up anew by its old
      // text and by its bounds, with a tolerance of 0.05.
      const now = listTextBlocks(document, page).find((object) => {
        return object.kind === "text" && object.text === block.text && rectsEqual(object.bounds, block.bounds, 0.05);
      });
      if (now?.kind !== "text") throw new Error("it has moved meanwhile");
      return editTextBlock(document, now, { text }).substituted ? 1 : 0;
    });
  }
  return outcome;
}

/**
 * Works from the last range to the first, so offsets still to be used stay valid. In "cat and cat"
 * with "dog!", 8–11 gives "cat and dog!" and then 0–3 gives "dog! and dog!"; the other way round,
 * the second cut would land one character off.
 */
function replaced(text: string, ranges: readonly BlockRange[], by: string): string {
  return [...ranges]
    .sort((a, b) => b.start - a.start)
    .reduce((result, { start, end }) => result.slice(0, start) + by + result.slice(end), text);
}

/** A place where the text was found, for people to look at; or a page that couldn't be searched, with a count of 0. */
export interface FoundText {
  readonly page: PageNumber;
  readonly context: string;
  readonly count: number;
}

/** What `replaceText` would find. */
export async function findText(bytes: Uint8Array, wanted: Wanted): Promise<FoundText[]> {
  checkWanted(wanted);
  // Loaded only to tell which matches could be changed; nothing is written to it.
  const document = await loadPdf(bytes);
  const rows: FoundText[] = [];
  await eachPage(bytes, wanted, async (hits, page) => {
    if (!hits) rows.push({ page: page + 1, context: UNREADABLE, count: 0 });
    // The limit is checked before a page and not within it: with 1,990 rows, a page of 30 hits
    // still brings them to 2,020.
    if (!hits?.length || rows.length >= REPLACE_LIMITS.matches) return;
    const matches = new PageMatches(document, page, wanted);
    for (const hit of hits) {
      const why = matches.note(hit);
      const { before, match, after } = hit.context;
      rows.push({ page: page + 1, context: `${before}${match}${after}${why ? ` (${why})` : ""}`, count: 1 });
    }
  });
  return rows;
}

/** A sentence for the report. */
export function replacedText({ found, changed, substituted, skipped }: ReplacedText): string {
  if (found === 0 && skipped.length === 0) return "Found 0 matches";
  // Equal reasons on a page are told once, while the number counts every skip: four of a kind on
  // page 2 read "skipped 4 (page 2: …)".
  const reasons = [...new Set(skipped.map(({ page, why }) => (page === null ? why : `page ${page}: ${why}`)))];
  return [
    `Found ${found}, changed ${changed}`,
    ...(substituted > 0 ? [`${substituted} in a standard font`] : []),
    ...(skipped.length > 0 ? [`skipped ${skipped.length} (${reasons.slice(0, 3).join("; ")})`] : []),
  ].join("; ");
}

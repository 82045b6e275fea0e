/** Finds and changes words in the text of a file, also where a match goes from one text object to the next. */

import { countText } from "@app/model/wording";
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { deletePageObjects } from "@quorvel/editing/content/objects/object-edits/changeObjects";
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import type { TextObject } from "@quorvel/editing/content/objects/page-objects/pageObject";
import { replaceTextRun } from "@quorvel/editing/content/objects/text-runs/replaceTextRun";
import { collectGarbage } from "@quorvel/editing/pages/frame/collectGarbage";
import { isSignedFile, loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { Cancelled } from "./cancelled";

const REPLACE_LIMITS = { pages: 500, matches: 2000, characters: 200, context: 60 } as const;

/**
 * As shares of the text's size: how far the baselines of one line lie apart, the gap between two parts of a word, and the
 * widest one that still reads as a blank.
 */
const SAME_LINE = 0.3;
const SAME_WORD = 0.2;
const BLANK = 1;
const SHOWN_REASON = 80;
const SPLIT = "split across two text runs, cannot be changed";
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
  readonly bytes: Uint8Array;
  readonly found: number;
  readonly changed: number;
  /** Edits for which a standard font took the place of the text's own. */
  readonly substituted: number;
  /** Letters in whose place a question mark stands now. */
  readonly missing: readonly string[];
  readonly skipped: readonly Skip[];
}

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
  const pages = document.getPageCount();
  const outcomes: PageOutcome[] = [];
  const sum = (count: (outcome: PageOutcome) => number) => outcomes.reduce((total, next) => total + count(next), 0);
  for (let page = 0; page < Math.min(pages, REPLACE_LIMITS.pages); page++) {
    await yieldToLoop();
    if (isCancelled()) throw new Cancelled();
    outcomes.push(changePage(document, page, change, REPLACE_LIMITS.matches - sum((outcome) => outcome.found)));
  }
  const changed = sum((outcome) => outcome.changed);
  const skipped: Skip[] = outcomes.flatMap(({ skips }, page) => skips.map((why) => ({ page: page + 1, why })));
  if (pages > REPLACE_LIMITS.pages) {
    skipped.push({ page: null, why: `only the first ${REPLACE_LIMITS.pages} of ${pages} pages were searched` });
  }
  if (changed > 0) collectGarbage(document);
  return {
    bytes: changed > 0 ? await savePdf(document) : bytes,
    found: sum((outcome) => outcome.found),
    changed,
    substituted: sum((outcome) => outcome.substituted),
    missing: [...new Set(outcomes.flatMap(({ missing }) => missing))],
    skipped,
  };
}

function checkWanted({ find }: Wanted): void {
  if (find === "") throw new Error("Type the text to find");
  if (find.length > REPLACE_LIMITS.characters) throw tooLong();
}

const tooLong = () => new Error(`At most ${REPLACE_LIMITS.characters} characters`);

/** A text in which matches are looked for. Letters whose small form is longer stay as they are, so that places agree. */
function folded(text: string, { caseSensitive }: Wanted): string {
  if (caseSensitive) return text;
  return text.replace(/./gsu, (letter) => {
    const small = letter.toLowerCase();
    return small.length === letter.length ? small : letter;
  });
}

/** Where matches begin. They don't overlap. */
function matchesIn(text: string, wanted: Wanted): number[] {
  const [searched, find] = [folded(text, wanted), folded(wanted.find, wanted)];
  const starts: number[] = [];
  for (let at = searched.indexOf(find); at >= 0; at = searched.indexOf(find, at + find.length)) starts.push(at);
  return starts;
}

function replaced(text: string, change: TextReplacement): string {
  let [result, end] = ["", 0];
  for (const start of matchesIn(text, change)) {
    result += text.slice(end, start) + change.replace;
    end = start + change.find.length;
  }
  return result + text.slice(end);
}

/** Matches in one text object, or in several on a line that matches go across. */
interface TextWithMatches {
  readonly runs: readonly TextObject[];
  /** What they say together, as people read it. */
  readonly text: string;
  readonly starts: readonly number[];
  /** One match across texts that can't become one. */
  readonly isSplit: boolean;
}

/** All that is found on a page. Each match is in one of them alone. */
function textsWithMatches(runs: readonly TextObject[], wanted: Wanted): TextWithMatches[] {
  const hidden = runs.filter(({ invisible }) => invisible).map((run) => [run]);
  return [...linesOf(runs).flatMap(neighboursOn), ...hidden].flatMap((line) => matchesOnLine(line, wanted));
}

function matchesOnLine(line: readonly TextObject[], wanted: Wanted): TextWithMatches[] {
  const { text, places } = joined(line);
  const split: TextWithMatches[] = [];
  /** The places of texts that become one with the text before them. */
  const joining = new Set<number>();
  for (const start of matchesIn(text, wanted)) {
    const end = start + wanted.find.length;
    const first = places.findLastIndex((place) => place <= start);
    const last = places.findLastIndex((place) => place < end);
    const isWritten = start < places[first] + line[first].text.length && end <= places[last] + line[last].text.length;
    if (first === last || !isWritten) continue; // within one text, or with a blank at its end that is only room
    const runs = line.slice(first, last + 1);
    if (runs.slice(1).every((run, index) => areJoinable(runs[index], run))) {
      for (let place = first + 1; place <= last; place++) joining.add(place);
    } else split.push({ runs, text: joined(runs).text, starts: [start - places[first]], isSplit: true });
  }
  const texts: TextObject[][] = [];
  for (const [place, run] of line.entries()) {
    if (joining.has(place)) texts.at(-1)!.push(run);
    else texts.push([run]);
  }
  const whole = texts.map((runs): TextWithMatches => {
    const { text: own } = joined(runs);
    return { runs, text: own, starts: matchesIn(own, wanted), isSplit: false };
  });
  return [...whole.filter(({ starts }) => starts.length > 0), ...split];
}

/** The text of neighbours, and where each of them begins in it. */
function joined(runs: readonly TextObject[]): { readonly text: string; readonly places: readonly number[] } {
  let text = "";
  const places = runs.map((run, index) => {
    if (index > 0) text += textBetween(runs[index - 1], run) ?? "";
    const place = text.length;
    text += run.text;
    return place;
  });
  return { text, places };
}

/** The parts of a line that have nothing to do with each other. */
function neighboursOn(line: readonly TextObject[]): TextObject[][] {
  const parts: TextObject[][] = [];
  for (const [index, run] of line.entries()) {
    if (index > 0 && textBetween(line[index - 1], run) !== null) parts.at(-1)!.push(run);
    else parts.push([run]);
  }
  return parts;
}

/** From top to bottom, and from left to right. */
function linesOf(runs: readonly TextObject[]): TextObject[][] {
  const lines: TextObject[][] = [];
  const sorted = runs
    .filter(({ invisible }) => !invisible)
    .sort((a, b) => b.origin.y - a.origin.y || a.origin.x - b.origin.x);
  for (const run of sorted) {
    const reach = SAME_LINE * Math.max(1, run.pageSize);
    const line = lines.find(([{ origin }]) => Math.abs(origin.y - run.origin.y) <= reach);
    if (line) line.push(run);
    else lines.push([run]);
  }
  for (const line of lines) line.sort((a, b) => a.origin.x - b.origin.x);
  return lines;
}

/** What stands between two neighbours on a line; null where they have nothing to do with each other. */
function textBetween(first: TextObject, second: TextObject): "" | " " | null {
  const gap = second.origin.x - first.bounds.x2;
  const size = Math.max(1, first.pageSize, second.pageSize);
  if (gap > BLANK * size) return null;
  const isBlankWritten = /\s$/.test(first.text) || /^\s/.test(second.text);
  return gap <= SAME_WORD * size || isBlankWritten ? "" : " ";
}

function areJoinable(first: TextObject, second: TextObject): boolean {
  const isSameLook =
    first.baseFont === second.baseFont &&
    first.fontSize === second.fontSize &&
    first.pageSize === second.pageSize &&
    JSON.stringify(first.colour) === JSON.stringify(second.colour);
  const size = Math.max(1, first.pageSize);
  const gap = second.origin.x - first.bounds.x2;
  // Turned texts beside each other, and one that lies over the other, are no parts of one word.
  return isSameLook && isLevel(first) && isLevel(second) && gap <= BLANK * size && gap >= -size;
}

function isLevel({ quad, pageSize, vertical }: TextObject): boolean {
  const [start, end] = quad;
  return !vertical && end.x >= start.x && Math.abs(end.y - start.y) <= SAME_WORD * Math.max(1, pageSize);
}

interface PageOutcome {
  readonly found: number;
  readonly changed: number;
  readonly substituted: number;
  readonly missing: readonly string[];
  readonly skips: readonly string[];
}

/** `room` is for how many matches more. */
function changePage(document: PDFDocument, page: PageIndex, change: TextReplacement, room: number): PageOutcome {
  const runs = textsOf(document, page);
  if (!runs) {
    return { found: 0, changed: 0, substituted: 0, missing: [], skips: [UNREADABLE] };
  }
  const skips: string[] = [];
  const { edits, found } = editsOf(runs, change, { room, skips });
  // Texts that became one only by half spoil the page: then it is done again without them.
  const failed = new Set<TextWithMatches>();
  for (;;) {
    const before = contentOf(document, page);
    const outcome = applyEdits(document, page, { runs, edits: edits.filter((edit) => !failed.has(edit)), change });
    if (!("failed" in outcome)) return { ...outcome, found, skips: [...skips, ...outcome.skips] };
    before.putBack();
    failed.add(outcome.failed);
    skips.push(outcome.why);
  }
}

/** Null for a page that can't be read. */
function textsOf(document: PDFDocument, page: PageIndex): TextObject[] | null {
  try {
    return listPageObjects(document, page).filter((object) => object.kind === "text");
  } catch {
    return null;
  }
}

function editsOf(
  runs: readonly TextObject[],
  change: TextReplacement,
  { room, skips }: { room: number; skips: string[] },
) {
  const edits: TextWithMatches[] = [];
  let found = 0;
  for (const edit of textsWithMatches(runs, change)) {
    found += edit.starts.length;
    if (found > room) {
      skips.push(`more than ${REPLACE_LIMITS.matches} matches, the rest left alone`);
      break;
    }
    if (edit.isSplit) skips.push(`1 match ${SPLIT}`);
    else if (edit.runs[0].invisible) skips.push("hidden text layer of a scan left alone");
    else edits.push(edit);
  }
  return { edits, found };
}

function contentOf(document: PDFDocument, page: PageIndex) {
  const { node } = document.getPage(page);
  const entries = [PDFName.of("Contents"), PDFName.of("Resources")].map((key) => [key, node.get(key)] as const);
  return {
    putBack() {
      for (const [key, value] of entries) {
        if (value) node.set(key, value);
        else node.delete(key);
      }
    },
  };
}

type Applied = Omit<PageOutcome, "found"> | { readonly failed: TextWithMatches; readonly why: string };

/** The last text comes first: what is changed moves everything behind it in the content. */
function applyEdits(
  document: PDFDocument,
  page: PageIndex,
  { runs, edits, change }: { runs: readonly TextObject[]; edits: readonly TextWithMatches[]; change: TextReplacement },
): Applied {
  const places = new Map(runs.map((run, place) => [run, place]));
  const parts = edits
    .flatMap((edit) => edit.runs.map((run, part) => ({ edit, run, isFirst: part === 0 })))
    .sort((a, b) => places.get(b.run)! - places.get(a.run)!);
  const missing: string[] = [];
  const skips: string[] = [];
  const begun = new Set<TextWithMatches>();
  const givenUp = new Set<TextWithMatches>();
  let [changed, substituted] = [0, 0];
  for (const { edit, run, isFirst } of parts) {
    if (givenUp.has(edit)) continue;
    try {
      if (edit.runs.some(({ unread }) => unread)) throw new Error("some of its letters can't be told from its font");
      if (!isFirst) {
        deletePageObjects(document, page, [run.id]);
        begun.add(edit);
        continue;
      }
      const text = replaced(edit.text, change);
      const result = replaceTextRun(document, page, run.id, text);
      begun.add(edit);
      changed += edit.starts.length;
      if (result.substituted) substituted++;
      missing.push(...result.missing);
    } catch (error) {
      const reason = (error as Error | null)?.message.slice(0, SHOWN_REASON);
      const why = reason ? `: ${reason}` : " (the font has no glyphs for the new text)";
      if (begun.has(edit)) return { failed: edit, why: `could not be edited${why}` };
      givenUp.add(edit);
      skips.push(`could not be edited${why}`);
    }
  }
  return { changed, substituted, missing, skips };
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
  const document = await loadPdf(bytes);
  const rows: FoundText[] = [];
  let count = 0;
  for (let page = 0; page < Math.min(document.getPageCount(), REPLACE_LIMITS.pages); page++) {
    if (count >= REPLACE_LIMITS.matches) break;
    await yieldToLoop();
    const runs = textsOf(document, page);
    if (!runs) rows.push({ page: page + 1, context: UNREADABLE, count: 0 });
    for (const { text, starts, isSplit } of textsWithMatches(runs ?? [], wanted)) {
      const context = around(text, starts[0], wanted) + (isSplit ? ` (${SPLIT})` : "");
      rows.push({ page: page + 1, context, count: starts.length });
      count += starts.length;
    }
  }
  return rows;
}

function around(text: string, start: number, { find }: Wanted): string {
  const reach = Math.max(0, Math.floor((REPLACE_LIMITS.context - find.length) / 2));
  const [from, to] = [Math.max(0, start - reach), start + find.length + reach];
  return `${from > 0 ? "..." : ""}${text.slice(from, to)}${to < text.length ? "..." : ""}`;
}

/** A sentence for the report. */
export function replacedText({ found, changed, substituted, missing, skipped }: ReplacedText): string {
  if (found === 0 && skipped.length === 0) return "Found 0 matches";
  const reasons = [...new Set(skipped.map(({ page, why }) => (page === null ? why : `page ${page}: ${why}`)))];
  return [
    `Found ${found}, changed ${changed}`,
    ...(substituted > 0 ? [`${substituted} in a standard font`] : []),
    ...(missing.length > 0 ? [`${countText(missing.length, "letter")} written as "?": ${missing.join(" ")}`] : []),
    ...(skipped.length > 0 ? [`skipped ${skipped.length} (${reasons.slice(0, 3).join("; ")})`] : []),
  ].join("; ");
}

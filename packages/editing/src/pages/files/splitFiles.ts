/** Cuts a file into several smaller ones. */
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { loadPdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { cleanFileName } from "../navigation/named-destinations/fileNames";
import {
  type PageGroup,
  type PartPages,
  parseSplitRanges,
  SPLIT_LIMITS,
  splitByBookmarks,
  splitByGroups,
  splitEvery,
} from "./splitParts";
import { type PageHomes, type PartLinks, SplitSource } from "./splitSource";

/**
 * The kind chooses how the cuts are found. For "size" they are known only after files were built
 * and measured, so it takes a path of its own; the other kinds settle their page lists first.
 */
export type SplitRequest =
  | { readonly kind: "pages"; readonly every: number }
  | { readonly kind: "ranges"; readonly text: string }
  /** With remote links, what led to a page of another part leads to its file. */
  | { readonly kind: "groups"; readonly groups: readonly PageGroup[]; readonly remoteLinks?: boolean }
  | { readonly kind: "size"; readonly maxBytes: number }
  | { readonly kind: "bookmarks" };

export interface SplitPart {
  /** Pages of the source, counted from 0, in the order of the part. */
  readonly pages: readonly number[];
  /**
   * Ends in ".pdf" and differs from the names of the other parts even when case is ignored.
   */
  readonly name: string;
  /**
   * The file as it came back from the finish step, not as it was first built.
   */
  readonly bytes: Uint8Array;
  /**
   * Given only for groups that were asked for with remote links.
   */
  readonly links?: PartLinks;
  /** Whether its only page is larger than a part should be. */
  readonly oversize?: boolean;
}

interface SplitOptions {
  /** Those of the pages, which typed ranges may name. */
  readonly labels?: readonly string[];
  /** Gives a part what it still lacks. No part is larger than asked with that. */
  readonly finish?: (part: Pick<SplitPart, "pages" | "bytes">) => Promise<Uint8Array>;
  /**
   * Looked at after each built file is finished, trials included, so a build that has begun runs
   * to its end first.
   */
  readonly signal?: AbortSignal;
}

const MIN_PART_BYTES = 1024;

/**
 * Returns the parts together once the last one is done; a refusal or a cancel throws and gives
 * back none of them.
 */
export async function splitPdf(
  bytes: Uint8Array,
  request: SplitRequest,
  baseName: string,
  { labels = [], finish = async (part) => part.bytes, signal }: SplitOptions = {},
): Promise<SplitPart[]> {
  // Checked before loading, so that a file that is too large isn't parsed at all.
  if (bytes.length > SPLIT_LIMITS.fileBytes) throw new PagesError("size", "The file is larger than 1 GB.");
  // One source serves the whole split. It changes the loaded document while preparing it, so that
  // document must not be used for anything else.
  const source = new SplitSource(await loadPdf(bytes));
  const { pageCount } = source;
  if (pageCount > SPLIT_LIMITS.pages) throw new PagesError("size", "The file has more than 5000 pages.");
  if (pageCount === 0) throw new PagesError("no-pages", "The file has no pages.");
  const names = new PartNames(baseName);
  // Yields before it looks at the signal: a click on cancel can be handled only while the loop is
  // free, so without the pause the signal might never change during a long split.
  const finishPart: typeof finish = async (part) => {
    const finished = await finish(part);
    await yieldToLoop();
    if (signal?.aborted) throw new PagesError("cancelled", "Split was cancelled. Nothing was saved.");
    return finished;
  };
  if (request.kind === "size") {
    // Trials are finished too, so the size that is measured is the size of the file that is given
    // out.
    const build = async (pages: readonly number[]) => finishPart({ pages, bytes: (await source.build(pages)).bytes });
    return splitBySize(build, pageCount, request.maxBytes, names);
  }
  // All names are settled before the first file is built, because a link in the first part may
  // need the file name of the last one.
  const parts = partsOf(source, request, labels).map((part, index) => ({
    ...part,
    name: names.next(part.title, index),
  }));
  const hasRemoteLinks = request.kind === "groups" && request.remoteLinks === true;
  // Null makes the build drop links to pages that aren't in the part.
  const homes = hasRemoteLinks ? homesOf(parts) : null;
  const split: SplitPart[] = [];
  for (const { pages, name } of parts) {
    const built = await source.build(pages, homes && { homes, name });
    const finished = await finishPart({ pages, bytes: built.bytes });
    split.push({ pages, name, bytes: finished, ...(homes && { links: built.links }) });
  }
  return split;
}

function partsOf(
  { pageCount, outline }: SplitSource,
  request: Exclude<SplitRequest, { kind: "size" }>,
  labels: readonly string[],
): PartPages[] {
  // A null title makes the part's name come from the base name and its number.
  const untitled = (lists: readonly number[][]) => lists.map((pages) => ({ pages, title: null }));
  switch (request.kind) {
    case "pages":
      return untitled(splitEvery(pageCount, request.every));
    case "ranges":
      return untitled(parseSplitRanges(request.text, pageCount, labels));
    case "groups":
      return splitByGroups(request.groups, pageCount);
    default:
      return splitByBookmarks(outline, pageCount);
  }
}

/** Of several parts with the same page the first one is its home. */
function homesOf(parts: readonly { readonly pages: readonly number[]; readonly name: string }[]): PageHomes {
  const homes = new Map<number, { readonly name: string; readonly place: number }>();
  for (const { pages, name } of parts) {
    // For A with pages 1, 0 and B with pages 0, 3, 2, page 0 stays at place 1 of A, and page 2 is
    // at place 2 of B.
    for (const [place, page] of pages.entries()) if (!homes.has(page)) homes.set(page, { name, place });
  }
  return homes;
}

/**
 * Remembers the names given so far, so one instance has to serve a whole split.
 */
class PartNames {
  readonly #stem: string;
  /**
   * In lower case, since on many file systems "Plan.pdf" and "plan.pdf" are the same file.
   */
  readonly #given = new Set<string>();

  constructor(baseName: string) {
    this.#stem = cleanFileName(baseName) || "document";
  }

  /**
   * Without a usable title, index 0 of "plan" gives "plan-part-01.pdf". The call also reserves the
   * name, so it must be made once for each part.
   */
  next(title: string | null, index: number): string {
    const stem = cleanFileName(title ?? "") || `${this.#stem}-part-${String(index + 1).padStart(2, "0")}`;
    let name = `${stem}.pdf`;
    // Takes off a number that the title already ends with. If "Plan (2).pdf" is taken, a second
    // "Plan (2)" becomes "Plan (3).pdf" and not "Plan (2) (2).pdf".
    const plain = stem.replace(/ \(\d+\)$/, "");
    for (let number = 2; this.#given.has(name.toLowerCase()); number++) name = `${plain} (${number}).pdf`;
    this.#given.add(name.toLowerCase());
    return name;
  }
}

/**
 * Fills one part after the other with as many pages as fit, found by building real files. The
 * search takes for granted that more pages make a larger file.
 */
async function splitBySize(
  buildPart: (pages: readonly number[]) => Promise<Uint8Array>,
  pageCount: number,
  maxBytes: number,
  names: PartNames,
): Promise<SplitPart[]> {
  if (!(Number.isFinite(maxBytes) && maxBytes >= MIN_PART_BYTES)) {
    throw new PagesError("range", "The size must be at least 1 KB.");
  }
  // Counts over the whole split and not for each part, which bounds the total work.
  let trials = 0;
  const build = async (first: number, count: number) => {
    if (++trials > SPLIT_LIMITS.trials) {
      const sentence = "The file takes too many tries to split by size; split by pages instead.";
      throw new PagesError("size", sentence);
    }
    const pages = Array.from({ length: count }, (_, index) => first + index);
    return { pages, bytes: await buildPart(pages) };
  };
  const parts: SplitPart[] = [];
  for (let first = 0; first < pageCount; ) {
    if (parts.length === SPLIT_LIMITS.parts) throw new PagesError("range", "That makes more than 500 parts.");
    // Taken once before the trials, as each call would use up another name.
    const name = names.next(null, parts.length);
    // The first page goes in whatever its size, so each round moves on by at least one page.
    let best = await build(first, 1);
    const isOversize = best.bytes.length > maxBytes;
    const room = pageCount - first;
    // Twice as many pages until they don't fit, then between the two.
    let failing = isOversize ? 2 : room + 1;
    // With 10 pages left of which 6 fit, the counts tried are 1, 2, 4, 8, then 6 and 7. Then 6
    // fits, 7 fails, and nothing lies between them.
    while (best.pages.length + 1 < failing) {
      const isGrowing = failing > room;
      const middle = (best.pages.length + failing) >> 1;
      const count = isGrowing ? Math.min(2 * best.pages.length, room) : middle;
      const candidate = await build(first, count);
      if (candidate.bytes.length <= maxBytes) best = candidate;
      else failing = count;
    }
    // The bytes of the best trial are used as they are, so the part isn't built again.
    parts.push({ ...best, name, ...(isOversize && { oversize: true }) });
    first += best.pages.length;
  }
  return parts;
}

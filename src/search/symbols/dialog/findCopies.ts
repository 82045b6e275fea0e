/*
 * Runs one search from the picked symbol to the list of hits. Each chosen page is rendered and
 * matched, the matches are placed on their page, and the first hits get a tag from the text beside
 * them. The result is stored in one go at the end, so a stopped or failed search leaves the
 * earlier hits in place. Pages that can't be compared are skipped and named in a message.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { inflateRect, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { withHue } from "../matching/symbolHue";
import { type GreyImage, MatchCancelled, type MatchOptions } from "../matching/symbolMatch";
import { runFindSimilar } from "../page-run/runFindSimilar";
import { symbolMatchClient } from "../page-run/symbolMatcher";
import { type FindSimilarSettings, findSimilarStore, type SymbolHit } from "./findSimilarStore";
import { isInFront, placeOnPage, type SearchedPage, searchedPage } from "./searchedPage";

const SCALES = [0.8, 0.9, 1, 1.12, 1.25];
const MAX_TAGGED = 500;
const MAX_TAG_LENGTH = 24;
/** Nothing is found on it. */
const BLANK: GreyImage = { width: 1, height: 1, data: new Uint8Array([255]) };

/** Looks for the boxed symbol on the chosen pages. What was found before stays until the search is through. */
export async function findCopies(): Promise<void> {
  const { picked, settings } = findSimilarStore.get();
  const drawing = frontDrawing();
  if (!picked || !drawing) return;
  const engine = engineFor(drawing);
  const { pageIds } = drawing;
  const { page, doc } = appStore.get();
  const search = new AbortController();
  const { signal } = search;
  findSimilarStore.get().search?.abort();
  findSimilarStore.set({ search, progress: 0 });

  // Called after each wait. A stop throws MatchCancelled, which ends quietly; changed pages throw
  // an error that is shown, since the hits would no longer fit them.
  const goOn = () => {
    if (signal.aborted) throw new MatchCancelled();
    if (!isInFront(pageIds)) throw new Error("the pages have changed");
  };
  const places = new Map<PageIndex, Pick<SearchedPage, "toPage">>();
  const unread: PageNumber[] = [];
  const render = async (index: PageIndex) => {
    const picture = await searchedPage(engine, index + 1).catch((error) => {
      console.error("Find similar:", error);
      return null;
    });
    goOn();
    // On a sheet that is too large for its picture the symbol would have another size.
    if (!picture || Math.abs(picture.scale / picked.scale - 1) > 0.02) {
      // At a picked scale of 2, a page at 1.95 is off by 0.025 and goes in as blank, so the others
      // are still searched.
      unread.push(index + 1);
      return BLANK;
    }
    places.set(index, { toPage: picture.toPage });
    return withHue(picture.image, picked.hue);
  };

  try {
    const found = await runFindSimilar({
      pages: pagesToSearch(settings, page, doc.pages.length).map((number) => number - 1),
      template: picked.image,
      options: matchOptions(settings),
      render,
      // A stopped search may still report, and must not move the bar of the one that followed.
      onProgress: (progress) => !signal.aborted && findSimilarStore.set({ progress }),
      signal,
      matcher: symbolMatchClient(),
    });
    goOn();
    const hits = [...found].flatMap(([index, matches]) =>
      matches.map(({ match }, number): SymbolHit => {
        // Matches are in picture pixels. Each of them has a place, since a page without one was
        // given as blank.
        const rect = placeOnPage(match, places.get(index)!);
        return { id: `${index}:${number}`, page: index, rect, score: match.score, tag: null, state: "pending" };
      }),
    );
    const tagged = await withTags(engine, hits, goOn);
    findSimilarStore.set({ found: { search, pageIds, pages: [...places.keys()], hits: tagged }, tag: null });
    if (unread.length > 0) {
      showToast(`Could not read ${unread.length === 1 ? "page" : "pages"} ${unread.join(", ")}`, "error");
    }
  } catch (error) {
    if (error instanceof MatchCancelled) return;
    showToast(`Find similar failed: ${messageOf(error)}`, "error");
  } finally {
    // A newer search may have put its own controller there by now, and clearing that would take
    // away its Cancel button.
    if (findSimilarStore.get().search === search) findSimilarStore.set({ search: null });
  }
}

export function matchOptions({ threshold, rotations }: FindSimilarSettings): MatchOptions {
  return { threshold, rotations: rotations ? [0, 90, 180, 270] : [0], mirror: rotations, scales: SCALES };
}

/** Ascending. Typed pages that can't be read, or aren't there, stand for the one in view. */
export function pagesToSearch(
  { scope, range }: Pick<FindSimilarSettings, "scope" | "range">,
  current: PageNumber,
  count: number,
): readonly PageNumber[] {
  const all = Array.from({ length: count }, (_, index) => index + 1);
  if (scope === "all") return all;
  if (scope === "page") return [current];
  const ranges = range.split(/[,;\s]+/).flatMap((piece) => {
    // "7" gives 7 to 7, "3-5" gives 3 to 5, and a piece such as "x" or "-4" is dropped.
    const [, first, last = first] = /^(\d+)(?:-(\d+))?$/.exec(piece) ?? [];
    return first === undefined ? [] : [{ from: Number(first), to: Number(last) }];
  });
  // Filtering the real pages sorts them and drops doubles: with 6 pages, "5-4, 2, 4" gives 2, 4,
  // 5. A range may be typed backwards.
  const pages = all.filter((page) =>
    ranges.some(({ from, to }) => page >= Math.min(from, to) && page <= Math.max(from, to)),
  );
  return pages.length > 0 ? pages : [current];
}

/** The reader looks for it to the left and the right more than above and below. */
function placeOfTag(engine: DrawingEngine, { page, rect }: SymbolHit): Rect {
  // The margins are added in the space the reader sees, so left and right still mean that on a
  // turned page. A symbol of 20 by 10 gets 20 at the sides and 10 above and below.
  const { fromPage = IDENTITY_MATRIX, toPage = IDENTITY_MATRIX } = engine.readerSpace(page + 1) ?? {};
  const seen = transformRect(fromPage, rect);
  const side = Math.max(rectWidth(seen), rectHeight(seen));
  return transformRect(toPage, inflateRect(seen, side, side / 2));
}

/** Reads what stands beside the first hits. Without the text of the drawing there are no tags. */
async function withTags(
  engine: DrawingEngine,
  hits: readonly SymbolHit[],
  goOn: () => void,
): Promise<readonly SymbolHit[]> {
  const tagged: SymbolHit[] = [];
  for (const hit of hits.slice(0, MAX_TAGGED)) {
    try {
      const text = await engine.textInRect(hit.page + 1, placeOfTag(engine, hit));
      // The first word only: "AHU-01 supply" gives "AHU-01", and blank text gives null, never an
      // empty tag.
      const [word = ""] = text.trim().split(/\s+/);
      tagged.push({ ...hit, tag: word.slice(0, MAX_TAG_LENGTH) || null });
    } catch (error) {
      // If the search was stopped or the pages changed, that is thrown instead, and the engine's
      // failure isn't reported.
      goOn();
      reportEngineFailure("Find similar", error);
      break;
    }
    goOn();
  }
  // Hits past the limit or after a failure follow untagged: of 600, the first 500 are looked up
  // and 100 keep null.
  return [...tagged, ...hits.slice(tagged.length)];
}

/*
 * Turns the accepted hits of the last search into count markers, page by page, and tells in one
 * message what came of it. Hits that already hold a marker of the same name are left out, so
 * adding twice doesn't count a symbol twice. The search is forgotten when all went through, or
 * when the pages have changed; when a page fails, the remaining accepted hits are kept for another
 * try.
 */
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import { countedName, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { rectCentre, rectContainsPoint } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { type PageIndex, pageNumberOf } from "@quorvel/core/pageCounting";
import { findSimilarStore, forgetSimilar, type SymbolHit } from "./findSimilarStore";
import { isInFront } from "./searchedPage";

const DEFAULT_NAME = "Find similar";
const MAX_NAMED = 5;

/** Puts a count marker on each accepted hit that has none of this name yet. What couldn't be added stays in the list. */
export function addToCount(): void {
  const { found, settings } = findSimilarStore.get();
  if (!found) return;
  if (!isInFront(found.pageIds)) {
    forgetSimilar();
    showToast("The pages have changed since the search. Find the symbols again.", "error");
    return;
  }
  const name = settings.group.trim() || DEFAULT_NAME;
  const markers = markersOf(name);
  const isCounted = (hit: Place) => markers.some((marker) => isOn(marker, hit));
  // Markers on a searched page that lie on no hit, whatever was answered to it: a rejected hit
  // still accounts for its marker. Pages that couldn't be read aren't in found.pages, so their
  // markers aren't reported.
  const left = markers.filter(
    (marker) => found.pages.includes(marker.page) && !found.hits.some((hit) => isOn(marker, hit)),
  );
  const accepted = found.hits.filter(({ state }) => state === "accepted");
  const uncounted = accepted.filter((hit) => !isCounted(hit));
  const done = new Set<PageIndex>();
  let total = 0;
  for (const [page, hits] of groupBy(uncounted, (hit) => hit.page)) {
    const points = hits.map(({ rect, tag }) => ({ ...rectCentre(rect), ...(tag !== null && { tag }) }));
    const added = callEngine("Find similar", (adapter) => adapter.addCountMarks49(page + 1, points, name));
    if (added === undefined) {
      // If page 2 fails after page 1, the accepted hits of page 1 go and those of page 2 stay.
      // Pending and rejected hits stay on both.
      const hits = found.hits.filter((hit) => hit.state !== "accepted" || !done.has(hit.page));
      const pages = found.pages.filter((other) => !done.has(other)); // their new markers stand where hits were
      findSimilarStore.set({ found: { ...found, hits, pages } });
      return;
    }
    done.add(page);
    total += added;
  }
  // With 12 accepted and 9 of them uncounted, the message says "3 counted already".
  const before = accepted.length - uncounted.length;
  const known = before > 0 ? `. ${before} counted already` : "";
  showToast(`${total} added to ${name}${known}${left.length > 0 ? `. ${leftText(left)}` : ""}`);
  forgetSimilar();
}

/** People may have put some of them there by hand. */
function markersOf(name: string) {
  return (storeInFront()?.all() ?? [])
    .filter(isCountMarker)
    .filter((marker) => countedName(marker).toLowerCase() === name.toLowerCase());
}

type Marker = ReturnType<typeof markersOf>[number];
type Place = Pick<SymbolHit, "page" | "rect">;

const isOn = ({ page, position }: Marker, place: Place) =>
  page === place.page && rectContainsPoint(place.rect, position);

/** A revision may have taken away what was counted there. */
function leftText(markers: readonly Marker[]): string {
  // Markers on pages 10, 2 and 2 read "pages 2, 10"; from six pages on, only their number is
  // given.
  const pages = [...new Set(markers.map(({ page }) => pageNumberOf(page)))].sort((a, b) => a - b);
  const verb = markers.length === 1 ? "stands" : "stand";
  const list = pages.length === 1 ? `page ${pages[0]}` : `pages ${pages.join(", ")}`;
  const where = pages.length > MAX_NAMED ? `${pages.length} pages` : list;
  return `${countText(markers.length, "marker")} ${verb} where no such symbol was found: ${where}`;
}

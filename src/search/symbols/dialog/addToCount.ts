import { showToast } from "@app/state/app-store/toasts";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import { countedName, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectContainsPoint } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { findSimilarStore, forgetSimilar, setHits } from "./findSimilarStore";
import { isInFront } from "./searchedPage";

const DEFAULT_NAME = "Find similar";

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
  const isCounted = countedBefore(name);
  const accepted = found.hits.filter(({ state }) => state === "accepted");
  const uncounted = accepted.filter((hit) => !isCounted(hit));
  const done = new Set<PageIndex>();
  let total = 0;
  for (const [page, hits] of groupBy(uncounted, (hit) => hit.page)) {
    const points = hits.map(({ rect, tag }) => ({ ...rectCentre(rect), ...(tag !== null && { tag }) }));
    const added = callEngine("Find similar", (adapter) => adapter.addCountMarks49(page + 1, points, name));
    if (added === undefined) {
      setHits(found.hits.filter((hit) => hit.state !== "accepted" || !done.has(hit.page)));
      return;
    }
    done.add(page);
    total += added;
  }
  const before = accepted.length - uncounted.length;
  showToast(`${total} added to ${name}${before > 0 ? `. ${before} counted already` : ""}`);
  forgetSimilar();
}

/** Whether a symbol bears a marker of this name, which people may have put there by hand. */
function countedBefore(name: string): (hit: { readonly page: PageIndex; readonly rect: Rect }) => boolean {
  const markers = (storeInFront()?.all() ?? [])
    .filter(isCountMarker)
    .filter((marker) => countedName(marker).toLowerCase() === name.toLowerCase());
  return ({ page, rect }) => markers.some((marker) => marker.page === page && rectContainsPoint(rect, marker.position));
}

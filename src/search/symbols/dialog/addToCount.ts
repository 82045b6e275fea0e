import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { findSimilarStore, forgetSimilar, setHits } from "./findSimilarStore";
import { isInFront } from "./searchedPage";

const DEFAULT_NAME = "Find similar";

/** Puts a count marker on each accepted hit. What couldn't be added stays in the list. */
export function addToCount(): void {
  const { found, settings } = findSimilarStore.get();
  if (!found) return;
  if (!isInFront(found.pageIds)) {
    forgetSimilar();
    showToast("The pages have changed since the search. Find the symbols again.", "error");
    return;
  }
  const name = settings.group.trim() || DEFAULT_NAME;
  const accepted = found.hits.filter(({ state }) => state === "accepted");
  const done = new Set<PageIndex>();
  let total = 0;
  for (const [page, hits] of groupBy(accepted, (hit) => hit.page)) {
    const points = hits.map(({ rect, tag }) => ({ ...rectCentre(rect), ...(tag !== null && { tag }) }));
    const added = callEngine("Find similar", (adapter) => adapter.addCountMarks49(page + 1, points, name));
    if (added === undefined) {
      setHits(found.hits.filter((hit) => hit.state !== "accepted" || !done.has(hit.page)));
      return;
    }
    done.add(page);
    total += added;
  }
  showToast(`${total} added to ${name}`);
  forgetSimilar();
}

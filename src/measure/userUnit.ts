import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** How many points one unit of the page is; 1 while that can't be known, as between two drawings. */
export function shownUserUnit(page: PageNumber): number {
  try {
    const backend = engineInFront().engineHandles()?.backend;
    return backend && page >= 1 && page <= backend.pageCount ? backend.geometry(page - 1).userUnit : 1;
  } catch {
    return 1;
  }
}

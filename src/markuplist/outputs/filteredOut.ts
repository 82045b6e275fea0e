/*
 * Installs the hook that counts how many of the given markups are left out by the filter of the
 * markup list or by that of the comment panel.
 */
import { summaryHooks } from "@app/drawings/exporting/summaries";
import { appStore } from "@app/state/app-store/appStore";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";
import { commentPanelStore } from "../comments/commentPanelStore";
import { leftOutByFilter } from "../comments/comments";
import { loadListState } from "../table-model/storedList";
import { listRowTest } from "../table-model/tableFilters";

/** Has people told that a file also holds what a filter hides from them in the lists. */
export function offerFilterCount(): void {
  // Both filters are read at each call, so later changes to them count.
  summaryHooks.filteredOut = (markups) => {
    const { filter, customFilters } = loadListState(appStore.get().doc.name);
    const isListed = listRowTest(filter, customFilters, currentColumnDefs()) ?? (() => true);
    const unlisted = leftOutByFilter(markups, commentPanelStore.get().filter);
    // A markup that both filters hide is counted once.
    return markups.filter((row) => unlisted.has(row.id) || !isListed(row)).length;
  };
}

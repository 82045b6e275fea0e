import { hasAddedMarkups, leftOutIdsOrAll } from "@app/model/measuring/rules/leftOutMarkups";
import { appStore } from "@app/state/app-store/appStore";
import { onOtherDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { commentPanelStore, setCommentFilter, setHideAll } from "./commentPanelStore";
import { leftOutByFilter } from "./comments";

/** Keeps those markups off the sheets that the panel's filter leaves out, or all. The answer ends that. */
export function watchHiddenComments(): () => void {
  let { markups, doc } = appStore.get();
  let { hideAll, filter } = commentPanelStore.get();
  /** The ids that are hidden on the sheets of the drawing in front; null while that isn't known. */
  let applied: string | null = null;

  const apply = () => {
    const ids = filter.hideOnSheet ? leftOutByFilter(markups, filter) : new Set<string>();
    const hidden = leftOutIdsOrAll(ids, markups, hideAll);
    const signature = [...hidden].sort().join(",");
    if (signature === (applied ?? "") || doc.phase !== "ready") return;
    applied = signature;
    callEngine("Hiding filtered markups", (adapter) => adapter.setHiddenMarkups(hidden));
  };
  const offs = [
    // People chose it for the drawing that they had before them.
    onOtherDrawing(() => {
      if (commentPanelStore.get().filter.hideOnSheet) setCommentFilter({ hideOnSheet: false });
    }),
    appStore.subscribe(() => {
      const now = appStore.get();
      if (now.markups === markups && now.doc === doc) return;
      const wasReady = doc.phase === "ready";
      const before = markups;
      ({ markups, doc } = now);
      const isReady = doc.phase === "ready";
      // A drawing that comes to the front shows all its markups at first.
      if (!isReady) applied = null;
      const showsNew = wasReady && isReady && hasAddedMarkups(before, markups);
      if (hideAll && (!isReady || showsNew)) setHideAll(false);
      else apply();
    }),
    commentPanelStore.subscribe(() => {
      const now = commentPanelStore.get();
      if (now.hideAll === hideAll && now.filter === filter) return;
      ({ hideAll, filter } = now);
      apply();
    }),
  ];
  hiddenMarkupHooks.hideMarkups = () => hideAll;
  return () => {
    for (const off of offs) off();
    delete hiddenMarkupHooks.hideMarkups;
  };
}

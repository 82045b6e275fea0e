import { hasAddedMarkups, leftOutIdsOrAll } from "@app/model/measuring/rules/leftOutMarkups";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { onFrontChange, onOtherDrawing } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { announceLive } from "@app/widgets/view-aids/announceLive";
import { commentPanelStore, setCommentFilter, setHideAll } from "./commentPanelStore";
import { leftOutByFilter } from "./comments";

/** Keeps those markups off the sheets that the panel's filter leaves out, or all. The answer ends that. */
export function watchHiddenComments(): () => void {
  let { markups, doc } = appStore.get();
  let { hideAll, filter } = commentPanelStore.get();
  /** The ids that are hidden on the sheets of the drawing in front; null while that isn't known. */
  let applied: string | null = null;
  /** The rows of drawings that were left while all their markups were hidden: these stay hidden there. */
  const hiddenIn = new WeakMap<Drawing, typeof markups>();
  /** The rows of such a drawing that has come back, until they are made anew. */
  let awaited: typeof markups = [];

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
    onFrontChange(({ drawing, before }) => {
      if (before && hideAll) hiddenIn.set(before, markups);
      else if (before) hiddenIn.delete(before);
      awaited = (drawing && hiddenIn.get(drawing)) ?? [];
      if (awaited.length === 0 || hasAddedMarkups(awaited, markups)) return;
      markups = awaited;
      setHideAll(true);
    }),
    appStore.subscribe(() => {
      const now = appStore.get();
      const rows = now.markups.length > 0 ? now.markups : awaited;
      if (rows === markups && now.doc === doc) return;
      const wasReady = doc.phase === "ready";
      const before = markups;
      markups = rows;
      doc = now.doc;
      const isReady = doc.phase === "ready";
      // The engine shows all markups of a drawing that comes to the front.
      if (!isReady) applied = null;
      const showsNew = wasReady && isReady && hasAddedMarkups(before, markups);
      if (hideAll && showsNew) announceLive("Markups shown");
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

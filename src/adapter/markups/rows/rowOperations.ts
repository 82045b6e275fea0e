/*
 * Ties the operations of the markup list to one adapter. Publishing and following changes are
 * handed on, while selecting is done here, differently for a preview and an open drawing.
 */
import type { RowOperations } from "@app/state/engine-access/operations/rows";
import type { Adapter } from "../../engine/adapter";
import type { InnerRowOperations } from "../../engine/innerOperations";
import { publish, publishPreview } from "./publishing";
import { followChange } from "./storeChanges";

/** The markup list as the interface reads it, and the selection. */
export function rowOperations(adapter: Adapter): RowOperations & InnerRowOperations {
  const { state } = adapter;
  return {
    publish: () => publish(adapter),
    publishPreview: (markups) => publishPreview(adapter, markups),
    onChange: (change) => followChange(adapter, change),

    select(ids, reveal = false) {
      // A preview takes just the first id and ignores reveal.
      if (!state.doc && state.preview) {
        if (ids.length > 0) adapter.pickInPreview(ids[0]);
        return;
      }
      adapter.requireEngine("editing");
      const { selection, store } = adapter.mk(adapter.needDoc());
      selection.set(ids);
      // With several ids the whole selection is set, but the view goes to the first.
      const markup = reveal && ids.length > 0 ? store.get(ids[0]) : null;
      if (!markup) return;
      state.viewer?.goToPage(markup.page);
      state.viewer?.scrollToRect(markup.page, markup.rect);
    },
  };
}

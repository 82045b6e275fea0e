/*
 * Binds the operations on markups to one adapter and reads its state anew at each call, so they
 * follow whichever drawing is in front. Highlighting does nothing without an open drawing, and
 * finishing a shape does nothing without its markup engine.
 */
import type { MarkupEngineOperations } from "@app/state/engine-access/operations/markupEngine";
import type { Adapter } from "../engine/adapter";
import type { InnerMarkupEngineOperations } from "../engine/innerOperations";
import { isSnappingTool } from "../tools/drawing-tools/toolLists";
import { finishHalfDrawn, isHalfDrawn } from "./halfDrawn";
import { checkedHighlight } from "./highlightedBox";
import { snapToDrawing } from "./pageSnapping";
import { startMarkup } from "./startMarkup";
import { wireViewer } from "./viewerInput";

/** The markups of the drawing in front under the person's pointer. */
export function markupEngineOperations(adapter: Adapter): MarkupEngineOperations & InnerMarkupEngineOperations {
  const { state } = adapter;
  return {
    startMarkup: (open, viewer) => startMarkup(adapter, open, viewer),
    wireViewer: (viewer) => wireViewer(adapter, viewer),
    warmSnap(page) {
      // Preloading only saves time later, so nobody waits for it and a failure is dropped.
      if (isSnappingTool(state.toolId)) void state.doc?.mk?.snap.preload(page).catch(() => {});
    },
    snapToDrawing: (page, point, tolerance) => snapToDrawing(adapter, page, point, tolerance),
    highlightBox(page, box) {
      const open = state.doc;
      if (!open) return;
      // The page of the former highlight is painted again too; otherwise its frame would stay when
      // the box goes to another page or is refused.
      const before = open.highlight;
      open.highlight = checkedHighlight(page, box);
      for (const place of [before, open.highlight]) if (place) state.viewer?.markup.invalidate(place.page);
    },
    finishHalfDrawn() {
      if (state.doc?.mk) finishHalfDrawn(state.doc.mk.tools);
    },
    isHalfDrawn,
  };
}

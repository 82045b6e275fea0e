import type { SavedToolShapeOperations } from "@app/state/engine-access/operations/savedToolShapes";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pasteMarkups } from "@quorvel/tools/editing/markupOperations";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { PLACING_TOOL, PlaceSavedTool } from "./placeSavedTool";
import { shapeOnSheet, uprightShape } from "./rescaleMarkups";

type PlacingOperations = Pick<SavedToolShapeOperations, "startPlacingSavedTool" | "pasteMarkupsFromPdf">;

/** Puts markups down that are kept as XFDF. */
export function placingOperations(adapter: Adapter): PlacingOperations {
  const { state } = adapter;

  /** None for a text that can't be read. */
  function markupsIn(xfdf: string, page?: PageIndex): readonly Annotation[] {
    try {
      return uprightShape(adapter.readXfdfForDocument(xfdf, page).annotations);
    } catch (error) {
      console.warn("A saved shape can't be read:", error);
      return [];
    }
  }

  return {
    startPlacingSavedTool(xfdf, layer, { onPlaced, factor = () => 1 } = {}) {
      const { doc: open, viewer } = state;
      const markups = open?.mk && viewer ? markupsIn(xfdf) : [];
      if (!open?.mk || markups.length === 0) return false;
      const tool = new PlaceSavedTool({
        markupsOn: (page) => shapeOnSheet(markups, factor(page), adapter.readerSpace(page + 1)),
        place(page, point) {
          const ids = adapter.pasteMarkupsFromPdf(xfdf, page, point, layer, factor(page));
          if (ids.length > 0) onPlaced?.(page, ids);
        },
      });
      open.registered.get(PLACING_TOOL)?.();
      open.registered.set(PLACING_TOOL, open.mk.tools.register(tool));
      open.mk.tools.activate(PLACING_TOOL);
      return true;
    },

    pasteMarkupsFromPdf(xfdf, page, point, layer = null, factor = 1) {
      const open = state.doc;
      const read = open?.mk ? markupsIn(xfdf, page) : [];
      if (!open?.mk || read.length === 0) return [];
      const { store, selection, history } = open.mk;
      const tagged = layer
        ? read.map((markup) => ({ ...markup, data: { ...markup.data, [MARKUP_DATA_KEYS.layer]: layer } }))
        : read;
      const geometry = page < open.backend.pageCount ? open.backend.geometry(page) : null;
      const shape = shapeOnSheet(tagged, factor, adapter.readerSpace(page + 1));
      const pasted = pasteMarkups(store, shape, page, point, { geometry });
      selection.set(pasted.filter((markup) => !isCommentReply(markup)).map(({ id }) => id));
      if (!state.isOneHistoryStep) history.flush();
      adapter.askAboutScale(pasted); // saved measurements keep their scale
      return pasted.map(({ id }) => id);
    },
  };
}

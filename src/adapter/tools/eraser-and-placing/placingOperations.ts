import { cleanColumnValues } from "@app/model/custom-columns/columnValues";
import { definitionOf } from "@app/model/stamps/builtInStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { stampedAnew } from "@app/model/stamps/dynamicStamp";
import { appStore } from "@app/state/app-store/appStore";
import type { SavedToolShapeOperations } from "@app/state/engine-access/operations/savedToolShapes";
import { pendingToolColumnValues } from "@app/state/panel-stores/columnDefs";
import { readDynamicStamp } from "@quorvel/annotations/model/data-records/filledStamp";
import { DYNAMIC_STAMP_KEY, MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData } from "@quorvel/annotations/model/markupRecord";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { pasteMarkups } from "@quorvel/tools/editing/markupOperations";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { tellIfHidden } from "../../markups/creation/hiddenLayer";
import { PLACING_TOOL, PlaceSavedTool } from "./placeSavedTool";
import { shapeOnSheet, uprightShape } from "./rescaleMarkups";

type PlacingOperations = Pick<SavedToolShapeOperations, "startPlacingSavedTool" | "pasteMarkupsFromPdf">;

/** The columns of this drawing have other ids than those of the one in which the shape was saved. */
function dataHere({ data, inReplyTo }: Annotation, layer: string | null): MarkupData {
  const values = inReplyTo === null ? pendingToolColumnValues() : {};
  const columns = { ...cleanColumnValues(data[MARKUP_DATA_KEYS.columns]), ...values };
  return {
    ...(layer && { [MARKUP_DATA_KEYS.layer]: layer }),
    ...(Object.keys(values).length > 0 && { [MARKUP_DATA_KEYS.columns]: columns }),
  };
}

/** A saved stamp is a new decision each time. */
function stampHere({ data }: Annotation, page: PageIndex): MarkupData {
  const stamp = readDynamicStamp(data);
  if (!stamp) return {};
  const context = { now: new Date(), locale: dateLocale(), name: appStore.get().author, page: page + 1 };
  return { [DYNAMIC_STAMP_KEY]: stampedAnew(stamp, context, definitionOf(stamp)) };
}

/** Puts markups down that are kept as XFDF. */
export function placingOperations(adapter: Adapter): PlacingOperations {
  const { state } = adapter;

  /** None for a text that can't be read. */
  function markupsIn(xfdf: string): readonly Annotation[] {
    try {
      return uprightShape(readXfdf(xfdf).annotations); // in points of paper, whatever the unit of the drawing's pages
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
        markupsAt: (page, point) => shapeOnSheet(markups, factor(page, point), adapter.readerSpace(page + 1)),
        place(page, point) {
          const ids = adapter.pasteMarkupsFromPdf(xfdf, page, point, layer, factor(page, point));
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
      const read = open?.mk ? markupsIn(xfdf) : [];
      if (!open?.mk || read.length === 0) return [];
      const { store, selection, history } = open.mk;
      const tagged = read.map((markup) => ({
        ...markup,
        data: { ...markup.data, ...dataHere(markup, layer), ...stampHere(markup, page) },
      }));
      const geometry = page < open.backend.pageCount ? open.backend.geometry(page) : null;
      const shape = shapeOnSheet(tagged, factor, adapter.readerSpace(page + 1));
      const pasted = pasteMarkups(store, shape, page, point, { geometry });
      selection.set(pasted.filter((markup) => !isCommentReply(markup)).map(({ id }) => id));
      if (!state.isOneHistoryStep) history.flush();
      tellIfHidden(pasted);
      adapter.askAboutScale(pasted); // saved measurements keep their scale
      return pasted.map(({ id }) => id);
    },
  };
}

/*
 * Turns long lists of points or rows into text markups and adds them to the open drawing in one
 * go. Both operations first require the annotation engine, then build their markups without
 * touching the store, and hand them to `add`, which writes them between two flushes of the
 * history. Page numbers come in counted from 1 and are stored counted from 0. Count markers take
 * their look from the active count tool or the app's settings, while notes get a fixed colour and,
 * by their slot, a place on the page.
 */
import { toolStyleFor } from "@app/model/saved-tools/toolStyle";
import { appStore } from "@app/state/app-store/appStore";
import type { PagePictureOperations } from "@app/state/engine-access/operations/pagePictures";
import { pendingToolColumnValues } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { countStyleOnPage } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { styleOnPage } from "@quorvel/tools/drawing/defaults/drawStyle";
import { StyledCountTool } from "@quorvel/tools/drawing/placement/iconTools";
import type { Adapter } from "../../engine/adapter";
import type { MarkupEngine } from "../../engine/openDrawing";
import { countStyleFor } from "../../measuring/tool-controller/measuringTools";
import { engineStyleOf } from "../../tools/drawing-tools/engineStyle";

/**
 * Holds for one call. Points or rows beyond it are dropped without an error, which callers can
 * tell from the result.
 */
const MAX_ADDED = 5000;
const NOTE_COLOUR = colourFromHex("#ffd02e");
/** Notes without a place of their own stand in columns from the top left corner of their page. */
const NOTES_PER_COLUMN = 24;
const FIRST_NOTE = 24;
const NOTE_STEP = 28;

/** Markups that a search or a file brings in large numbers. */
export function bulkOperations(adapter: Adapter): Pick<PagePictureOperations, "addCountMarks49" | "addCsvNotes58"> {
  // The history is flushed before the add as well as after it, so that earlier changes and this
  // batch are not left waiting together. An empty batch touches neither store nor history.
  function add({ store, history }: MarkupEngine, markups: readonly Annotation[], source: string): void {
    if (markups.length === 0) return;
    history.flush();
    store.add(markups, { source });
    history.flush();
  }

  return {
    addCountMarks49(pageNumber, points, group) {
      adapter.requireEngine("annotations");
      const open = adapter.needDoc();
      const mk = adapter.mk(open);
      // Written as a negation so that NaN, which fails both comparisons, is turned away too.
      if (!(pageNumber >= 1 && pageNumber <= open.backend.pageCount)) return 0;
      const { layer, author, toolStyles } = appStore.get();
      const tool = mk.tools.active;
      // With a count tool in hand its own style and symbol are used; otherwise those kept in the
      // app's stores.
      const isCounting = tool instanceof StyledCountTool;
      const drawn = isCounting ? tool.style : engineStyleOf("count", toolStyleFor(toolStyles, "count"));
      const geometry = open.backend.geometry(pageNumber - 1);
      const { colour, fillColour, opacity, strokeWidth, border } = styleOnPage(drawn, geometry);
      const worldUnit = adapter.settingsForPage(pageNumber - 1).scale.world.unit;
      const countStyle = isCounting ? tool.countStyle : countStyleFor(measureStore.get().countStyle, worldUnit);
      // A saved tool in hand brings its prices along, as when people click each symbol with it.
      const columns = isCounting ? pendingToolColumnValues() : {};
      const data = {
        [MARKUP_DATA_KEYS.layer]: layer,
        [MARKUP_DATA_KEYS.status]: "open",
        ...(Object.keys(columns).length > 0 && { [MARKUP_DATA_KEYS.columns]: columns }),
        [TAKEOFF_KEYS.countStyle]: { ...countStyleOnPage(countStyle, geometry.userUnit) },
      };
      // The group goes into both `count` and `subject`, and a point's tag becomes the contents. Of
      // 6000 points the first 5000 are made, and 5000 is returned.
      const markers = points.slice(0, MAX_ADDED).map(({ x, y, tag = "" }) =>
        createAnnotation("text", {
          ...{ colour, fillColour, opacity, strokeWidth, border, data },
          page: pageNumber - 1,
          position: { x, y },
          icon: "Check",
          open: false,
          state: null,
          stateModel: null,
          count: { group },
          subject: group,
          contents: tag,
          author: mk.store.currentUser ?? author,
          toolName: isCounting ? tool.name : "count",
        }),
      );
      add(mk, markers, "find-similar");
      return markers.length;
    },

    // Returns the ids that the notes really got. Rows with a bad page are left out, so the result
    // can be shorter than `rows` and doesn't match it by index.
    addCsvNotes58(rows) {
      adapter.requireEngine("annotations");
      const open = adapter.needDoc();
      const mk = adapter.mk(open);
      const { layer, author } = appStore.get();
      // The notes reach the store only at the end, so ids used earlier in this batch have to be
      // remembered here.
      const taken = new Set<string>();
      const notes = rows.slice(0, MAX_ADDED).flatMap(({ id, page, slot, subject, contents, status }) => {
        if (!Number.isInteger(page) || page < 1 || page > open.backend.pageCount) return [];
        const sheet = readerSpace(open.backend.geometry(page - 1));
        // Slot 50 gives column 2, row 2, and so a place 24 + 2 * 28 = 80 units from the left and
        // 80 below the top.
        const [column, row] = [Math.floor(slot / NOTES_PER_COLUMN), slot % NOTES_PER_COLUMN];
        // A row whose id is missing or in use is still added, but without passing that id on.
        const isFree = id !== null && id !== "" && !mk.store.has(id) && !taken.has(id);
        if (isFree) taken.add(id);
        const note = createAnnotation("text", {
          ...(isFree && { id }),
          page: page - 1,
          position: { x: FIRST_NOTE + NOTE_STEP * column, y: sheet.height - FIRST_NOTE - NOTE_STEP * row },
          icon: "Comment",
          open: false,
          state: null,
          stateModel: null,
          count: null,
          colour: NOTE_COLOUR,
          subject,
          contents,
          author,
          data: { [MARKUP_DATA_KEYS.layer]: layer, [MARKUP_DATA_KEYS.status]: status },
        });
        // The place was reckoned from the height of `sheet`, so the note is carried over with that
        // same `sheet`.
        return [markupOnSheet(note, sheet)];
      });
      add(mk, notes, "csv-import");
      return notes.map(({ id }) => id);
    },
  };
}

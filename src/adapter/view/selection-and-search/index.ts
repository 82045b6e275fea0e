/*
 * Joins the place and search operations with three of its own: finding a note under the pointer,
 * drawing a guide line and showing a pick in a previewed drawing. They read the viewer and the
 * drawing from the adapter's state at each call, so they do little or nothing while none is open.
 * Guide line and pick are highlights under separate names, so clearing one leaves the other.
 */
import { appStore } from "@app/state/app-store";
import type { SelectionAndSearchOperations } from "@app/state/engine-access/operations/selectionAndSearch";
import { isCountMarker } from "@quorvel/annotations/model/data-records";
import { quadFromRect } from "@quorvel/core/geometry";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { GUIDE_COLOUR, guideBands } from "./guideLine";
import { setPreviewPick } from "./previewPick";
import { placeOperations } from "./selectionPlaces";
import { PICKED, searchOperations } from "./textHits";

export { isMixedSelection, MAX_TURNED } from "./mixedSelection";
export { usePreviewPick } from "./previewPick";

const PICK = "preview-pick";
const PICK_MS = 2500;
const GUIDE = "guide-line";
/** Screen pixels. */
const NOTE_REACH = 2;

/** Where the selection stands on the screen, for what floats beside it, and the search in the drawing's text. */
export function selectionAndSearchOperations(adapter: Adapter): SelectionAndSearchOperations {
  const { state } = adapter;
  return {
    ...placeOperations(adapter),
    ...searchOperations(adapter),

    // Only the first hit counts: if that is another kind of markup, a count marker or a reply, the
    // answer is null even with a note beneath. At zoom 2 the reach of 2 pixels is 1 page unit.
    noteAtClient(clientX, clientY) {
      const { viewer, doc } = state;
      const place = viewer?.pageAtViewer(viewer.clientToViewer(clientX, clientY));
      if (!viewer || !doc?.mk || !place) return null;
      const { store, selection } = doc.mk;
      const unitsPerPixel = 1 / viewer.zoom;
      const [top] = hitMarkups(store.onPage(place.page), place.page, place.pdf, {
        tolerance: NOTE_REACH * unitsPerPixel,
        selected: selection,
        unitsPerPixel,
        viewRotation: viewer.pageView(place.page)?.rotation,
      });
      return top?.type === "text" && !isCountMarker(top) && !isCommentReply(top) ? top.id : null;
    },

    // The old line goes first, so null just removes it. The bands fit the zoom of this call and
    // need another call after zooming.
    showGuideLine(guide) {
      const { viewer } = state;
      viewer?.highlights.clear(GUIDE);
      if (!viewer || !guide) return;
      viewer.highlights.set(guide.page, GUIDE, guideBands(guide, viewer.zoom), { colour: GUIDE_COLOUR, mode: "fill" });
    },

    // An id that the preview doesn't list counts as no pick. The selection is emptied in either
    // case; the page moves and the place lights up for 2.5 seconds only with scroll.
    pickInPreview(id, scroll = false) {
      const { viewer, preview } = state;
      const markup = id === null ? undefined : preview?.listed.get(id);
      appStore.set({ selection: [] });
      setPreviewPick(markup?.id ?? null);
      if (!viewer || !markup || !scroll) return;
      const { page, rect } = markup;
      const { highlights } = viewer;
      highlights.clear(PICK);
      viewer.goToPage(page);
      viewer.scrollToRect(page, rect);
      const quads = [quadFromRect(rect)];
      highlights.set(page, PICK, quads, { colour: PICKED, mode: "fill", blend: "multiply" });
      // A later pick has quads of its own, and its own time.
      setTimeout(() => highlights.get(page, PICK)[0] === quads[0] && highlights.clear(PICK), PICK_MS);
    },
  };
}

/*
 * Builds the operations for selection and search on top of those for places and text hits, adding
 * notes under the pointer, the guide line and picks in a preview. Sizes given in screen pixels are
 * divided by the zoom of the page concerned before they are used in page units. The state is read
 * anew in each call, because viewer, drawing and preview can come and go between calls.
 */
import { appStore } from "@app/state/app-store/appStore";
import type { GuideLine, SelectionAndSearchOperations } from "@app/state/engine-access/operations/selectionAndSearch";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Colour, Quad } from "@quorvel/core/geometry/geometry";
import {
  addPoints,
  perpendicular,
  pointDistance,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { hitMarkups } from "@quorvel/tools/selection/markupHitTest";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { setPreviewPick } from "./previewPick";
import { placeOperations } from "./selectionPlaces";
import { PICKED, searchOperations } from "./textHits";

const GUIDE_COLOUR: Colour = { r: 232, g: 120, b: 0, a: 1 };
/** Half the line's width in screen pixels. */
const HALF_WIDTH = 1.25;
/**
 * The least divisor for the line's width, which so never exceeds 125 page units to either side.
 */
const MIN_ZOOM = 0.01;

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

    // Gives the id of a note only if it is the first hit; a count marker, a reply or another
    // markup there gives null.
    noteAtClient(clientX, clientY) {
      const { viewer, doc } = state;
      const place = viewer?.pageAtViewer(viewer.clientToViewer(clientX, clientY));
      if (!viewer || !doc?.mk || !place) return null;
      const { store, selection } = doc.mk;
      // The page's own zoom decides, and the viewer's stands in when the page has no view. At zoom
      // 4 the reach of 2 pixels is half a page unit.
      const unitsPerPixel = 1 / (viewer.pageView(place.page)?.zoom ?? viewer.zoom);
      const [top] = hitMarkups(store.onPage(place.page), place.page, place.pdf, {
        tolerance: NOTE_REACH * unitsPerPixel,
        selected: selection,
        unitsPerPixel,
        viewRotation: viewer.pageView(place.page)?.rotation,
      });
      return top?.type === "text" && !isCountMarker(top) && !isCommentReply(top) ? top.id : null;
    },

    // Clearing comes before the check for a guide, so a call with null takes the line away.
    showGuideLine(guide) {
      const { viewer } = state;
      viewer?.highlights.clear(GUIDE);
      if (!viewer || !guide) return;
      const bands = guideBands(guide, viewer.pageView(guide.page)?.zoom ?? viewer.zoom);
      viewer.highlights.set(guide.page, GUIDE, bands, { colour: GUIDE_COLOUR, mode: "fill" });
    },

    // Without scroll only the pick is stored and the selection emptied. With it, the page is shown
    // first, then the rectangle, which is highlighted until the timer ends.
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

/** A band along the line, in two parts where it has a gap. */
export function guideBands({ start, end, gap }: GuideLine, zoom: number): Quad[] {
  const length = pointDistance(start, end);
  const along = unitVector(subtractPoints(end, start));
  const across = scalePoint(perpendicular(along), HALF_WIDTH / Math.max(MIN_ZOOM, zoom));
  const back = scalePoint(across, -1);
  // Distances run along the line from its start. The corners go along one side and return along
  // the other, so the quad doesn't cross itself.
  const band = (from: number, to: number): Quad => {
    const [a, b] = [addPoints(start, scalePoint(along, from)), addPoints(start, scalePoint(along, to))];
    return [addPoints(a, back), addPoints(b, back), addPoints(b, across), addPoints(a, across)];
  };
  // A gap that touches or passes an end, or has no length, is ignored and the line is drawn whole.
  const isOpen = gap && 0 < gap.from && gap.from < gap.to && gap.to < length;
  return isOpen ? [band(0, gap.from), band(gap.to, length)] : [band(0, length)];
}

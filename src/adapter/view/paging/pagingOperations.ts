/*
 * Turns requests about pages, zoom and places on the screen into calls on the viewer, and adds the
 * operations that move pages. Navigation and zoom need an open drawing and go through
 * `viewerOfDrawing`, while the conversions between screen and page give null when there is none.
 * Requests to go to a page count from 1 and the viewer from 0, so the number is lowered on the
 * way.
 */
import { EngineNotReadyError } from "@app/state/app-store/engineNotReady";
import type { PagingOperations } from "@app/state/engine-access/operations/paging";
import { textEditState } from "@app/state/textEditing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { clamp } from "@quorvel/core/geometry/numbers";
import { pageToView } from "@quorvel/core/geometry/page";
import { rectCentre, rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { wordsInRect } from "@quorvel/text/page-text/text-selection/wordsInRect";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { Adapter } from "../../engine/adapter";
import { movingOperations } from "./movingPages";

/**
 * Both ways of setting a zoom are held to these limits; `fit` leaves the choice to the viewer.
 */
const MIN_ZOOM = 0.05;
const MAX_ZOOM = 32;

/** Moving through the pages of the drawing in front, moving the pages themselves, and points on the screen. */
export function pagingOperations(adapter: Adapter): PagingOperations {
  const { state } = adapter;

  function viewerOfDrawing(): PdfViewer {
    adapter.needDoc();
    return state.viewer as PdfViewer; // a drawing is open in one
  }

  // Subtracts where the window's own origin lies in the viewer. If that is (-200, -50), a place at
  // (30, 40) in the viewer is at (230, 90) in the window. Null when the page has no view.
  function toClient(page: PageIndex, point: Point): Point | null {
    const { viewer } = state;
    const view = viewer?.pageView(page);
    if (!viewer || !view) return null;
    const place = pageToView(view, point);
    const origin = viewer.clientToViewer(0, 0);
    return { x: place.x - origin.x, y: place.y - origin.y };
  }

  /** Whoever is writing on the sheet keeps that in sight. */
  function placeOfWriting(viewer: PdfViewer): Point | undefined {
    const markup = state.doc?.drawing.store.get(textEditState().id ?? "");
    const view = markup && viewer.pageView(markup.page);
    return view ? pageToView(view, rectCentre(markup.rect)) : undefined;
  }

  return {
    ...movingOperations(adapter),

    goTo: (page) => viewerOfDrawing().goToPage(page - 1),
    goToPoint(page, x, y) {
      const viewer = viewerOfDrawing();
      const isPlace = (x ?? null) !== null || (y ?? null) !== null;
      // Without a coordinate, a whole page number or a reader space, the jump goes to the page
      // alone.
      const sheet = isPlace && Number.isInteger(page) ? adapter.readerSpace(page) : null;
      if (!sheet) {
        viewer.goToPage(page - 1);
        return;
      }
      const { height, toPage } = sheet;
      // Fills in a coordinate that was left out, from the sheet's corner at (0, height).
      const corner = transformPoint(toPage, { x: 0, y: height });
      viewer.goToPage(page - 1, { at: { x: x ?? corner.x, y: y ?? corner.y } });
    },
    setZoom: (zoom) => viewerOfDrawing().setZoom(clamp(zoom, MIN_ZOOM, MAX_ZOOM)),
    zoomBy(factor) {
      const viewer = viewerOfDrawing();
      // At zoom 20 a factor of 2 gives 32, not 40. When no text is being written the place is
      // undefined, and the viewer is given no point to keep.
      viewer.setZoom(clamp(viewer.zoom * factor, MIN_ZOOM, MAX_ZOOM), placeOfWriting(viewer));
    },
    fit: (kind) => viewerOfDrawing().fit(kind),

    clientToPdf(clientX, clientY) {
      const { viewer, doc } = state;
      const found = doc && viewer ? viewer.pageAtViewer(viewer.clientToViewer(clientX, clientY)) : null;
      return found && { page: found.page + 1, x: found.pdf.x, y: found.pdf.y };
    },
    pdfToClient: (page, x, y) => toClient(page, { x, y }),
    pdfSpanClientRect(page, start, end) {
      const [from, to] = [toClient(page, start), toClient(page, end)];
      // Null as soon as one end has no place on the screen.
      const span = from && to && rectFromTwoPoints(from, to);
      return span && { x: span.x1, y: span.y1, width: rectWidth(span), height: rectHeight(span) };
    },
    edgeScrollDrag(clientX, clientY, onStep) {
      const { viewer, doc } = state;
      if (!viewer || !doc) return null;
      // The presentation is looked up whenever `allowed` is called, so one that starts during the
      // drag counts.
      return viewer.edgeScrollDrag(clientX, clientY, { onStep, allowed: () => !viewerStore.get().presentation });
    },

    async textInRect(page, rect) {
      const { text } = adapter.needDoc();
      // Throws instead of giving an empty result, which would look like a rectangle without words.
      if (!text) throw new EngineNotReadyError("@quorvel-engine/text");
      return wordsInRect(await text.get(page - 1), rect);
    },
  };
}

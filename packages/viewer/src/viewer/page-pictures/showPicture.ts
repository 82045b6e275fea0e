import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";
import { regionKey, sameWholeRequest } from "../../rendering/planning/comparing";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";
import { scheduleFrame } from "../pdf-viewer/scheduleFrame";
import { bitmapCanvas } from "./bitmapCanvas";
import type { BuiltPage } from "./builtPage";
import { isBlankPicture } from "./inkTest";
import type { Borrowed, PictureSlot } from "./pictureSlot";
import { PictureStrips } from "./pictureStrips";

/** Puts a drawn picture on its page, if the page still wants it. */
export function showPicture(state: PdfViewerState, result: RenderResult): void {
  const place = placeFor(state, result);
  if (!place || !state.renderer || (result.partial && !place.slot.picture && isBlankPicture(result))) return;
  const { cache } = state.renderer;
  const { pixels, partial } = result;
  if (place.slot.expects(result)) return;
  if (partial || !(pixels instanceof HTMLCanvasElement) || cache.isShown(result)) {
    void showCopy(state, result);
    return;
  }
  const source = { result, cache, canvas: pixels };
  if (PictureStrips.suit(pixels)) void showInStrips(state, place, result, source);
  else putOnPage(state, place, result, source);
}

/** The strips come with one frame each, and are shown when all are there and the page still wants them. */
async function showInStrips(
  state: PdfViewerState,
  place: Place,
  result: RenderResult,
  source: Borrowed,
): Promise<void> {
  const { slot, page } = place;
  const strips = slot.expect(result, page.view, source);
  const isWanted = () => slot.expects(result) && placeFor(state, result) !== null;
  const adding = state.addingStrips.then(async () => {
    while (!strips.isWhole && isWanted()) {
      await strips.addNext();
      await new Promise<void>((resolve) => scheduleFrame(state, resolve));
      await yieldToLoop(); // the frame has enough to do
    }
    return strips.isWhole;
  });
  // The picture may be freed meanwhile, or there may be no memory for another strip.
  const added = adding.catch(() => false);
  state.addingStrips = added;
  if ((await added) && isWanted()) putOnPage(state, place, result, source);
  else if (slot.expects(result)) slot.forgetExpected();
}

/** The pixels may be gone after this call: they are taken down at once, and shown a moment later. */
async function showCopy(state: PdfViewerState, result: RenderResult): Promise<void> {
  const copy = await bitmapCanvas(result.pixels);
  const place = placeFor(state, result);
  if (copy && place) putOnPage(state, place, result, copy);
  else if (copy) freeCanvas(copy);
}

interface Place {
  readonly page: BuiltPage;
  readonly slot: PictureSlot;
}

/** Where a picture belongs; null when its page has gone on, or shows as good a one already. */
function placeFor(state: PdfViewerState, { request, partial }: RenderResult): Place | null {
  const page = pageFor(state, request);
  if (!page || (partial && !wantsPartial(state, request))) return null;
  const isMain = request.role === "page";
  const slot = isMain ? page.main : page.backdrop;
  const isCovered = !isMain && page.main.showsFinal({ ...request, zoom: page.view.zoom, role: "page" });
  return isCovered || slot.showsFinal(request) ? null : { page, slot };
}

function putOnPage(
  state: PdfViewerState,
  { page, slot }: Place,
  result: RenderResult,
  source: Borrowed | HTMLCanvasElement,
): void {
  const { request, partial, width, height } = result;
  const isMain = request.role === "page";
  if (slot.expects(result)) slot.showExpected();
  else slot.show(result, page.view, source);
  slot.place(page.view, !isMain || page.isTurning);
  const isQuick = !isMain && state.awaitsFirstPage; // too coarse to keep
  if (!partial && !request.region && !isQuick) {
    const drawn = source instanceof HTMLCanvasElement ? source : source.canvas;
    state.smallPictures.take(request, drawn, width, height, state.currentPage);
  }
  if (isMain && !partial) takeFinalPicture(state, page, request);
  state.markup.backdropChanged(page.index);
  if (!isMain || partial) return;
  for (const layer of state.layers) layer.bitmapShown?.(page.index);
  state.firstPaint.shown();
  state.events.emit("page-shown", { page: page.index });
}

/** Intermediate pictures are for pages that show nothing better. The renderer asks before it makes one. */
export function wantsPartial(state: PdfViewerState, request: RenderRequest): boolean {
  const page = pageFor(state, request);
  if (!page || request.role !== "page" || page.backdrop.picture) return false;
  const shown = page.main.picture;
  if (!shown) return true;
  const isSame = regionKey(shown.request) === regionKey(request) || sameWholeRequest(shown.request, request);
  return shown.partial && !shown.isSmall && isSame;
}

/** The page that has a place for a picture of the request. */
function pageFor(state: PdfViewerState, request: RenderRequest): BuiltPage | null {
  const page = state.built.get(request.page);
  if (!page || page.view.rotation !== request.rotation) return null;
  if (!state.renderWindow.has(page.index) && !page.isTurning) return null;
  return request.role === "backdrop" || page.view.zoom === request.zoom ? page : null;
}

function takeFinalPicture(state: PdfViewerState, page: BuiltPage, request: RenderRequest): void {
  page.isTurning = false;
  if (page.index !== 0 || !state.awaitsFirstPage) return;
  state.awaitsFirstPage = false;
  if (!request.region) page.backdrop.drop();
}

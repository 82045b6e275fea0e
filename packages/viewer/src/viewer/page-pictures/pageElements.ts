/*
 * Builds, places and tears down the DOM elements of pages, each holding two picture slots and
 * whatever the layers mount on it. `buildPage` enters a page in `state.built`, where the other
 * functions find it, and `destroyPage` takes it out again. Between the two, `placePage` follows a
 * changed view, and `dropPictures` frees the pictures but leaves the element and its layers.
 */
import type { PageView, Rect } from "@quorvel/core/geometry/geometry";
import { viewSize } from "@quorvel/core/geometry/page";
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";
import type { BuiltPage } from "./builtPage";
import { type PageImage, PictureSlot } from "./pictureSlot";

const BACKDROP_Z_INDEX = 10;
const MAIN_Z_INDEX = 20;

/** Makes the page's element with all layers on it, and shows the small picture kept of the page. */
export function buildPage(state: PdfViewerState, index: number, view: PageView, region: Rect): void {
  const root = document.createElement("div");
  root.className = "page";
  root.dataset.page = String(index);
  root.style.cssText = "display:block;position:absolute;overflow:hidden;background:#fff;contain:layout paint";
  const page: BuiltPage = {
    index,
    view,
    root,
    backdrop: new PictureSlot(root, state.pool, BACKDROP_Z_INDEX),
    main: new PictureSlot(root, state.pool, MAIN_Z_INDEX),
    isTurning: false,
  };
  placePage(page, view);
  state.content.append(root);
  state.built.set(index, page);
  for (const layer of state.layers) layer.mount(index, root, view, region);

  const small = state.smallPictures.get(index);
  // Without a small picture the rotation is undefined, so this returns too. A main picture that is
  // there already isn't replaced by the coarse one.
  if (small?.request.rotation !== view.rotation || page.main.picture) return;
  page.main.showSmall(small, view);
  // `showSmall` only puts the canvas in; its size and position come from here.
  page.main.place(view, false);
}

export function placePage(page: BuiltPage, view: PageView): void {
  page.view = view;
  const { width, height } = viewSize(view);
  const { style } = page.root;
  style.left = `${view.offsetX}px`;
  style.top = `${view.offsetY}px`;
  style.width = `${width}px`;
  style.height = `${height}px`;
  // While the page is turning, a slot may keep a finished whole-page picture of the old rotation;
  // otherwise it drops it.
  page.backdrop.place(view, page.isTurning);
  page.main.place(view, page.isTurning);
}

export function destroyPage(state: PdfViewerState, page: BuiltPage): void {
  state.built.delete(page.index);
  for (const layer of state.layers) layer.unmount(page.index);
  page.main.end();
  page.backdrop.end();
  page.root.remove();
}

export function destroyPages(state: PdfViewerState, isMeant: (page: BuiltPage) => boolean = () => true): void {
  // Works on a copied list, since `destroyPage` deletes from the same map.
  for (const page of [...state.built.values()].filter(isMeant)) destroyPage(state, page);
}

/** Pages that are far from the window keep their element alone. */
export function dropPictures(state: PdfViewerState, page: BuiltPage): void {
  // A turning page needs its old pictures until the new one is drawn.
  if (page.isTurning || !(page.main.picture || page.backdrop.picture)) return;
  page.main.drop();
  page.backdrop.drop();
  state.markup.backdropChanged(page.index);
}

/** What lies under the markups of a page, the topmost first. */
export function backdropImages(state: PdfViewerState, index: number): PageImage[] {
  const page = state.built.get(index);
  return [page?.main.imageOn(page.view), page?.backdrop.imageOn(page.view)].filter((image) => !!image);
}

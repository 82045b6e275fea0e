import type { Drawing } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { LONGEST_COVER_MS, snapshotView } from "@app/widgets/view-aids/viewCover";
import type { Size } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectUnionAll, rectWidth } from "@quorvel/core/geometry/rect";
import { isContinuousMode } from "@quorvel/viewer/layout/viewModes";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import type { FitKind } from "@quorvel/viewer/viewer/pdf-viewer/viewerOptions";
import { SHEET_MARGIN } from "./firstSheet";

/** What the window showed of a drawing when it was left. */
interface Still {
  readonly picture: HTMLCanvasElement;
  readonly room: Size;
  /** The sheets that are looked at: those side by side. */
  readonly sheets: Size;
  readonly fit: FitKind | null;
  /** What stays in place when the window gets another size: its middle, or the sheets' start. */
  readonly isFromTop: boolean;
  readonly isFromLeft: boolean;
  /** The drawing's changes until then: later ones aren't in the picture. */
  readonly changes: number;
}

/** Of all stills: each has as many as the window, so on big screens only the drawings left last have one. */
const MOST_PIXELS = 36_000_000;
/** Whoever waits longer for a drawing is told what for. */
const LONGEST_OPENING_MS = 1500;

const stills = new Map<Drawing["id"], Still>();

/** Keeps what the window shows of a drawing that is being left. */
export function keepStill(viewer: PdfViewer, { id, changes }: Drawing): void {
  const { element, view } = viewer;
  if (!viewer.bitmapOf(viewer.currentPage)?.main) return; // it was there only for work: the still of before shows more
  stills.delete(id);
  const open = new Set(viewerStore.get().tabs.tabs.map((tab) => tab.id));
  for (const other of stills.keys()) if (!open.has(other)) stills.delete(other);
  const picture = snapshotView(element);
  if (!picture || !view) return;
  const { fit, point } = view;
  const sheets = rowSize(viewer, fit ? view.fittedPage : view.page);
  if (!sheets) return;
  const isFromTop = !point && (fit !== "page" || isContinuousMode(viewer.mode));
  const room = { width: element.clientWidth, height: element.clientHeight };
  stills.set(id, { picture, room, sheets, fit, isFromTop, isFromLeft: !point && !fit, changes });
  dropOldest();
}

function dropOldest(): void {
  let pixels = 0;
  for (const [id, { picture }] of [...stills].reverse()) {
    pixels += picture.width * picture.height;
    if (pixels > MOST_PIXELS) stills.delete(id);
  }
}

function rowSize({ layout }: PdfViewer, page: number): Size | null {
  const row = layout?.page(page)?.row;
  if (!layout || row === undefined) return null;
  const bounds = rectUnionAll(layout.rows[row].pages.map((index) => layout.page(index)!.bounds));
  return { width: rectWidth(bounds), height: rectHeight(bounds) };
}

/** Lays the picture where the drawing will stand. Bars and panels beside the window may have come or gone since. */
function placePicture({ picture, room: before, sheets, fit, isFromTop, isFromLeft }: Still, room: Size): void {
  const { width, height } = before;
  const margins = 2 * SHEET_MARGIN;
  const wider = (room.width - margins) / sheets.width;
  const scale = fit === "page" ? Math.min(wider, (room.height - margins) / sheets.height) : fit ? wider : 1;
  const top = isFromTop ? 0 : (room.height - height) / 2;
  const sheetsLeft = (window: Size) => Math.max((window.width - sheets.width) / 2, SHEET_MARGIN);
  const left = isFromLeft ? sheetsLeft(room) - sheetsLeft(before) : (room.width - width) / 2;
  picture.style.cssText = `position:absolute;left:${left}px;top:${top}px;width:${width}px;height:${height}px;scale:${scale}`;
  if (isFromTop) picture.style.transformOrigin = `50% ${SHEET_MARGIN}px`;
}

/** What can be shown of a drawing, which is about to come to the front. */
export function stillFor({ id, changes }: Drawing): Still | null {
  const still = stills.get(id);
  if (still?.changes !== changes) return null;
  stills.delete(id);
  stills.set(id, still); // the one that is left for it doesn't take its place
  return still;
}

/** Shows a drawing as it was left, over the empty window, until it is there again. */
export class ShownStill {
  readonly #cover: HTMLElement | null = null;
  readonly #offs: (() => void)[] = [];

  constructor(viewer: PdfViewer | null, drawing: Drawing) {
    const still = stillFor(drawing);
    const room = viewer?.element;
    if (!room || !still) return;
    const { clientWidth: width, clientHeight: height } = room;
    placePicture(still, { width, height });
    this.#cover = document.createElement("div");
    this.#cover.className = "still";
    this.#cover.style.cssText = `position:absolute;z-index:1;left:0;top:0;width:${width}px;height:${height}px;overflow:hidden;pointer-events:none`;
    this.#cover.append(still.picture);
    room.after(this.#cover);
    this.#endAfter(LONGEST_OPENING_MS);
  }

  /** The pages lie under it now: it scrolls along, until they are drawn or zoomed, or somebody works on them. */
  layOnPages(viewer: PdfViewer): void {
    const { element, events } = viewer;
    const cover = this.#cover;
    if (!cover?.isConnected) return;
    cover.style.left = `${element.scrollLeft}px`;
    cover.style.top = `${element.scrollTop}px`;
    element.firstElementChild?.append(cover);
    this.#stopWaiting();
    this.#endAfter(LONGEST_COVER_MS);
    const end = () => this.end();
    element.addEventListener("pointerdown", end, { capture: true });
    this.#offs.push(
      () => element.removeEventListener("pointerdown", end, { capture: true }),
      events.on("layout-changed", end),
      events.on("document-closed", end),
    );
    // Another page in sight may be drawn sooner than the one that is looked at.
    const look = () => {
      if (viewer.bitmapOf(viewer.currentPage)?.main) end();
      else if (cover.isConnected) requestAnimationFrame(look);
    };
    viewer.whenFirstPainted.then(look);
  }

  end(): void {
    this.#stopWaiting();
    this.#cover?.remove();
  }

  #endAfter(time: number): void {
    const timer = setTimeout(() => this.end(), time);
    this.#offs.push(() => clearTimeout(timer));
  }

  #stopWaiting(): void {
    for (const off of this.#offs.splice(0)) off();
  }
}

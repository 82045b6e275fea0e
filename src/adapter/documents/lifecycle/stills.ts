import type { Drawing } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store";
import { LONGEST_COVER_MS, snapshotView } from "@app/widgets/view-aids/viewCover";
import { rectHeight, rectUnionAll, rectWidth, type Size } from "@quorvel/core/geometry";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { SHEET_MARGIN } from "./firstSheet";

/** What the window showed of a drawing when it was left. */
interface Still {
  readonly picture: HTMLCanvasElement;
  readonly width: number;
  readonly height: number;
  /** The sheets that were fitted to the window. */
  readonly fitted: Size | null;
  /** Whether the window's top stays in place when its height changes, and not its middle. */
  readonly isFromTop: boolean;
  /** The drawing's changes until then: later ones aren't in the picture. */
  readonly changes: number;
}

/** Each takes as much memory as the screen, so only the drawings left last have one. */
const MOST_STILLS = 4;
/** Whoever waits longer for a drawing is told what for. */
const LONGEST_OPENING_MS = 1500;

const stills = new Map<Drawing["id"], Still>();

/** Keeps what the window shows of a drawing that is being left. */
export function keepStill(viewer: PdfViewer, { id, changes }: Drawing): void {
  const { element, view } = viewer;
  stills.delete(id);
  const open = new Set(viewerStore.get().tabs.tabs.map((tab) => tab.id));
  for (const other of stills.keys()) if (!open.has(other)) stills.delete(other);
  const picture = snapshotView(element);
  if (!picture || !view) return;
  const fitted = view.fit === "page" ? rowSize(viewer, view.fittedPage) : null;
  const isFromTop = !fitted && !view.point;
  const { clientWidth: width, clientHeight: height } = element;
  stills.set(id, { picture, width, height, fitted, isFromTop, changes });
  for (const oldest of [...stills.keys()].slice(0, -MOST_STILLS)) stills.delete(oldest);
}

function rowSize({ layout }: PdfViewer, page: number): Size | null {
  const row = layout?.page(page)?.row;
  if (!layout || row === undefined) return null;
  const bounds = rectUnionAll(layout.rows[row].pages.map((index) => layout.page(index)!.bounds));
  return { width: rectWidth(bounds), height: rectHeight(bounds) };
}

/** Lays the picture where the drawing will stand. Bars above the window may have come or gone since. */
function placePicture({ picture, width, height, fitted, isFromTop }: Still, room: Size): void {
  const margins = 2 * SHEET_MARGIN;
  const scale = fitted ? Math.min((room.width - margins) / fitted.width, (room.height - margins) / fitted.height) : 1;
  const top = isFromTop ? 0 : (room.height - height) / 2;
  picture.style.cssText = `position:absolute;left:0;top:${top}px;width:${width}px;height:${height}px;scale:${scale}`;
}

/** Shows a drawing as it was left, over the empty window, until it is there again. */
export class ShownStill {
  readonly #cover: HTMLElement | null = null;
  readonly #offs: (() => void)[] = [];

  constructor(viewer: PdfViewer | null, { id, changes }: Drawing) {
    const still = stills.get(id);
    const room = viewer?.element;
    if (!room || still?.changes !== changes || still.width !== room.clientWidth) return;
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
  layOnPages({ element, events, whenFirstPainted }: PdfViewer): void {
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
    whenFirstPainted.then(end);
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

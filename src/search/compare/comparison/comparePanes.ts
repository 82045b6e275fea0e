/*
 * Shows the original and the revision in two viewers and keeps them at the same place, zoom and
 * sheet. Scrolling or zooming one pane moves the other while sync is on, and page changes go to
 * the shared comparison state. Moves made by the program run through one wrapper, so that they
 * aren't taken for the person's own and answered in turn. Changes and picked points are drawn as
 * highlights from that state. Two points picked on each side give a transform that lines the
 * sheets up and leads on to the overlay.
 */
import { pageSnapperOf } from "@app/adapter/markup-engine/pageSnapping";
import { showToast } from "@app/state/app-store/toasts";
import type { CompareChange } from "@app/state/viewer-store/compareState";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { inflateRect, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { SNAP_MODES } from "@quorvel/tools/snapping/pageGeometryIndex";
import type { PageSnapper } from "@quorvel/tools/snapping/pageSnapper";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { shownLayers } from "@quorvel/viewer/document/pdf-document/shownLayers";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { ScrollEchoGuard, syncPaneScroll } from "../raster/paneScroll";
import { lineUpTransform } from "../raster/sheetOverlay";
import { type Comparison, changeCompare, type SideName } from "./comparison";

const SIDES = ["old", "new"] as const;
const MARGIN = 12;
/** How far from a line of the drawing a picked point may lie, in pixels. */
const SNAP_PIXELS = 20;
const PICK_PIXELS = 4;
/** How wide changes are outlined. */
const LINE_PIXELS = 3;
/** How much of a sheet shows around a change. */
const AROUND_CHANGE = 60;

/**
 * The assertion holds for the fixed colours below; text that is no hex colour must not be passed
 * in.
 */
const colour = (hex: string, a: number): Colour => ({ ...parseHexColour(hex)!, a });
const LOOKS = {
  old: colour("#c62828", 0.3),
  new: colour("#1b8a4b", 0.3),
  selected: colour("#e87800", 0.6),
  picked: colour("#e87800", 0.9),
};

/** Panes that differ by less than this were fitted to the same sheet. */
const SAME_ZOOM = 1.02;

/**
 * A picked point in the units of its page, so it stays put when the zoom changes.
 */
interface Pick {
  readonly page: PageIndex;
  readonly point: Point;
}

/** Both drawings side by side, each in a viewer of its own that follows the other. */
export class ComparePanes {
  readonly #viewers: { readonly [side in SideName]: PdfViewer };
  /**
   * Made at the first pick on a side, as many comparisons never need one.
   */
  readonly #snappers: { [side in SideName]?: PageSnapper } = {};
  readonly #guard = new ScrollEchoGuard();
  readonly #offs: (() => void)[] = [];
  /**
   * At most two for each side. The state gets the points without their pages, which are kept here
   * for checking the pair.
   */
  #picks: { readonly [side in SideName]: readonly Pick[] } = { old: [], new: [] };
  /** Picked points are looked up one after the other. */
  #picking: Promise<void> = Promise.resolve();
  /**
   * The frame in which marks will be drawn, or null when none is asked for.
   */
  #frame: number | null = null;
  /** A pane is being moved by the program. */
  #isPlacing = false;

  constructor(
    hosts: { readonly [side in SideName]: HTMLElement },
    private readonly comparison: Comparison,
  ) {
    const { sides } = comparison.parts;
    const opening: Promise<unknown>[] = [];
    const open = (side: SideName) => {
      const viewer = new PdfViewer(hosts[side], { mode: "continuous", margin: MARGIN });
      viewer.element.setAttribute("role", "group");
      viewer.element.setAttribute("aria-label", `${sides[side].name}`);
      const isOpen = viewer.open(sides[side].backend);
      // Each failure is caught by itself, so one drawing that can't be shown doesn't keep the
      // promise below from settling.
      opening.push(isOpen.catch((error) => console.error("A compared drawing could not be shown:", error)));
      viewer.fit("page");
      return viewer;
    };
    this.#viewers = { old: open("old"), new: open("new") };
    // Waits for both drawings, since the zooms of fitted panes can be compared only once both have
    // their sheets.
    void Promise.all(opening).then(() => this.#evenOut());
    // Comes after both viewers are set, because each side takes hold of the other one here.
    for (const side of SIDES) this.#follow(side);
    // Panes may be made in the middle of a comparison: they open at the selected change, or else
    // at the current sheet.
    const { sheet = 1, selected = null, changes = [] } = comparison.state ?? {};
    const change = changes.find(({ id }) => id === selected);
    if (change) this.showChange(change);
    else this.showSheet(sheet);
    this.markSoon();
  }

  /**
   * Listeners go first and the waiting frame is cancelled, so that neither reaches a viewer that
   * is destroyed.
   */
  close(): void {
    for (const off of this.#offs) off();
    if (this.#frame !== null) cancelAnimationFrame(this.#frame);
    for (const side of SIDES) {
      this.#snappers[side]?.dispose();
      this.#viewers[side].destroy();
    }
  }

  #follow(side: SideName): void {
    const viewer = this.#viewers[side];
    const other = this.#viewers[side === "old" ? "new" : "old"];
    const { element, events } = viewer;
    const onScroll = () => {
      // Without both checks the panes would answer each other's scrolling without end.
      if (!this.#guard.isEcho(element) && !this.#isPlacing) this.#bringAlong(side);
    };
    element.addEventListener("scroll", onScroll, { passive: true });
    this.#offs.push(
      () => element.removeEventListener("scroll", onScroll),
      events.on("zoom-changed", ({ zoom }) => {
        // Stands before the checks, as outlines must be redrawn for every new zoom, even one set
        // by the program.
        this.markSoon();
        if (this.#isPlacing || !this.comparison.state?.sync) return;
        // A fitted pane has another size now, as has the other one, which fits itself.
        if (!viewer.view?.fit) this.#place(() => other.setZoom(zoom));
        // Waits a frame before the scroll places are compared, so that the other pane can take on
        // its new size first.
        requestAnimationFrame(() => this.#bringAlong(side));
      }),
      events.on("page-changed", ({ page }) => {
        const found = this.comparison.sheetOf(side, page);
        // Both panes may report the same sheet; only the first report changes the state.
        if (found && !this.#isPlacing && found.sheet !== this.comparison.state?.sheet) {
          changeCompare({ sheet: found.sheet });
        }
      }),
      events.on("pointer", (pointer) => this.#onPointer(side, pointer)),
    );
  }

  /**
   * Runs a move of the program without the panes following each other. Calls may be nested, as
   * when zoom() evens out the panes: the former value is put back, so the inner call doesn't end
   * the outer one.
   */
  #place(move: () => void): void {
    const wasPlacing = this.#isPlacing;
    this.#isPlacing = true;
    move();
    // Browsers send scroll events later, when the flag is already back, so the guard has to know
    // of both panes.
    for (const side of SIDES) this.#guard.mark(this.#viewers[side].element);
    this.#isPlacing = wasPlacing;
  }

  /** Scrolls the other pane to where this one is. */
  #bringAlong(side: SideName): void {
    if (!this.comparison.state?.sync) return;
    const otherSide = side === "old" ? "new" : "old";
    const [source, target] = [this.#viewers[side], this.#viewers[otherSide]];
    if (!source.layout || !target.layout) return;
    const { scrollLeft: x, scrollTop: y, clientWidth: width, clientHeight: height } = source.element;
    // Gives the page of the other drawing that is compared with this one, or null for a sheet
    // without a partner.
    const partnerOf = (page: PageIndex) => this.comparison.sheetOf(side, page)?.pair[otherSide] ?? null;
    const place = syncPaneScroll(source.layout, target.layout, { x, y }, { width, height }, partnerOf);
    // No place means that the other pane stays where it is. The move goes through the guard, which
    // is asked when its scroll event arrives.
    if (place) this.#guard.place(target.element, place.x, place.y);
  }

  /** Fitted sheets of different sizes get one zoom, with which both fit: else the same wall would have two lengths. */
  #evenOut(): void {
    const viewers = SIDES.map((side) => this.#viewers[side]);
    const zooms = viewers.map(({ zoom }) => zoom);
    const least = Math.min(...zooms);
    // Zooms of 0.5 and 0.6 both become 0.5, as 0.6 is above 0.51; 0.5 and 0.505 stay. A pane that
    // the person zoomed isn't fitted, and then nothing is changed.
    if (!viewers.every(({ view }) => view?.fit) || Math.max(...zooms) <= least * SAME_ZOOM) return;
    this.#place(() => {
      for (const viewer of viewers) viewer.setZoom(least);
    });
  }

  zoom(factor: number | "fit"): void {
    const { old, new: revised } = this.#viewers;
    this.#place(() => {
      if (factor === "fit") {
        old.fit("page");
        revised.fit("page");
        this.#evenOut();
        return;
      }
      old.setZoom(old.zoom * factor);
      // Reads the zoom after it was set, so both panes end with the same one even if they differed
      // before or the viewer kept to a limit.
      revised.setZoom(old.zoom);
    });
  }

  showSheet(sheet: number): void {
    // Sheets count from 1, the array from 0. An unknown number gives no pair, and neither pane
    // moves.
    const pair = this.comparison.sheets[sheet - 1]?.pair;
    this.#place(() => {
      for (const side of SIDES) {
        const page = pair?.[side] ?? null;
        if (page !== null) this.#viewers[side].goToPage(page);
      }
    });
  }

  showChange(change: CompareChange): void {
    const pair = this.comparison.sheets[change.sheet - 1]?.pair;
    this.#place(() => {
      for (const side of SIDES) {
        const [page, area] = [pair?.[side] ?? null, this.#areaOn(side, change)];
        // A side without this sheet stays where it is.
        if (page === null) continue;
        // The change is shown with 60 units of its surroundings. Without an area there is only the
        // page to go to.
        if (area) this.#viewers[side].scrollToRect(page, inflateRect(area, AROUND_CHANGE), { fit: true });
        else this.#viewers[side].goToPage(page);
      }
    });
  }

  /** Areas lie on the revision: on the original the same place may have other coordinates. */
  #areaOn(side: SideName, { sheet, area }: CompareChange): Rect | null {
    // The matrix leads from the original to the revision, so it is inverted for the original: if
    // it doubles lengths, an area from 20 to 40 is found at 10 to 20. Without a matrix the area is
    // used as it is.
    const toRevised = side === "old" && area ? this.comparison.toRevised(sheet) : null;
    return toRevised ? transformRect(invertMatrix(toRevised), area!) : area;
  }

  /** Outlines the changes on both panes, and the picked points. Their lines keep their width on the screen. */
  markSoon(): void {
    // Calls within one frame share a single redraw. The field is emptied first, so that a later
    // call can ask for the next frame.
    this.#frame ??= requestAnimationFrame(() => {
      this.#frame = null;
      this.#markChanges();
      this.#markPicks();
    });
  }

  #markChanges(): void {
    const { state } = this.comparison;
    for (const side of SIDES) {
      const { highlights } = this.#viewers[side];
      // Highlights are measured in page units: at zoom 2, a line of 3 pixels is 1.5 units wide.
      const outlineOn = (page: PageIndex) =>
        ({ mode: "outline", width: LINE_PIXELS / this.#zoomOf(side, page) }) as const;
      // Clearing comes before the check, so old outlines also go when highlighting is turned off
      // or the comparison has ended.
      highlights.clear("changes");
      highlights.clear("selected");
      if (!state?.highlight) continue;
      // Areas are gathered by page, so that one call hands over all outlines of a page.
      const places = new Map<PageIndex, Rect[]>();
      for (const change of state.changes) {
        const page = this.comparison.sheets[change.sheet - 1]?.pair[side] ?? null;
        const area = page === null ? null : this.#areaOn(side, change);
        if (page === null || !area) continue;
        // Stands before the check of the side: a selected insertion is marked on the original as
        // well, at the place where it would be. Its wider frame leaves the ordinary outline
        // visible inside.
        if (change.id === state.selected) {
          const quads = [quadFromRect(inflateRect(area, 6))];
          highlights.set(page, "selected", quads, { ...outlineOn(page), colour: LOOKS.selected });
        }
        if (!isSeenOn(side, change)) continue;
        const onPage = places.get(page);
        if (onPage) onPage.push(inflateRect(area, 2));
        else places.set(page, [inflateRect(area, 2)]);
      }
      for (const [page, areas] of places) {
        highlights.set(page, "changes", areas.map(quadFromRect), { ...outlineOn(page), colour: LOOKS[side] });
      }
    }
  }

  /** Pixels per unit of a page. */
  #zoomOf(side: SideName, page: PageIndex): number {
    const viewer = this.#viewers[side];
    // A page may have a zoom of its own; the viewer's stands in when the page has no view.
    return viewer.pageView(page)?.zoom ?? viewer.zoom;
  }

  /** The person picks all points anew. */
  clearPicks(): void {
    this.#setPicks({ old: [], new: [] });
  }

  #onPointer(side: SideName, { phase, button, buttons, page, pdf }: ViewerPointer): void {
    // Takes the main button alone, pressed on a page. A value of buttons above 1 means that
    // another button is held.
    if (phase !== "down" || button !== 0 || buttons > 1 || page === null || !pdf) return;
    if (!this.comparison.state?.picks) return;
    // Points join the queue in the order of the clicks, even when one page takes longer to load
    // than the next.
    this.#picking = this.#picking.then(async () => {
      const point = await this.#snapped(side, page, pdf);
      // Picking may have been ended while the point was looked up.
      if (!this.comparison.state?.picks) return;
      // A third point on a side starts that side anew and leaves the other side's points alone.
      const former = this.#picks[side].length < 2 ? this.#picks[side] : [];
      this.#setPicks({ ...this.#picks, [side]: [...former, { page, point }] });
      if (SIDES.every((one) => this.#picks[one].length === 2)) this.#lineUp();
    });
  }

  async #snapped(side: SideName, page: PageIndex, point: Point): Promise<Point> {
    const { backend } = this.comparison.parts.sides[side];
    this.#snappers[side] ??= pointSnapperOf(backend);
    const snapper = this.#snappers[side];
    // snap() gives its answer at once, so the page has to be loaded before it is asked.
    await snapper.preload(page);
    // The reach is the same on the screen at any zoom: 20 pixels are 10 units at zoom 2. With
    // nothing in reach, the point stays where it was clicked.
    return snapper.snap(page, point, SNAP_PIXELS / this.#zoomOf(side, page))?.point ?? point;
  }

  #setPicks(picks: { readonly [side in SideName]: readonly Pick[] }): void {
    this.#picks = picks;
    this.#markPicks();
    // Writing points into the state when picking is off would turn it on again.
    if (!this.comparison.state?.picks) return;
    const pointsOf = (side: SideName) => picks[side].map(({ point }) => point);
    changeCompare({ picks: { old: pointsOf("old"), new: pointsOf("new") } });
  }

  #markPicks(): void {
    const picks = this.#picks;
    for (const side of SIDES) {
      const { highlights } = this.#viewers[side];
      highlights.clear("picks");
      // The two points of a side may lie on different pages, and each page gets its own squares.
      const pages = new Set(picks[side].map(({ page }) => page));
      for (const page of pages) {
        // Half the side of a square: at zoom 2 it is 2 units, which makes a square 8 pixels wide.
        const reach = PICK_PIXELS / this.#zoomOf(side, page);
        const squares = picks[side]
          .filter((pick) => pick.page === page)
          .map(({ point: { x, y } }) => quadFromRect(inflateRect({ x1: x, y1: y, x2: x, y2: y }, reach)));
        highlights.set(page, "picks", squares, { colour: LOOKS.picked, mode: "fill" });
      }
    }
  }

  #lineUp(): void {
    // The cast holds because this is called only when both sides have two points.
    const pairOf = (side: SideName) => this.#picks[side] as readonly [Pick, Pick];
    const [from, to] = [pairOf("old"), pairOf("new")];
    const sheet = this.comparison.sheetOf("old", from[0].page);
    // Both points of the original must share a page, and both of the revision must lie on its
    // partner. A page that belongs to no sheet fails here, too.
    const isOnePair = from[1].page === from[0].page && to.every(({ page }) => page === sheet?.pair.new);
    const transform = lineUpTransform([from[0].point, from[1].point], [to[0].point, to[1].point]);
    if (!transform || !sheet || !isOnePair) {
      // Points that give no transform are reported first, even when the pages don't match either.
      showToast(transform ? "Pick the points on two sheets that are compared." : "Pick points further apart.", "error");
      this.clearPicks();
      return;
    }
    // The transform is handed over before the build starts, and ending the picking in the state
    // goes along with the change to the overlay.
    this.comparison.lineUp(sheet.sheet, transform);
    changeCompare({ picks: null, mode: "overlay", sheet: sheet.sheet });
    void this.comparison.build();
  }
}

/** Whether a change shows on a side: what was added isn't on the original. */
function isSeenOn(side: SideName, { kind, removed = 0, added = 0 }: CompareChange): boolean {
  // The caller has already passed over the side that lacks the sheet.
  if (kind === "sheet") return true;
  // Line work with 4 removed and 0 added is outlined on the original alone; with both above 0, on
  // both sides.
  if (kind === "drawing") return (side === "old" ? removed : added) > 0;
  // Replaced words show on both sides.
  return kind !== (side === "old" ? "inserted" : "deleted");
}

/** Snaps to points alone: any place along a line would tell nothing of how the sheets lie. */
function pointSnapperOf(backend: PdfDocument): PageSnapper {
  const snapper = pageSnapperOf({ backend, oc: shownLayers(backend) });
  snapper.setModes(SNAP_MODES.Points);
  return snapper;
}

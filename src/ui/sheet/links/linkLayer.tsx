/*
 * Draws link outlines and sound buttons as plain elements over the viewer's pages. The viewer
 * mounts, updates and unmounts pages, and the layer keeps each mounted page's element and last
 * view, so it can redraw at any time without being handed the view again. What to outline is asked
 * of `ShownLinks` on each draw; the mount callback lets the owner start loading a page's links and
 * call `refresh` once they are there. Outlines are built anew each time, while sound buttons are
 * kept and reused.
 */
import "./links.css";
import { playSoundClip } from "@app/commands/pages/media/documentMedia";
import type { MediaSound } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Icon } from "@app/widgets/Icon";
import type { PageView, Rect } from "@quorvel/core/geometry/geometry";
import { pageToView, pageToViewMatrix } from "@quorvel/core/geometry/page";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectCentre, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { LinkRecord } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { ViewerLayer } from "@quorvel/viewer/viewer/pdf-viewer/layer";
import { createRoot } from "react-dom/client";
import { attempt } from "../../menus/attempt";

/**
 * The element stays the same for as long as the page is mounted; the view is replaced when it
 * changes.
 */
interface MountedPage {
  readonly element: HTMLElement;
  view: PageView;
}

/** What the layer shows. */
export interface ShownLinks {
  onPage(page: PageIndex): readonly LinkRecord[];
  /**
   * Read again on each draw, so a getter that follows the pointer works here.
   */
  readonly hotId: string | null;
}

/** Outlines the links of the pages, and marks their sounds. The pointer finds links by itself. */
export class LinkLayer implements ViewerLayer {
  readonly id = "quorvel-links";
  readonly zIndex = 30;
  readonly #pages = new Map<PageIndex, MountedPage>();

  constructor(
    private readonly links: ShownLinks,
    private readonly onMount: (page: PageIndex) => void,
  ) {}

  mount(page: PageIndex, container: HTMLElement, view: PageView): void {
    // Mounting a page twice would otherwise leave the first element behind, with nothing pointing
    // to it any more.
    this.unmount(page);
    const element = document.createElement("div");
    element.className = "link-layer";
    element.style.zIndex = `${this.zIndex}`;
    container.append(element);
    // Must come before the two calls below, because `refresh` draws only pages that are in the
    // map. The first drawing uses the links known so far; those still loading need another
    // `refresh`.
    this.#pages.set(page, { element, view });
    this.onMount(page);
    this.refresh(page);
  }

  update(page: PageIndex, view: PageView): void {
    const mounted = this.#pages.get(page);
    // An unchanged view keeps the elements as they are. A page that isn't mounted is ignored.
    if (!mounted || isSameView(mounted.view, view)) return;
    mounted.view = view;
    this.refresh(page);
  }

  unmount(page: PageIndex): void {
    this.#pages.get(page)?.element.remove();
    this.#pages.delete(page);
  }

  /** Draws one page anew, or all. */
  refresh(page?: PageIndex): void {
    // A page that isn't mounted is passed over, so an answer that arrives after its page has gone
    // does no harm.
    for (const [index, { element, view }] of this.#pages) {
      if (page === undefined || page === index)
        element.replaceChildren(...this.#areas(index, view), ...sounds(index, view));
    }
  }

  #areas(page: PageIndex, view: PageView): HTMLElement[] {
    const { showLinks } = viewerStore.get().settings;
    const { hotId } = this.links;
    // Links among the markups are drawn in any case; those of the file only if the setting is on
    // or the pointer is on them.
    const drawn = this.links.onPage(page).filter(({ id, source }) => source === "markup" || showLinks || id === hotId);
    // A link with quads gets one area for each, as when its text runs over two lines; one without
    // quads, or with an empty list, gets its rectangle. All areas of the hot link are marked.
    return drawn.flatMap(({ id, source, rect, quads }) =>
      (quads?.length ? quads.map(rectFromQuad) : [rect]).map((area) => {
        const element = document.createElement("div");
        element.className = `link-area ${source}${id === hotId ? " hot" : ""}`;
        placeOver(element, view, area);
        return element;
      }),
    );
  }
}

function isSameView(a: PageView, b: PageView): boolean {
  return a.zoom === b.zoom && a.rotation === b.rotation && a.box.every((edge, index) => edge === b.box[index]);
}

function placeOver({ style }: HTMLElement, view: PageView, area: Rect): void {
  // Transforming first brings zoom and rotation into the numbers; taking off the offset makes them
  // relative to the page's element. Edges at 140 and 200 with an offset of 100 give a left of 40
  // and a width of 60.
  const shown = transformRect(pageToViewMatrix(view), area);
  style.left = `${shown.x1 - view.offsetX}px`;
  style.top = `${shown.y1 - view.offsetY}px`;
  style.width = `${rectWidth(shown)}px`;
  style.height = `${rectHeight(shown)}px`;
}

/**
 * In CSS pixels, whatever the zoom; half of it is taken off to centre the marker on its sound.
 */
const MARKER_SIZE = 22;

/** They keep the focus while the page is drawn anew. */
const markers = new WeakMap<MediaSound, HTMLButtonElement>();

function sounds(page: PageIndex, view: PageView): HTMLElement[] {
  return viewerStore.get().media.sounds.flatMap((sound) => {
    if (sound.page !== page) return [];
    // Buttons are kept by the identity of the sound object: the same object gets its old button
    // back, a new one gets a new button. Being weak, the map doesn't keep sounds that are
    // otherwise gone.
    const marker = markers.get(sound) ?? soundMarker(sound);
    markers.set(sound, marker);
    const centre = pageToView(view, rectCentre(sound.rect));
    // Set on each draw, as a reused button still has its old place. A centre at 150 with an offset
    // of 100 gives 150 - 100 - 11 = 39.
    marker.style.left = `${centre.x - view.offsetX - MARKER_SIZE / 2}px`;
    marker.style.top = `${centre.y - view.offsetY - MARKER_SIZE / 2}px`;
    return [marker];
  });
}

/**
 * The button is a plain element with its own listeners, so it can be moved and reused without
 * React.
 */
function soundMarker({ index, name }: MediaSound): HTMLButtonElement {
  const marker = document.createElement("button");
  marker.type = "button";
  marker.className = "sound-marker";
  marker.dataset.sound = `${index}`;
  marker.title = `Play ${name}`;
  marker.ariaLabel = marker.title;
  marker.addEventListener("pointerdown", (event) => event.stopPropagation()); // the sheet isn't meant
  marker.addEventListener("click", () => attempt("Playing the sound", () => playSoundClip(index)));
  // React renders only the icon inside the button.
  createRoot(marker).render(<Icon name="sound" size={14} />);
  return marker;
}

import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type {
  DrawingListOptions,
  markupDrawingList,
} from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { fontLoadsAsked } from "../../painting/textMeasurer";

/** For the zoom before, too: a user who zooms often comes back. */
const KEPT_ZOOMS = 2;

interface KeptList {
  readonly shown: Required<DrawingListOptions>;
  readonly items: readonly DrawingItem[];
}

/** Remembers what markups look like. A markup that changes is a new object, so that nothing here goes stale. */
export class DrawingLists {
  #kept = new WeakMap<Annotation, readonly KeptList[]>();
  builds = 0;
  reused = 0;

  /** `onStandIn` is told of lists that were measured with a font that stands in for one still to be loaded. */
  constructor(
    private readonly draw: typeof markupDrawingList,
    private readonly onStandIn: () => void = () => {},
  ) {}

  /** What a markup looks like on a page that is shown so. */
  of(markup: Annotation, shown: Required<DrawingListOptions>): readonly DrawingItem[] {
    const kept = this.#kept.get(markup) ?? [];
    const known = kept.find(
      (list) => list.shown.unitsPerPixel === shown.unitsPerPixel && list.shown.viewRotation === shown.viewRotation,
    );
    if (known) {
      this.reused++;
      return known.items;
    }
    const loadsAsked = fontLoadsAsked();
    const items = this.draw(markup, shown);
    this.builds++;
    if (fontLoadsAsked() === loadsAsked) this.#kept.set(markup, [{ shown, items }, ...kept].slice(0, KEPT_ZOOMS));
    else this.onStandIn();
    return items;
  }

  clear(): void {
    this.#kept = new WeakMap();
  }
}

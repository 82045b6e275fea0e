import type { DrawingItem, markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { fontLoadsAsked } from "../../painting";

/** For the zoom before, too: a user who zooms often comes back. */
const KEPT_ZOOMS = 2;

interface KeptList {
  readonly unitsPerPixel: number;
  readonly items: readonly DrawingItem[];
}

/** Remembers what markups look like. A markup that changes is a new object, so that nothing here goes stale. */
export class DrawingLists {
  #kept = new WeakMap<Annotation, readonly KeptList[]>();
  builds = 0;
  reused = 0;

  constructor(private readonly draw: typeof markupDrawingList) {}

  of(markup: Annotation, unitsPerPixel: number): readonly DrawingItem[] {
    const kept = this.#kept.get(markup) ?? [];
    const known = kept.find((list) => list.unitsPerPixel === unitsPerPixel);
    if (known) {
      this.reused++;
      return known.items;
    }
    const loadsAsked = fontLoadsAsked();
    const items = this.draw(markup, { unitsPerPixel });
    this.builds++;
    // One measured with a font that stands in for another is made again next time.
    if (fontLoadsAsked() === loadsAsked) {
      this.#kept.set(markup, [{ unitsPerPixel, items }, ...kept].slice(0, KEPT_ZOOMS));
    }
    return items;
  }

  clear(): void {
    this.#kept = new WeakMap();
  }
}

/*
 * Makes points that carry their map position as text, and renews that text when they move. The
 * position is written both as the markup's contents and as the label in its count style. The tool
 * checks for a map at the press and again before adding, while movedPoints works on store changes
 * and returns updated markups without storing them.
 */
import { isGroundPoint } from "@app/adapter/markups/rows/markupKind";
import { showToast } from "@app/state/app-store/toasts";
import { countStyleOf } from "@quorvel/annotations/model/data-records/countStyle";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { CountTool } from "@quorvel/tools/drawing/placement/iconTools";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { formatPosition, geoStore, readingAt } from "../geoStore";

/** Latitude and longitude of a point; null where the page is no map. */
function positionTextAt(page: PageIndex, { x, y }: Point): string | null {
  const position = readingAt(page, x, y);
  if (!position || !Number.isFinite(position.lat) || !Number.isFinite(position.lon)) return null;
  return formatPosition(position);
}

const NO_POSITION = "No map here";
/** "50.500000N 1.500000E", `50°30'00.0"N 1°30'00.0"E` */
const POSITION = /^\d[^A-Z]*[NS] \d[^A-Z]*[EW]$/;

/** The points that somebody has moved or copied, with the position of their new place. What people wrote on them stays. */
export function movedPoints({ added, modified }: Pick<StoreChange, "added" | "modified">): Annotation[] {
  if (geoStore.get().regions.size === 0) return []; // the maps may not be read yet
  // A change of colour or text alone leaves page and rectangle as they were, and so doesn't count
  // as a move.
  const moved = modified.filter(
    ({ before, after }) => before.page !== after.page || !rectsEqual(before.rect, after.rect),
  );
  return [...added, ...moved.map(({ after }) => after)].flatMap((markup) => {
    if (markup.type !== "text" || !isGroundPoint(markup)) return [];
    // A point dragged off the map gets the placeholder, which is recognised later, so dragging it
    // back gives it a position again.
    const position = positionTextAt(markup.page, markup.position) ?? NO_POSITION;
    // "51.500000N 0.000000E" is replaced, whereas "Borehole 3" stays. Label and contents are
    // tested separately, so words typed in the contents survive a renewed label.
    const renewed = (text: string) => (text === NO_POSITION || POSITION.test(text) ? position : text);
    const style = countStyleOf(markup);
    const label = renewed(style.label);
    // The label alone decides whether there is an update: a label that is unchanged, or was typed
    // by hand, leaves the whole markup alone.
    if (label === style.label) return [];
    const data = { ...markup.data, [TAKEOFF_KEYS.countStyle]: { ...style, label } };
    return [updateAnnotation(markup, { contents: renewed(markup.contents), data })];
  });
}

function tellNoMap(): void {
  showToast("There is no map here, so a point has no position.", "error");
}

/** Marks a point on a map with its position. */
export class GeoPointTool extends CountTool {
  constructor() {
    super({ name: "geoPoint", group: "Quorvel point", snap: true });
  }

  protected override startPress(pointer: ViewerPointer): void {
    const { page, pdf } = pointer;
    if (page === null || !pdf) return;
    // Tests the place under the pointer, so that a press off the map never starts a point.
    if (positionTextAt(page, pdf) !== null) super.startPress(pointer);
    else tellNoMap();
  }

  protected override beforeAdd(markup: Annotation): Annotation | null {
    if (markup.type !== "text") return super.beforeAdd(markup);
    // Uses the markup's final position, which snapping may have moved away from the pressed one
    // that startPress tested.
    const text = positionTextAt(markup.page, markup.position);
    if (text === null) {
      tellNoMap(); // it has snapped to the edge
      return null;
    }
    const countStyle = { shape: "cross", size: 16, label: text, numbered: false };
    const data = { ...markup.data, [TAKEOFF_KEYS.countStyle]: countStyle };
    // The text goes in before the inherited step, which thus receives the finished point.
    return super.beforeAdd(updateAnnotation(markup, { contents: text, subject: "Point", data }));
  }
}

import type { PageRotation, Rect } from "@quorvel/core/geometry";
import { countMarkerDrawing } from "../../drawing/count-markers/countMarkerDrawing";
import { countStyleOf, isCountMarker, notePosition } from "../../drawing/count-markers/countStyle";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import type { DisplayedLook, DrawingItem } from "../../drawing/drawing-lists/types";
import type { Annotation } from "../../model/markupRecord";
import { captionShown, isMeasured } from "../labels/captions";
import { hideMeasureCaption } from "../labels/movedLabels";
import { applyLabelFit } from "../labels/placement";
import { measureOverlayItems } from "./measureOverlay";

/** The page that a markup is written for. */
export interface SavedPage {
  readonly bounds: Rect | null;
  readonly rotation: PageRotation;
}

/**
 * The markup with the look that it has on the screen at full size, for programs that know nothing of measuring: with its
 * label, its radius, its cut-outs or its count symbol. Each label keeps clear of its own markup alone, so that a look
 * stays right when the markups round it change. The number is that of a count marker.
 */
export function withSavedLook(markup: Annotation, page: SavedPage, number?: number): Annotation & DisplayedLook {
  if (isCountMarker(markup)) {
    const { colour, opacity } = markup;
    // Other programs keep notes upright by themselves.
    const items = countMarkerDrawing(
      notePosition(markup),
      colour,
      countStyleOf(markup),
      1,
      opacity,
      number,
      page.bounds,
    );
    return { ...markup, displayItems: withoutHalos(items) };
  }
  if (!isMeasured(markup) || !showsLabel(markup)) return markup;
  const { bounds, rotation: viewRotation } = page;
  // Whether it shows at all is not for its look to say.
  const visible = { ...markup, flags: { ...markup.flags, hidden: false, invisible: false, noView: false } };
  const view = { unitsPerPixel: 1, viewRotation, bounds, labelCache: null, keepLabels: new Set([markup.id]) };
  const { ops, labels } = measureOverlayItems([visible], view);
  const [drawn] = applyLabelFit([hideMeasureCaption(visible) ?? visible], labels);
  return { ...markup, displayItems: [...markupDrawingList(drawn, { viewRotation }), ...withoutHalos(ops)] };
}

/**
 * What such a look depends on beside the markup itself: the number of a count marker, 0 where it shows none, or the
 * rotation of the page for which the label stands upright. Undefined for other markups.
 */
export function shownBeside(markup: Annotation, { rotation }: SavedPage, number?: number): number | undefined {
  if (isCountMarker(markup)) return countStyleOf(markup).numbered ? number : 0;
  return showsLabel(markup) ? rotation : undefined;
}

function showsLabel(markup: Annotation): boolean {
  return markup.type === "line" ? captionShown(markup) : isMeasured(markup) && markup.measure?.showCaption !== false;
}

/** Other programs would find and copy the text of every white copy too. */
function withoutHalos(items: readonly DrawingItem[]): DrawingItem[] {
  return items.filter((item, index) => {
    const next = items[index + 1];
    return !(item.kind === "text" && next?.kind === "text" && next.text === item.text);
  });
}

import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { withBuiltInWidths } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { isMeasured } from "../../drawing/captions/labelText";
import { countMarkerDrawing } from "../../drawing/count-markers/countMarkerDrawing";
import type { DisplayedLook, DrawingItem } from "../../drawing/drawing-lists/drawingList";
import { markupDrawingList } from "../../drawing/drawing-lists/markupDrawingList";
import { ICON_SIZE } from "../../drawing/text-and-legends/textNote";
import { countStyleOf, isCountMarker, notePosition } from "../../model/data-records/countStyle";
import { type Annotation, isShownMarkup, type NoteMarkup } from "../../model/markupRecord";
import { hideMeasureCaption, labelDrawingItems } from "../labels/movedLabels";
import { newLabelCache } from "../labels/placement/cache";
import type { PlacedLabel } from "../labels/placement/labelRequest";
import { applyLabelFit } from "../labels/placement/lineFit";
import { SHEET_LABEL_SIZES } from "../labels/placement/sizes";
import { measureLabels } from "./measureOverlay";
import { cutoutItems, radiusItems } from "./overlayItems";

/**
 * Other programs scale what is saved with the page, so it has the sizes that it has on the screen while the whole sheet
 * shows: that many pixels then lie along its long side.
 */
const SHEET_PIXELS = 1191;
/** The next save places only those labels anew whose surroundings have changed. */
const labelCache = newLabelCache();

/** The page that markups are written for, with the places of their labels. */
export interface SavedPage {
  readonly bounds: Rect | null;
  readonly rotation: PageRotation;
  /** Points per page unit. */
  readonly userUnit: number;
  /** Page units per screen pixel. */
  readonly unit: number;
  readonly labels: ReadonlyMap<string, PlacedLabel>;
}

/** The obstacles are lines of text, which labels keep clear of; the user unit is how many points a page unit has. */
export function savedPage(
  markups: readonly Annotation[],
  bounds: Rect | null,
  rotation: PageRotation,
  obstacles: readonly Rect[] = [],
  userUnit = 1,
): SavedPage {
  const unit = sheetUnit(bounds, userUnit);
  const view = { ...SHEET_LABEL_SIZES, unitsPerPixel: unit, viewRotation: rotation, bounds, obstacles, labelCache };
  // A hidden markup is in nobody's way, but has its label ready for when it shows.
  const hidden = markups.filter((markup) => !isShownMarkup(markup) && isMeasured(markup));
  const together = [markups, ...hidden.map((markup) => [unhidden(markup)])];
  const labels = withBuiltInWidths(() => together.flatMap((list) => measureLabels(list, view)));
  return { bounds, rotation, userUnit, unit, labels: new Map(labels.map((label) => [label.id, label])) };
}

/** At least a point per pixel: small sheets are looked at in their own size. */
function sheetUnit(bounds: Rect | null, userUnit: number): number {
  const longSide = bounds ? Math.max(rectWidth(bounds), rectHeight(bounds)) * userUnit : 0;
  return Math.max(1, roundTo(longSide / SHEET_PIXELS, 2)) / userUnit;
}

/**
 * The markup with the look that it has on the screen, for programs that know nothing of measuring: with its label, its
 * radius, its cut-outs or its count symbol. The number is that of a count marker.
 */
export function withSavedLook(markup: Annotation, page: SavedPage, number?: number): Annotation & DisplayedLook {
  if (isCountMarker(markup)) {
    const { colour, opacity } = markup;
    const items = countMarkerDrawing(
      notePosition(markup),
      colour,
      countStyleOf(markup),
      page.unit,
      opacity,
      number,
      page.bounds,
      page.rotation,
    );
    return { ...markup, displayItems: withoutHaloCopies(items) };
  }
  if (markup.type === "text" && page.userUnit !== 1) return noteInPoints(markup, 1 / page.userUnit);
  if (!isMeasured(markup)) return markup;
  const label = shownLabel(markup, page);
  const labels = label ? [label] : [];
  const visible = unhidden(markup);
  const [drawn] = applyLabelFit([hideMeasureCaption(visible) ?? visible], labels);
  const displayItems = [
    ...markupDrawingList(drawn, { viewRotation: page.rotation }),
    ...cutoutItems(visible, page.unit),
    ...radiusItems(visible, page.unit),
    ...withoutHaloCopies(labelDrawingItems(labels, page.unit)),
  ];
  return { ...markup, displayItems };
}

/** A note whose icon is as large on paper as on any other page. */
function noteInPoints(note: NoteMarkup, unitsPerPoint: number): NoteMarkup & DisplayedLook {
  const { x1, y2 } = note.rect;
  const size = ICON_SIZE * unitsPerPoint;
  return {
    ...note,
    rect: { x1, y1: y2 - size, x2: x1 + size, y2 },
    displayItems: markupDrawingList(note, { unitsPerPixel: unitsPerPoint }),
  };
}

/**
 * What such a look depends on beside the markup itself: the number of a count marker, 0 where it shows none, with the
 * rotation and the unit of a page that has them; this unit for a note; or the rotation of the page for which a label stands
 * upright, which of its places its neighbours left it, and its size. Undefined for other markups.
 */
export function shownBeside(markup: Annotation, page: SavedPage, number?: number): number | number[] | undefined {
  if (isCountMarker(markup)) {
    const shown = countStyleOf(markup).numbered ? number : 0;
    return page.rotation === 0 && page.userUnit === 1 ? shown : [shown ?? 0, page.rotation, page.userUnit];
  }
  if (markup.type === "text") return page.userUnit === 1 ? undefined : page.userUnit;
  const label = shownLabel(markup, page);
  return label && [page.rotation, label.rank ?? -1, roundTo(label.fontSize, 1)];
}

/** Another program may have turned it off. */
function shownLabel(markup: Annotation, { labels }: SavedPage): PlacedLabel | undefined {
  const caption = markup.type === "line" ? markup.caption : null;
  const isOn = caption ? caption.show : markup.measure?.showCaption !== false;
  return isOn ? labels.get(markup.id) : undefined;
}

/** Whether it shows at all is not for its look to say. */
function unhidden(markup: Annotation): Annotation {
  return { ...markup, flags: { ...markup.flags, hidden: false, invisible: false, noView: false } };
}

/** Other programs would find and copy the white copies of a text too. */
function withoutHaloCopies(items: readonly DrawingItem[]): DrawingItem[] {
  return items.filter((item) => item.kind !== "text" || !item.isHaloCopy);
}

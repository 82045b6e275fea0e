/*
 * Draws a count marker as a list of items: the symbol twice, first as a wide halo and then in its
 * colour, followed by its label with a halo of its own. Sizes are reckoned in screen pixels and
 * multiplied by the page units per pixel where they become geometry. The label is laid out in the
 * directions the reader sees and its box is turned back to the page afterwards, so that "right of
 * the symbol" holds at every view rotation.
 */
import { isTransparent, WHITE } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import {
  type CountStyle,
  cleanCountPageSize,
  cleanCountRotation,
  cleanCountScale,
} from "../../model/data-records/countStyle";
import { countLabelWidth } from "../captions/labelSizes";
import type { DrawingItem, PathItem } from "../drawing-lists/drawingList";
import { asShown, rectAsShown, uprightBox } from "../shownDirections";
import { haloText, labelTextItem } from "./haloText";
import { countSymbolPath, rotateSymbolPath } from "./symbols";

export const COUNT_DEFAULT_COLOUR: Colour = Object.freeze({ r: 208, g: 49, b: 45, a: 1 });
const COUNT_HALO_COLOUR = WHITE;
/** Screen pixels on each side of the symbol's stroke. */
export const COUNT_HALO_WIDTH = 2.5;

const FILL_ALPHA = 0.28;
/** Screen pixels between the symbol and its label. */
const LABEL_GAP = 3;
/** Screen pixels between a label and the bounds. */
const BOUNDS_MARGIN = 2;
/** Half the label's height, in font sizes. */
const LABEL_HALF_HEIGHT = 0.65;

/** One marker with its label, upright for the reader. The bounds are those of the visible area: the label stays inside them. */
export function countMarkerDrawing(
  position: Point,
  markupColour: Colour,
  style: CountStyle,
  unitsPerPixel: number,
  opacity = 1,
  number?: number,
  bounds?: Rect | null,
  viewRotation: PageRotation = 0,
): DrawingItem[] {
  // The colour's own alpha is dropped, as the opacity is handed to the items separately.
  const colour = isTransparent(markupColour) ? COUNT_DEFAULT_COLOUR : { ...markupColour, a: 1 };
  const size = markerPixels(style, unitsPerPixel);
  const halfSize = (size / 2) * unitsPerPixel;
  const symbol = symbolItems(position, colour, style, size, unitsPerPixel, opacity, viewRotation);
  // Only empty parts are left out, so the number 0 is still written. Number 3 with the label
  // "Door" gives "3 Door".
  const text = [style.numbered ? (number ?? "") : "", style.label].filter((part) => part !== "").join(" ");
  if (!text) return symbol;
  // At least 10 pixels: a symbol of 20 gets 16, one of 12 gets 10 rather than 9.6.
  const fontSize = Math.max(10, size * 0.8) * unitsPerPixel;
  const width = countLabelWidth(text, fontSize) + 0.4 * fontSize;
  const shownBounds = bounds && rectAsShown(bounds, viewRotation);
  const shownAt = asShown(position, viewRotation);
  const shownBox = labelBox(shownAt, halfSize, width, LABEL_HALF_HEIGHT * fontSize, unitsPerPixel, shownBounds);
  const look = { size: fontSize, colour, align: "left", opacity, rotation: viewRotation } as const;
  const label = labelTextItem({ text, box: uprightBox(shownBox, viewRotation), ...look });
  return [...symbol, ...haloText(label, unitsPerPixel)];
}

/** The symbol's size on the screen. */
export function markerPixels({ size, pageSize, scale }: CountStyle, unitsPerPixel: number): number {
  // A page size makes the marker grow with the zoom: 30 units at 0.5 units per pixel are 60
  // pixels. Without one, or without a usable zoom, the style's size in pixels counts.
  const onPage = unitsPerPixel > 0 ? cleanCountPageSize(pageSize) : null;
  return (onPage === null ? size : onPage / unitsPerPixel) * (cleanCountScale(scale) ?? 1);
}

function symbolItems(
  position: Point,
  colour: Colour,
  { shape, rotation }: CountStyle,
  size: number,
  unitsPerPixel: number,
  opacity: number,
  viewRotation: PageRotation,
): PathItem[] {
  const upright = countSymbolPath(shape, position, (size / 2) * unitsPerPixel);
  // The view's rotation is added so that the symbol, like its label, stands upright for the
  // reader.
  const turn = (cleanCountRotation(rotation) ?? 0) + viewRotation;
  const path = turn === 0 ? upright : rotateSymbolPath(upright, position, turn);
  const isOpen = shape === "check" || shape === "cross";
  // A closed symbol of 24 pixels gets a stroke of 3, an open one 4, as it has no fill to help it
  // show.
  const width = (isOpen ? Math.max(2.25, size / 6) : Math.max(1.5, size / 8)) * unitsPerPixel;
  const stroked = (strokeColour: Colour, strokeWidth: number, fill: Colour | null): PathItem => ({
    kind: "path",
    path,
    fill,
    fillRule: "nonzero",
    stroke: { colour: strokeColour, width: strokeWidth, dashes: null, cap: "round", join: "round" },
    opacity,
    blend: "normal",
  });
  // The halo must come first, or it would cover the symbol. A stroke lies half on each side of its
  // path, hence twice the halo's width.
  return [
    stroked(COUNT_HALO_COLOUR, width + 2 * COUNT_HALO_WIDTH * unitsPerPixel, null),
    stroked(colour, width, isOpen ? null : { ...colour, a: FILL_ALPHA }),
  ];
}

/** Right of the symbol, or left of it where the right side would leave the bounds. */
function labelBox(
  { x, y }: Point,
  halfSize: number,
  width: number,
  halfHeight: number,
  unitsPerPixel: number,
  bounds?: Rect | null,
): Rect {
  const reach = halfSize + LABEL_GAP * unitsPerPixel;
  let left = x + reach;
  let middle = y;
  if (bounds) {
    const margin = BOUNDS_MARGIN * unitsPerPixel;
    const mirrored = x - reach - width;
    // With bounds from 0 to 200, a symbol at 180, a reach of 13 and a width of 40, the label would
    // end at 233, so it goes to 127. It changes sides only if it fits there.
    if (left + width + margin > bounds.x2 && mirrored >= bounds.x1 + margin) left = mirrored;
    // Where neither side has room the label is pushed inside, even over the symbol.
    left = pushInto(left, bounds.x1 + margin, bounds.x2 - width - margin);
    middle = pushInto(y, bounds.y1 + halfHeight + margin, bounds.y2 - halfHeight - margin);
  }
  return rectFromCoords(left, middle - halfHeight, left + width, middle + halfHeight);
}

/** In an empty range the lower end wins. */
function pushInto(value: number, low: number, high: number): number {
  // The order matters: for a label wider than the bounds the high end falls below the low one, and
  // the outer max keeps the label's beginning visible.
  return Math.max(low, Math.min(value, high));
}

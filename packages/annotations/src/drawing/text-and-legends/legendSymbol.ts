/*
 * Draws the small sample that stands in a legend row: a line with its endings, a filled or hatched
 * area, a count mark, or a grey stroke where there is no symbol. The cell is worked out in the
 * table's coordinates, y downwards, and the caller's placement function turns the points into page
 * points. The results are appended to the caller's list. Stroke widths are capped so that heavy
 * markups still fit the cell.
 */
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { subtractPoints } from "@quorvel/core/geometry/point";
import { lineEndingPath, normaliseLineEnding } from "../../geometry/paths/lineEndings";
import { lineTo, moveTo, pathFromPoints } from "../../geometry/paths/path";
import type { LegendSymbol } from "../../model/data-records/legendTable";
import { circlePath, colourFromHex, MID_GREY } from "../borderStyles";
import type { DrawingItem, PathItem, StrokeStyle } from "../drawing-lists/drawingList";
import { pathItem, present } from "../drawing-lists/shapes";

/** Maps a table's coordinates, whose y runs downwards, to the page. */
export type TablePlacement = (x: number, y: number) => Point;

type SymbolOf<K extends LegendSymbol["kind"]> = Extract<LegendSymbol, { readonly kind: K }>;

/** A cell's middle line, on which its symbol lies. */
interface SymbolCell {
  readonly place: TablePlacement;
  readonly left: number;
  readonly right: number;
  readonly middle: number;
  readonly opacity: number;
}

const MAX_LINE_WIDTH = 2.5;
/** Endings grow with their stroke: wider ones would fill the cell. */
const MAX_ENDING_WIDTH = 0.9;
const MAX_OUTLINE_WIDTH = 2;
/**
 * Half of the height: the patch is 9 high and leaves 3 above and below in a row of 15.
 */
const HALF_AREA_HEIGHT = 4.5;
const COUNT_RADIUS = 4;
/** Fine enough to be told from a fill. */
const SMALL_HATCH = { spacing: 3, width: 0.6 } as const;

/** Adds what a legend row shows in the cell at x and y. */
export function legendSymbolDrawing(
  items: DrawingItem[],
  symbol: LegendSymbol,
  place: TablePlacement,
  x: number,
  y: number,
  width: number,
  height: number,
  opacity: number,
): void {
  const cell = { place, left: x, right: x + width, middle: y + height / 2, opacity };
  items.push(...present(symbolItems(symbol, cell)));
}

function symbolItems(symbol: LegendSymbol, cell: SymbolCell): (PathItem | null)[] {
  switch (symbol.kind) {
    case "line":
      return lineItems(symbol, cell);
    case "area":
      return areaItems(symbol, cell);
    case "count":
      return [countItem(symbol, cell)];
    case "none":
      return [pathItem(cell, pathFromPoints(middleLine(cell, 12), false), null, flatStroke(MID_GREY, 1))];
  }
}

export function flatStroke(colour: Colour, width: number, dashes: readonly number[] | null = null): StrokeStyle {
  return { colour, width, dashes, cap: "butt", join: "miter" };
}

function middleLine({ place, left, right, middle }: SymbolCell, margin: number): [Point, Point] {
  return [place(left + margin, middle), place(right - margin, middle)];
}

/** The dashes of a line that is drawn thinner than the markups are. */
function scaledDashes({ dashes, width }: SymbolOf<"line" | "area">, drawnWidth: number): number[] | null {
  // A width of 10 drawn at 2.5 turns dashes [8, 2] into [2, 1]: the second would be 0.5, but no
  // length goes below 1. An empty list becomes null, a solid line.
  return dashes.length > 0 ? dashes.map((length) => Math.max(1, (length * drawnWidth) / width)) : null;
}

function lineItems(symbol: SymbolOf<"line">, cell: SymbolCell): (PathItem | null)[] {
  const [start, end] = middleLine(cell, 8);
  const colour = colourFromHex(symbol.colour);
  const width = Math.min(symbol.width, MAX_LINE_WIDTH);
  // The direction is taken from the other end to this one, so the ending points outwards. It is
  // drawn solid even on a dashed line, and its size follows the width capped at 0.9 while its
  // stroke may be up to 2.5 wide.
  const ending = (name: string, at: Point, other: Point) => {
    const direction = subtractPoints(at, other);
    const shape = lineEndingPath(normaliseLineEnding(name), at, direction, Math.min(width, MAX_ENDING_WIDTH));
    return pathItem(cell, shape.path, shape.filled ? colour : null, flatStroke(colour, width));
  };
  return [
    pathItem(cell, pathFromPoints([start, end], false), null, flatStroke(colour, width, scaledDashes(symbol, width))),
    ending(symbol.start, start, end),
    ending(symbol.end, end, start),
  ];
}

function areaItems(symbol: SymbolOf<"area">, cell: SymbolCell): (PathItem | null)[] {
  const { place, middle, opacity } = cell;
  const [left, right] = [cell.left + 7, cell.right - 7];
  const [top, bottom] = [middle - HALF_AREA_HEIGHT, middle + HALF_AREA_HEIGHT];
  const path = pathFromPoints([place(left, top), place(right, top), place(right, bottom), place(left, bottom)], true);
  const fill = symbol.fill ? colourFromHex(symbol.fill) : null;
  const width = Math.min(symbol.width, MAX_OUTLINE_WIDTH);
  const outline = flatStroke(colourFromHex(symbol.colour), width, scaledDashes(symbol, width));
  // The difference of two placed points cancels the table's position and leaves its turn. An
  // unturned table gives (1, 1) and so 45 degrees; one turned by 90 gives 135.
  const { x, y } = subtractPoints(place(1, -1), place(0, 0));
  const angle = radToDeg(Math.atan2(y, x)); // upwards to the right, as the table is read
  // A hatch needs a fill, whose colour it takes over; the solid fill is then left out.
  const hatch = fill && symbol.hatch ? { pattern: symbol.hatch, colour: fill, angle, ...SMALL_HATCH } : null;
  // The symbol's own opacity thins the fill but not the outline: 0.8 for the table and 0.5 for the
  // symbol give 0.4 and 0.8.
  const filled = pathItem({ opacity: opacity * symbol.opacity }, path, hatch ? null : fill, null, "normal", hatch);
  return [filled, pathItem(cell, path, null, outline)];
}

function countItem({ colour: hex, shape }: SymbolOf<"count">, cell: SymbolCell): PathItem | null {
  const colour = colourFromHex(hex);
  const stroke: StrokeStyle = { colour, width: 1.2, dashes: null, cap: "round", join: "round" };
  const thick: StrokeStyle = { ...stroke, width: 1.8 };
  const centre = (cell.left + cell.right) / 2;
  // Offsets from the cell's centre, so a negative y lies above it.
  const at = (x: number, y: number) => cell.place(centre + x, cell.middle + y);
  const closed = (...points: Point[]) => pathItem(cell, pathFromPoints(points, true), colour, stroke);
  const r = COUNT_RADIUS;
  switch (shape) {
    case "square":
      return closed(at(-r, -r), at(r, -r), at(r, r), at(-r, r));
    case "diamond":
      return closed(at(0, -5), at(5, 0), at(0, 5), at(-5, 0));
    case "triangle":
      return closed(at(0, -4.5), at(5, 4), at(-5, 4));
    case "check":
      return pathItem(cell, pathFromPoints([at(-4, 0), at(-1, 3), at(4, -4)], false), null, thick);
    case "cross": {
      const diagonals = [moveTo(at(-r, -r)), lineTo(at(r, r)), moveTo(at(-r, r)), lineTo(at(r, -r))];
      return pathItem(cell, diagonals, null, thick);
    }
    // Takes the circle and any shape without a case above, so that a row with an unknown shape
    // still gets a mark.
    default: {
      const { x, y } = at(0, 0);
      return pathItem(cell, circlePath(x, y, r), colour, stroke);
    }
  }
}

/*
 * Lays a legend out as a table and returns it as drawing items: backgrounds, grid, symbols, cell
 * texts and an outer frame. One layout supplies the column and row measures to the grid, the
 * symbols and the texts, which keeps them in line with each other. Points are reckoned from the
 * table's top left corner with y downwards, and the placement function turns them to the page. A
 * scale other than 1 is applied last, to the finished items.
 */
import { WHITE } from "@quorvel/core/geometry/colour";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPoints, rotatePoint } from "@quorvel/core/geometry/point";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { boxCorners } from "../../geometry/paths/clouds";
import { lineTo, mapPath, moveTo, pathFromPoints } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";
import { type LegendTableLayout, legendTableLayout } from "../../model/data-records/legendLayout";
import type { LegendTable } from "../../model/data-records/legendTable";
import type { MarkupFont } from "../../model/markupRecord";
import { INK_BLACK, MID_GREY, PANEL_GREY } from "../borderStyles";
import type { DrawingItem, TextItem } from "../drawing-lists/drawingList";
import { pathItem, present } from "../drawing-lists/shapes";
import { flatStroke, legendSymbolDrawing, type TablePlacement } from "./legendSymbol";

const LEGEND_FONT: MarkupFont = Object.freeze({ family: "Helvetica", size: 8, colour: INK_BLACK });
const HEAD_FONT: MarkupFont = Object.freeze({ ...LEGEND_FONT, bold: true });
const CELL_PADDING = 4;

/** A legend in its own size, at the top left corner of the box. */
export function legendTableDrawing(box: Rect, rotation: number, table: LegendTable, opacity = 1): DrawingItem[] {
  // The fourth corner is the top left one before turning: (0, 50) of a box 100 by 50 comes to (25,
  // -25) at 90 degrees.
  const corner = boxCorners(box, rotation)[3];
  const items = tableItems(corner, rotation, table, opacity);
  const { scale = 1 } = table;
  return scale === 1 ? items : items.map((item) => scaledItem(item, corner, scale));
}

function scaledItem(item: DrawingItem, about: Point, scale: number): DrawingItem {
  const moved = ({ x, y }: Point) => ({ x: about.x + (x - about.x) * scale, y: about.y + (y - about.y) * scale });
  if (item.kind === "path") {
    const { stroke, hatch } = item;
    // Dashes, stroke width and hatch spacing are lengths and must grow with the path, or an
    // enlarged table would look thinner; the hatch angle stays.
    const dashes = stroke?.dashes?.map((dash) => dash * scale) ?? null;
    return {
      ...item,
      path: mapPath(item.path, moved),
      stroke: stroke && { ...stroke, width: stroke.width * scale, dashes },
      ...(hatch && { hatch: { ...hatch, spacing: hatch.spacing * scale, width: hatch.width * scale } }),
    };
  }
  const { x1, y1, x2, y2 } = item.box;
  const place = { ...item, box: rectFromTwoPoints(moved({ x: x1, y: y1 }), moved({ x: x2, y: y2 })) };
  return place.kind === "text" ? { ...place, font: { ...place.font, size: place.font.size * scale } } : place;
}

function tableItems(corner: Point, rotation: number, table: LegendTable, opacity: number): DrawingItem[] {
  const layout = legendTableLayout(table);
  const { width, height, xs, headHeight, rowHeight } = layout;
  // The y is negated as the page counts upwards. At 90 degrees (x, y) lands at the corner plus (y,
  // x), so the rows follow one another to the right.
  const place: TablePlacement = (x, y) => addPoints(corner, rotatePoint({ x, y: -y }, degToRad(rotation)));
  const band = (bottom: number) =>
    pathFromPoints([place(0, 0), place(width, 0), place(width, bottom), place(0, bottom)], true);
  const symbols: DrawingItem[] = [];
  for (const [row, { symbol }] of table.rows.entries()) {
    legendSymbolDrawing(symbols, symbol, place, 0, headHeight + row * rowHeight, xs[1], rowHeight, opacity);
  }
  const texts = tableCells(table, layout).map(({ text, font, align, left, right, top, bottom }): TextItem => {
    const centre = place((left + right) / 2, (top + bottom) / 2);
    // The box is left upright about the placed centre; the turn travels in the item's rotation.
    const textBox = rectAbout(centre, right - left - 2 * CELL_PADDING, bottom - top);
    return { kind: "text", text, box: textBox, rotation, font, align, verticalAlign: "middle", opacity };
  });
  // The white and grey backgrounds lie under the rest, and the frame comes last so that neither
  // symbols nor grid lines cover it.
  return present<DrawingItem>([
    pathItem({ opacity }, band(height), WHITE, null),
    pathItem({ opacity }, band(headHeight), PANEL_GREY, null),
    pathItem({ opacity }, gridPath(table, layout, place), null, flatStroke(MID_GREY, 0.5)),
    ...symbols,
    ...texts,
    pathItem({ opacity }, band(height), null, flatStroke(INK_BLACK, 1)),
  ]);
}

/** The lines between rows and columns; those between columns stop above the note. */
function gridPath({ rows, note }: LegendTable, layout: LegendTableLayout, place: TablePlacement): PathOp[] {
  const { width, height, xs, headHeight, rowHeight } = layout;
  const line = (x1: number, y1: number, x2: number, y2: number) => [moveTo(place(x1, y1)), lineTo(place(x2, y2))];
  const lastRow = headHeight + rows.length * rowHeight;
  // The first edge lies under the head, the others between rows. With a head of 16 and two rows of
  // 15 these are 16 and 31, and a note adds 46.
  const rowEdges = [headHeight, ...rows.slice(1).map((_, index) => headHeight + (index + 1) * rowHeight)];
  // The outer edges are left to the frame; the last row gets a lower line only where a note
  // follows it.
  return [
    ...(note ? [...rowEdges, lastRow] : rowEdges).flatMap((y) => line(0, y, width, y)),
    ...xs.slice(1, -1).flatMap((x) => line(x, 0, x, note ? lastRow : height)),
  ];
}

interface TableCell {
  readonly text: string;
  readonly font: MarkupFont;
  readonly align: "left" | "right";
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** The cells that hold text: column by column, then the note. */
function tableCells({ head, align, rows, note }: LegendTable, layout: LegendTableLayout): TableCell[] {
  const { width, height, xs, headHeight, rowHeight, noteHeight } = layout;
  // The head decides how many columns there are: a row's surplus cells are not drawn, and a
  // missing one counts as empty.
  const columns = head.flatMap((title, column) => {
    // The first column of the table is that of the symbols.
    const [left, right] = xs.slice(column + 1);
    const cell = { align: align[column] === "r" ? ("right" as const) : ("left" as const), left, right };
    const cells = rows.map(({ cells }, row): TableCell => {
      const top = headHeight + row * rowHeight;
      return { ...cell, text: cells[column] ?? "", font: LEGEND_FONT, top, bottom: top + rowHeight };
    });
    return [{ ...cell, text: title, font: HEAD_FONT, top: 0, bottom: headHeight }, ...cells];
  });
  const noteCell: TableCell = {
    text: note,
    font: LEGEND_FONT,
    align: "left",
    left: 0,
    right: width,
    top: height - noteHeight,
    bottom: height,
  };
  // Empty cells and an empty note make no text item, so texts can't be matched to cells by their
  // index.
  return [...columns, noteCell].filter(({ text }) => text !== "");
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { nearestQuarter } from "@quorvel/core/geometry/page";
import { addPoints, scalePoint } from "@quorvel/core/geometry/point";
import { rectCorners } from "@quorvel/core/geometry/rect";
import type { FontSpec } from "@quorvel/fonts/measuring/text-width/fontSpec";
import { textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import type { TurnedBox } from "../../geometry/bounds/moveAndReshape";
import type { LegendTable } from "./legendTable";

/** In points; y runs downwards from the table's top. */
export interface LegendTableLayout {
  readonly width: number;
  readonly height: number;
  /** The column edges from left to right; the first column holds the symbols. */
  readonly xs: readonly number[];
  readonly headHeight: number;
  readonly rowHeight: number;
  /** 0 without a note. */
  readonly noteHeight: number;
}

const CELL_FONT: FontSpec = { family: "Helvetica", size: 8 };
const HEAD_FONT: FontSpec = { ...CELL_FONT, bold: true };
const SYMBOL_COLUMN = 38;
/** Left and right of a cell's text together. */
const CELL_PADDING = 8;
const HEAD_HEIGHT = 16;
const ROW_HEIGHT = 15;

/** The size of a legend and of its cells; the texts decide the width of the columns. */
export function legendTableLayout({ head, rows, note }: LegendTable): LegendTableLayout {
  const xs = [0, SYMBOL_COLUMN];
  for (const [column, title] of head.entries()) {
    const widths = rows.map(({ cells }) => textWidth(cells[column] ?? "", CELL_FONT));
    const widest = widths.reduce((a, b) => Math.max(a, b), textWidth(title, HEAD_FONT));
    xs.push(xs[column + 1] + Math.ceil(widest) + CELL_PADDING);
  }
  const missing = note ? textWidth(note, CELL_FONT) + CELL_PADDING - xs[xs.length - 1] : 0;
  if (missing > 0) xs[xs.length - 1] += Math.ceil(missing);
  const noteHeight = note ? ROW_HEIGHT : 0;
  return {
    width: xs[xs.length - 1],
    height: HEAD_HEIGHT + rows.length * ROW_HEIGHT + noteHeight,
    xs,
    headHeight: HEAD_HEIGHT,
    rowHeight: ROW_HEIGHT,
    noteHeight,
  };
}

/**
 * The box of a legend in the corner of `rect` that is shown top left when the page is shown at that rotation; the
 * legend is turned so that it reads upright there.
 */
export function legendTablePlacement(
  rect: Rect,
  rotation: number,
  width: number,
  height: number,
  margin: number,
): TurnedBox {
  const turn = nearestQuarter(rotation);
  const [bottomLeft, bottomRight, topRight, topLeft] = rectCorners(rect);
  const anchor = [topLeft, bottomLeft, bottomRight, topRight][turn / 90];
  const cos = Math.round(Math.cos(degToRad(turn)));
  const sin = Math.round(Math.sin(degToRad(turn)));
  const along = scalePoint({ x: cos, y: sin }, margin + width / 2);
  const across = scalePoint({ x: sin, y: -cos }, margin + height / 2);
  return { box: rectAbout(addPoints(anchor, addPoints(along, across)), width, height), rotation: turn };
}

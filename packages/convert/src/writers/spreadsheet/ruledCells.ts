import { type RecordedLine, type RecordedPiece, RULE_LIMIT, type RuleLine } from "../../reading/pageRecord";
import { type Cell, cellsOf } from "../../reading/paragraphsAndTables/cells";

/** In points. */
const MAX_SLOPE = 1;
const LEAST_HEIGHT = 4;
/** Upright lines closer to each other are one double line. */
const DOUBLE_GAP = 4;
/** Shares of the text's size: from the line that letters stand on to their middle, and how far a text may reach over a border. */
const MIDDLE = 0.3;
const OVERHANG = 0.3;

/** The upright lines of a page. Texts between two of them have that whole room, wherever in it they stand. */
export class UprightLines {
  readonly #lines: readonly { readonly x: number; readonly top: number; readonly bottom: number }[];

  constructor(rules: readonly RuleLine[]) {
    this.#lines = rules
      .slice(0, RULE_LIMIT)
      .filter(({ x1, x2, y1, y2 }) => Math.abs(x2 - x1) <= MAX_SLOPE && Math.abs(y2 - y1) >= LEAST_HEIGHT)
      .map(({ x1, x2, y1, y2 }) => ({ x: (x1 + x2) / 2, top: Math.min(y1, y2), bottom: Math.max(y1, y2) }))
      .sort((a, b) => a.x - b.x);
  }

  cellsOf(line: RecordedLine): Cell[] {
    const borders = this.#across(line.top - MIDDLE * line.size);
    if (borders.length < 2) return cellsOf(line);
    const groups: { room: number | null; readonly items: RecordedPiece[] }[] = [];
    for (const piece of line.items) {
      if (piece.text.trim() === "") continue;
      const room = roomOf(piece, borders, line.size);
      const last = groups.at(-1);
      // What crosses a border isn't parted by it: there it is some line of the drawing.
      if (!last || (room !== null && last.room !== null && room !== last.room)) groups.push({ room, items: [piece] });
      else {
        last.items.push(piece);
        if (room === null) last.room = null;
      }
    }
    return groups.flatMap(({ room, items }) => {
      const cells = cellsOf({ ...line, items });
      if (room === null || cells.length !== 1) return cells;
      const [left, right] = [borders[room - 1]!, borders[room]!];
      return [{ ...cells[0]!, x: left, w: right - left }];
    });
  }

  #across(y: number): number[] {
    const borders: number[] = [];
    for (const { x, top, bottom } of this.#lines) {
      if (top <= y && y <= bottom && !(x - borders.at(-1)! <= DOUBLE_GAP)) borders.push(x);
    }
    return borders;
  }
}

/** The number of the border on its right; null for what stands between no two of them. */
function roomOf({ x, w }: RecordedPiece, borders: readonly number[], size: number): number | null {
  const room = borders.filter((border) => border <= x + w / 2).length;
  if (room === 0 || room === borders.length) return null;
  const overhang = OVERHANG * size;
  return x >= borders[room - 1]! - overhang && x + w <= borders[room]! + overhang ? room : null;
}

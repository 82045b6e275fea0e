import { ARROW_ANGLE } from "../../geometry/paths/lineEndings";
import type { LineEnding } from "../../geometry/paths/pathOp";
import { paperPointOf } from "../../model/data-records/textPoint";
import type { LineMarkup } from "../../model/markupRecord";
import { strokeUnit } from "../borderStyles";

const ARROW_LENGTH = 10;
/** How far past a line's end its caption begins, in points of paper. */
const END_GAP = 25;
const PLAIN_END_GAP = 15;
const WIDE_ENDING_GAP = 15;

/** How far an arrow head spreads across its line: labels in a line are sized by it. */
export function arrowHalfWidth(strokeWidth: number): number {
  return 2 * ARROW_LENGTH * strokeUnit(strokeWidth) * Math.sin(ARROW_ANGLE);
}

/** How far a line ending reaches into its line. */
export function endingClearance(ending: LineEnding, strokeWidth: number): number {
  const width = strokeUnit(strokeWidth);
  switch (ending) {
    case "OpenArrow":
    case "ClosedArrow":
    case "ROpenArrow":
    case "RClosedArrow":
      return ARROW_LENGTH * width * Math.cos(ARROW_ANGLE);
    case "Square":
      return 2 * width;
    case "Circle":
    case "Diamond":
      return 3 * width;
    case "Slash":
      return 4.5 * width;
    default:
      return 0;
  }
}

/** The gap between a line's end and a label past it; `strokes` is what thick lines add, as they push the label out. */
export function gapPastEnd(line: LineMarkup, strokes: number): number {
  const endings = [line.startEnding, line.endEnding];
  const point = paperPointOf(line);
  if (endings.includes("None")) return PLAIN_END_GAP * point;
  const wide = endings.some((ending) => ending === "Square" || ending === "Circle" || ending === "Diamond");
  return strokes + (END_GAP + (wide ? WIDE_ENDING_GAP : 0)) * point;
}

export function pastEndGap(line: LineMarkup): number {
  const { strokeWidth } = line;
  const strokes = strokeWidth > 0 && Number.isFinite(strokeWidth) ? 2 * strokeWidth : 0;
  return gapPastEnd(line, strokes);
}

import { type Contour, type ContourPoint, glyphContours } from "./glyphContours";
import type { SfntReader, TableDirectory } from "./sfnt";

/** The glyph as PDF path operators, one a line; `scale` is the size of a font unit in the path. */
export function outlinePath(reader: SfntReader, tables: TableDirectory, gid: number, scale: number): string {
  return glyphContours(reader, tables, gid, 0)
    .filter((contour) => contour.length >= 2)
    .map((contour) => contourPath(contour, scale))
    .join("\n");
}

function middle(p: ContourPoint, q: ContourPoint): ContourPoint {
  return { x: (p.x + q.x) / 2, y: (p.y + q.y) / 2, on: true };
}

/** The contour turned so that it begins on the curve, and that point again at its end. */
function fromCurvePoint(contour: Contour): ContourPoint[] {
  const first = contour.findIndex((point) => point.on);
  if (first >= 0) return [...contour.slice(first), ...contour.slice(0, first + 1)];
  const start = middle(contour[0]!, contour[1]!);
  return [start, ...contour.slice(1), contour[0]!, start];
}

function contourPath(contour: Contour, scale: number): string {
  const operation = (operator: string, ...points: { x: number; y: number }[]) =>
    [...points.flatMap(({ x, y }) => [x, y]).map((value) => Math.round(value * scale * 100) / 100), operator].join(" ");

  const [start, ...rest] = fromCurvePoint(contour) as [ContourPoint, ...ContourPoint[]];
  const lines = [operation("m", start)];
  let current = start;
  let control: ContourPoint | null = null;
  const curveTo = (through: ContourPoint, end: ContourPoint) => {
    lines.push(operation("c", towards(current, through), towards(end, through), end));
    current = end;
  };
  rest.forEach((point, index) => {
    if (!point.on) {
      if (control) curveTo(control, middle(control, point));
      control = point;
    } else if (control) {
      curveTo(control, point);
      control = null;
    } else if (index < rest.length - 1) {
      lines.push(operation("l", point));
      current = point;
    }
  });
  lines.push("h");
  return lines.join("\n");
}

/** A control point of the cubic curve that equals a quadratic one: two thirds of the way to its control point. */
function towards(end: ContourPoint, control: ContourPoint): { x: number; y: number } {
  return { x: end.x + (2 / 3) * (control.x - end.x), y: end.y + (2 / 3) * (control.y - end.y) };
}

/*
 * Turns operator codes from a ContentScanner into calls on a CoarsePainter. runPaintingOperator
 * looks the code up in a table that says how many numbers the operator takes, checks that they are
 * there, and runs it; dashes and general colours have their own paths because their operands vary.
 * The scanner's operands must still be in place during the call, as they are read from its ring
 * and not passed in. The points given back let the caller keep count of a path's size.
 */
import { colourFromPdf, cssColour } from "@quorvel/core/geometry/colour";
import type { CoarsePainter } from "./coarsePainter";
import { type ContentScanner, operatorCode } from "./contentScanner";

/**
 * Six are passed to each operator, whatever it takes. Those beyond its own are leftovers from the
 * ring, not NaN, so a run function must not read more than it declares in takes.
 */
type Numbers = [a: number, b: number, c: number, d: number, e: number, f: number];

interface PaintingOperator {
  /** How many numbers it takes. */
  readonly takes: number;
  /** How many points it adds to the path. */
  readonly points: number;
  readonly run: (painter: CoarsePainter, ...numbers: Numbers) => void;
}

/**
 * Keyed by code, so that no text is made while reading. The curves add 3 points each and a
 * rectangle 4. Here cs and CS take 0 numbers because their operand is a name, which would read as
 * NaN and stop them; they set black, whatever space is named.
 */
const OPERATORS: ReadonlyMap<number, PaintingOperator> = new Map(
  Object.entries<[takes: number, points: number, run: PaintingOperator["run"]]>({
    l: [2, 1, (painter, x, y) => painter.lineTo(x, y)],
    m: [2, 1, (painter, x, y) => painter.moveTo(x, y)],
    c: [6, 3, (painter, ...curve) => painter.curveTo(...curve)],
    v: [4, 3, (painter, x1, y1, x, y) => painter.curveTo(x1, y1, x1, y1, x, y)],
    y: [4, 3, (painter, x1, y1, x, y) => painter.curveTo(x1, y1, x, y, x, y)],
    re: [4, 4, (painter, x, y, width, height) => painter.rectangle(x, y, width, height)],
    h: [0, 0, (painter) => painter.closeFigure()],
    n: [0, 0, (painter) => painter.endPath()],
    W: [0, 0, (painter) => painter.clip("nonzero")],
    "W*": [0, 0, (painter) => painter.clip("evenodd")],
    f: [0, 0, (painter) => painter.paint("nonzero", false)],
    F: [0, 0, (painter) => painter.paint("nonzero", false)],
    "f*": [0, 0, (painter) => painter.paint("evenodd", false)],
    S: [0, 0, (painter) => painter.paint(null, true)],
    s: [0, 0, (painter) => closeAndPaint(painter, null)],
    B: [0, 0, (painter) => painter.paint("nonzero", true)],
    "B*": [0, 0, (painter) => painter.paint("evenodd", true)],
    b: [0, 0, (painter) => closeAndPaint(painter, "nonzero")],
    "b*": [0, 0, (painter) => closeAndPaint(painter, "evenodd")],
    w: [1, 0, (painter, width) => painter.setLineWidth(width)],
    cm: [6, 0, (painter, ...matrix) => painter.transform(matrix)],
    g: [1, 0, (painter, grey) => painter.setColour("fill", canvasColour([grey]))],
    G: [1, 0, (painter, grey) => painter.setColour("stroke", canvasColour([grey]))],
    rg: [3, 0, (painter, r, g, b) => painter.setColour("fill", canvasColour([r, g, b]))],
    RG: [3, 0, (painter, r, g, b) => painter.setColour("stroke", canvasColour([r, g, b]))],
    k: [4, 0, (painter, c, m, y, k) => painter.setColour("fill", canvasColour([c, m, y, k]))],
    K: [4, 0, (painter, c, m, y, k) => painter.setColour("stroke", canvasColour([c, m, y, k]))],
    cs: [0, 0, (painter) => painter.setColour("fill", canvasColour([0]))],
    CS: [0, 0, (painter) => painter.setColour("stroke", canvasColour([0]))],
  }).map(([word, [takes, points, run]]) => [operatorCode(word), { takes, points, run }]),
);

function closeAndPaint(painter: CoarsePainter, fillRule: CanvasFillRule | null): void {
  // Must come first, so that the stroke includes the closing line.
  painter.closeFigure();
  painter.paint(fillRule, true);
}

/** What the operators that set a colour of any kind set it for. */
const COLOUR_OPERATORS: ReadonlyMap<number, "fill" | "stroke"> = new Map([
  [operatorCode("sc"), "fill"],
  [operatorCode("scn"), "fill"],
  [operatorCode("SC"), "stroke"],
  [operatorCode("SCN"), "stroke"],
]);

const DASH = operatorCode("d");

/** Stands for patterns and for colour spaces that aren't looked up. */
const MIDDLE_GREY = "rgb(128 128 128)";

/** Does what an operator asks, if it is one that paints, and gives the points that it added to the path. */
export function runPaintingOperator(code: number, painter: CoarsePainter, scanner: ContentScanner): number {
  const operator = OPERATORS.get(code);
  if (code === DASH) {
    // The lengths of dashes and gaps stand in brackets before the last operand.
    painter.setDashed(scanner.count > 3 && scanner.number(2) > 0);
    return 0;
  }
  if (!operator) {
    const use = COLOUR_OPERATORS.get(code);
    const colour = use && anyColour(scanner);
    // Operands that are no colour leave the current one as it was, and an operator unknown here
    // changes nothing.
    if (colour) painter.setColour(use, colour);
    return 0;
  }
  const { takes, points, run } = operator;
  // One missing or unreadable number drops the whole operator: 1 0 rg leaves the colour alone, and
  // a re after (a) 0 10 10 adds no points.
  for (let i = 0; i < takes; i++) if (Number.isNaN(scanner.number(i))) return 0;
  // Counts from the last operand back, so surplus ones in front are ignored. For re, which takes
  // 4, operand 0 is number(3), its x.
  const operand = (index: number) => scanner.number(takes - 1 - index);
  run(painter, operand(0), operand(1), operand(2), operand(3), operand(4), operand(5));
  return points;
}

/** Null for operands that are no colour. */
function anyColour(scanner: ContentScanner): string | null {
  const { count } = scanner;
  // A name among the operands means a pattern, and 2 or more than 4 parts fit none of grey, RGB or
  // CMYK, so both become grey.
  if (scanner.name !== null || ![1, 3, 4].includes(count)) return MIDDLE_GREY;
  // The scanner counts from the end, so this puts the parts back in the order written: 0 0 1 sc
  // gives [0, 0, 1], blue.
  const parts = Array.from({ length: count }, (_, index) => scanner.number(count - 1 - index));
  return parts.some(Number.isNaN) ? null : canvasColour(parts);
}

/**
 * The number of components tells the kind of colour: one for grey, three for RGB, four for CMYK.
 */
function canvasColour(components: readonly number[]): string {
  return cssColour(colourFromPdf(components));
}

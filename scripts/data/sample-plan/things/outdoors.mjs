import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import {
  band,
  between,
  count,
  distance,
  hatchLines,
  line,
  lines,
  rectangle,
  ring,
  rounded,
  segment,
} from "../drawing/geometry.mjs";

/** Things of a site seen from above, in metres, each around its own origin. */

/** Stands with its front at the top. */
export function car(canvas, colour = "#f7f8f8") {
  canvas.paint(rounded(-0.9, -2.2, 0.9, 2.2, 0.45), { colour, pen: PENS.fine });
  canvas.paint(rounded(-0.72, -1.35, 0.72, 0.75, 0.25), { colour: "#d5dbdf", pen: PENS.faint });
  canvas.paint(rounded(-0.62, -0.95, 0.62, 0.25, 0.15), { colour, pen: PENS.faint });
  canvas.stroke(lines([segment(-0.9, 0.55, -1.1, 0.62), segment(0.9, 0.55, 1.1, 0.62)]), PENS.fine);
}

/** A neighbour's roof of two slopes, with its tiles and ridge along x. */
export function pitchedRoof(canvas, { width, depth, name }) {
  const outline = [
    [0, 0],
    [width, 0],
    [width, depth],
    [0, depth],
  ];
  canvas.polygon(outline, { colour: "#eceeef" });
  canvas.stroke(lines(hatchLines([outline], 0.5, 0)), PENS.floor);
  canvas.polygon(outline, { pen: PENS.edge });
  canvas.stroke(line(segment(0, depth / 2, width, depth / 2)), PENS.edge);
  canvas.paint(rectangle(width * 0.8, depth * 0.3, width * 0.8 + 0.7, depth * 0.3 + 1), {
    colour: PAPER,
    pen: PENS.fine,
  });
  const half = canvas.textWidth(name, 1.6) * canvas.millimetre * 0.5 + 0.3;
  canvas.fill(rectangle(width / 2 - half, depth * 0.62, width / 2 + half, depth * 0.62 + 0.75), "#eceeef");
  canvas.text(name, [width / 2, depth * 0.62 + 0.2], { size: 1.6, align: 0.5, colour: "#5b6268" });
}

export function bench(canvas, length = 2.4) {
  canvas.paint(rectangle(0, 0, length, 0.5), { colour: PAPER, pen: PENS.fine });
  canvas.stroke(lines([0.13, 0.25, 0.37].map((y) => segment(0, y, length, y))), PENS.faint);
}

export function bicycles(canvas, stands) {
  for (const index of count(stands)) {
    const x = index * 0.9;
    canvas.stroke(line(segment(x, 0, x, 0.8)), { width: 0.3, colour: INK });
    for (const side of index % 3 === 2 ? [] : [-0.2]) {
      canvas.stroke(
        lines([segment(x + side, -0.5, x + side, 1.3), segment(x + side - 0.25, 0.95, x + side + 0.25, 0.95)]),
        PENS.fine,
      );
    }
  }
}

/** A row of parking bays beside each other, their open side at the bottom. */
export function parkingRow(canvas, { bays, width, depth }) {
  canvas.stroke(lines(count(bays + 1, (index) => segment(index * width, 0, index * width, depth))), PENS.edge);
  canvas.stroke(line(segment(0, depth, bays * width, depth)), PENS.edge);
}

/** The sign of a bay for disabled people. */
export function wheelchair(canvas) {
  const pen = { width: 0.22, colour: "#4c6a80" };
  canvas.stroke(
    line([
      [-0.1, 0.75],
      [-0.1, 0.1],
      [0.35, 0.1],
      [0.5, -0.4],
    ]),
    pen,
  );
  canvas.stroke(
    line([
      [-0.25, 0.15],
      [-0.42, -0.2],
      [-0.25, -0.55],
      [0.1, -0.6],
      [0.3, -0.3],
    ]),
    pen,
  );
}

/** A pipe between shafts, with arrows the way it flows. */
export function pipe(canvas, points, pen) {
  canvas.stroke(line(points), pen);
  const solid = { width: pen.width, colour: pen.colour };
  points.slice(1).forEach((end, index) => {
    const start = points[index];
    const length = distance(start, end);
    if (length < 6) return;
    const [x, y] = between(start, end);
    const [cos, sin] = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
    const wing = (side) => [x - 0.7 * cos - side * 0.35 * sin, y - 0.7 * sin + side * 0.35 * cos];
    canvas.fill(ring([[x, y], wing(1), wing(-1)]), solid.colour);
  });
}

/** Water that grows calmer away from its bank. */
export function ripples(canvas, bank, reach) {
  for (const index of count(14)) {
    const away = reach * (0.04 + (index / 14) ** 1.5);
    const dash = [9 + index * 1.5, 0.8 + index * 0.9, 3 + index, 1.2 + index];
    canvas.stroke(line(band(bank, away, away).slice(0, bank.length)), { width: 0.12, colour: "#b6cdd8", dash });
  }
}

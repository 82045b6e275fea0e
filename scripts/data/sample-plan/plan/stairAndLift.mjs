/*
 * Draws the stair and the lift as the ground floor plan shows them, cut at a height above the
 * floor. Both functions first fill their area with paper to hide what lies there already, then
 * build up from large shapes to small ones, since later paint covers earlier paint. The sizes come
 * from `STAIR` and `LIFT`, apart from the lift doors and some lettering, which have fixed places
 * or wording.
 */
import { LIFT, STAIR } from "../building.mjs";
import { dashed, PAPER, PENS } from "../drawing/canvas.mjs";
import { circle, count, line, lines, rectangle, segment } from "../drawing/geometry.mjs";
import { maskedText } from "../drawing/symbols.mjs";

export function drawStair(canvas) {
  canvas.layer("Stairs and lift");
  const { left, landing, right, front, middle, back, width, risers } = STAIR;
  const flight = risers / 2;
  // A flight has one going fewer than risers, as its last riser ends at the landing: 20 risers
  // make flights of 10 with 9 goings each.
  const going = (right - landing) / (flight - 1);
  const treads = count(flight, (index) => right - going * index);
  /** The cut runs across the first flight; what lies above it is dashed. */
  const cut = right - going * 6.5;
  const above = dashed(PENS.fine, 1.4, 0.8);
  canvas.fill(rectangle(left, front, right, back), PAPER);
  // The limit lies 200 past the cut because the break line slants. With goings of 280, treads 0 to
  // 7 are solid and 8 and 9 dashed.
  canvas.stroke(lines(treads.filter((x) => x > cut - 200).map((x) => segment(x, front, x, front + width))), PENS.edge);
  canvas.stroke(lines(treads.filter((x) => x <= cut - 200).map((x) => segment(x, front, x, front + width))), above);
  canvas.stroke(lines(treads.map((x) => segment(x, back - width, x, back))), above);
  canvas.stroke(
    lines([segment(landing, front, landing, back), segment(left, back - width, left, front + width)]),
    above,
  );
  // Painted after the treads, so that it covers their ends between the two flights.
  canvas.paint(rectangle(landing - 60, middle - 65, right + 60, middle + 65), { colour: PAPER, pen: PENS.edge });
  canvas.stroke(
    lines([
      segment(landing, front + 60, right + 150, front + 60),
      segment(landing, front + 110, right + 150, front + 110),
    ]),
    PENS.fine,
  );
  // The break line sticks out 90 before the flight and 80 behind it, so that it clearly crosses
  // the whole width.
  const zigzag = [
    [cut - 330, front - 90],
    [cut - 60, front + 520],
    [cut - 150, front + 560],
    [cut + 60, front + 640],
    [cut - 30, front + 680],
    [cut + 240, front + width + 80],
  ];
  canvas.stroke(line(zigzag), PENS.outline);
  const walk = front + width / 2;
  // The way up runs towards smaller x, from a dot 350 before the first riser to an arrowhead short
  // of the cut.
  canvas.stroke([...line(segment(right + 350, walk, cut + 260, walk)), ...circle([right + 350, walk], 45)], PENS.edge);
  canvas.stroke(
    line([
      [cut + 400, walk + 90],
      [cut + 260, walk],
      [cut + 400, walk - 90],
    ]),
    PENS.edge,
  );
  // The count is fixed text and doesn't follow `risers`.
  maskedText(canvas, "Up 20 R", [right - 900, walk + 150], { size: 1.5 });
}

export function drawLift(canvas) {
  const { left, right, front, back } = LIFT;
  canvas.fill(rectangle(left, front, right, back), PAPER);
  canvas.paint(rectangle(left + 150, front + 250, right - 100, back - 180), { colour: "#f3f4f5", pen: PENS.edge });
  canvas.stroke(
    lines([
      segment(left + 150, front + 250, right - 100, back - 180),
      segment(left + 150, back - 180, right - 100, front + 250),
    ]),
    PENS.faint,
  );
  canvas.paint(rectangle(left + 40, 7850, left + 90, 8750), { colour: PAPER, pen: PENS.fine });
  // The two leaves overlap by 40, from 8280 to 8320. Their places along y are fixed, so they don't
  // move with `LIFT`.
  canvas.paint(rectangle(left - 200, 7850, left - 140, 8320), { colour: PAPER, pen: PENS.fine });
  canvas.paint(rectangle(left - 200, 8280, left - 140, 8750), { colour: PAPER, pen: PENS.fine });
  maskedText(canvas, "Lift L-1", [(left + right) / 2, 8560], { size: 1.6, face: "medium", align: 0.5 });
  maskedText(canvas, "8 persons", [(left + right) / 2, 8400], { size: 1.4, align: 0.5 });
}

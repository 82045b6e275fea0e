/*
 * Draws the ground around the house on the plan: a gravel strip along all four walls, then the
 * paving before the front with the outline of the canopy. The order matters, because the paving
 * and the door slabs cover pebbles that are already drawn.
 */
import { DEPTH, DOORS, FACES, WIDTH } from "../building.mjs";
import { dashed, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, count, polar, rectangle, ring, seededRandom } from "../drawing/geometry.mjs";
import { drawFloor } from "./floors.mjs";

/** A strip of pebbles keeps the walls dry. */
function drawGravel(canvas) {
  const near = FACES.brick;
  const far = near + 420;
  // A fixed seed gives the same pebbles on each run. Another call to `random` in between would
  // shift all that follow.
  const random = seededRandom(60);
  // The front and back strips take the corners and the side strips fit between them, so no area is
  // filled twice.
  const strips = [
    [-far, -far, WIDTH + far, -near],
    [-far, DEPTH + near, WIDTH + far, DEPTH + far],
    [-far, -near, -near, DEPTH + near],
    [WIDTH + near, -near, WIDTH + far, DEPTH + near],
  ];
  // One pebble for each 13000 mm²: a strip of 420 by 13000 gets 420.
  const pebbles = strips.flatMap(([left, bottom, right, top]) =>
    count(Math.round(((right - left) * (top - bottom)) / 13000), () => {
      const centre = [left + random() * (right - left), bottom + random() * (top - bottom)];
      const size = 12 + random() * 20;
      return ring(count(5, (corner) => polar(centre, size * (0.75 + random() * 0.4), corner * 1.2566)));
    }),
  );
  canvas.stroke(pebbles.flat(), PENS.hatch);
  canvas.stroke(rectangle(-far, -far, WIDTH + far, DEPTH + far), PENS.fine);
  // Outer doors in the side walls get a slab across the gravel. Their `x` is 0 on the left, which
  // picks the left strip.
  for (const { line: x, from, to } of DOORS.filter(({ side, wall }) => side && wall === "y")) {
    const [left, right] = x ? [x + near, x + far] : [-far, -near];
    canvas.paint(rectangle(left, from - 100, right, to + 100), { colour: PAPER, pen: PENS.fine });
  }
}

/** The paving, seats and planting before the house. */
export function drawForecourt(canvas) {
  canvas.layer("Outside");
  drawGravel(canvas);
  const front = -FACES.brick;
  canvas.fill(rectangle(2800, front - 1700, 16400, front), PAPER);
  drawFloor(canvas, { finish: "paving", outline: box(2800, front - 1700, 16400, front) });
  canvas.stroke(rectangle(2800, front - 1700, 16400, front), PENS.fine);
  canvas.stroke(rectangle(12300, front - 1500, 15700, front), dashed(PENS.edge, 3, 1.2));
  canvas.text("Canopy over", [15600, front - 1380], { size: 1.4, align: 1, colour: "#5b6268" });
}

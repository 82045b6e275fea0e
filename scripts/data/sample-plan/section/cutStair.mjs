/*
 * Draws the lift shaft and the stair where the section cuts them. The cut concrete is hatched and
 * gets the heavy outline, while the car, the machine and the second flight are in thinner pens.
 * The stair is worked out from the same `STAIR` values as on the plan, with the storey height
 * shared out among the risers, so both drawings agree when the data change.
 */
import { LEVELS, LIFT, STAIR, STOREY } from "../building.mjs";
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { box, circle, count, lines, rectangle, ring, segment } from "../drawing/geometry.mjs";
import { concrete } from "../drawing/materials.mjs";
import { person } from "../things/scenery.mjs";

export function drawLift(canvas) {
  const { left, right } = LIFT;
  const pit = -1250;
  const head = LEVELS.roof + 550;
  canvas.fill(rectangle(left, pit, right, head), "#fafbfb");
  const shell = ring([
    [left - 200, pit - 250],
    [right + 200, pit - 250],
    [right + 200, head + 250],
    [left - 200, head + 250],
  ]);
  // The side walls take the full height, and floor and roof fit between them, so the hatching
  // doesn't overlap at the corners.
  for (const part of [
    box(left - 200, pit - 250, left, head + 250),
    box(right, pit - 250, right + 200, head + 250),
    box(left, pit - 250, right, pit),
    box(left, head, right, head + 250),
  ]) {
    concrete(canvas, part);
  }
  // Stroking the outer and inner edge instead of the four parts keeps joints out of the concrete.
  canvas.stroke([...shell, ...rectangle(left, pit, right, head)], PENS.cut);
  canvas.layer("Stairs and lift");
  const car = [left + 150, 0, right - 100, 2350];
  canvas.paint(rectangle(...car), { colour: PAPER, pen: PENS.outline });
  canvas.paint(rectangle(car[0] + 60, 60, car[2] - 60, 2250), { colour: "#f3f4f5", pen: PENS.fine });
  const middle = (left + right) / 2;
  // The ropes run from the top of the car at 2350 to the underside of the machine at `head - 350`;
  // move these together.
  canvas.stroke(lines([-90, -30, 30, 90].map((x) => segment(middle + x, 2350, middle + x, head - 350))), PENS.fine);
  canvas.paint(rectangle(middle - 350, head - 350, middle + 350, head - 80), { colour: PAPER, pen: PENS.edge });
  canvas.paint(circle([middle, head - 215], 100), { colour: "#eceeef", pen: PENS.fine });
  canvas.paint(
    [...rectangle(left + 250, pit, left + 400, pit + 450), ...rectangle(right - 400, pit, right - 250, pit + 450)],
    { colour: PAPER, pen: PENS.fine },
  );
  canvas.stroke(lines([left + 60, right - 40].map((x) => segment(x, pit, x, head))), PENS.fine);
  canvas.layer("Trees and people");
  // The figure stands on the inner floor of the car, 60 up, and comes after the car, whose paint
  // would hide it.
  person(canvas, [middle, 60], { colour: "#b9c0c5" });
}

/** The first flight is cut, the second one rises behind it. */
export function drawStair(canvas) {
  canvas.layer("Stairs and lift");
  const { landing, right, left, risers } = STAIR;
  const flight = risers / 2;
  const going = (right - landing) / (flight - 1);
  const rise = STOREY / risers;
  const half = STOREY / 2;
  // Gives the two ends of each riser; joining them in order makes the treads. With a rise of 170
  // and a going of 280, the first flight begins (right, 0), (right, 170), (right - 280, 170),
  // (right - 280, 340).
  const steps = (from, direction, level) =>
    count(flight, (index) => {
      const x = from + direction * going * index;
      return [
        [x, level + rise * index],
        [x, level + rise * (index + 1)],
      ];
    }).flat();
  // Drawn before the first flight, which stands nearer and has to cover it.
  const second = steps(landing, 1, half);
  canvas.polygon([...second, [right, STOREY - 300], [landing, half - 300]], { colour: PAPER, pen: PENS.edge });
  const first = steps(right, -1, 0);
  // From the top step the outline goes on along the landing, 220 thick, and returns down the
  // sloping underside to the floor.
  const cut = [...first, [left, half], [left, half - 220], [landing - 60, half - 220], [right - 330, 0]];
  concrete(canvas, cut);
  canvas.polygon(cut, { pen: PENS.cut });
  for (const [from, direction, level] of [
    [landing, 1, half],
    [right, -1, 0],
  ]) {
    const end = from + direction * going * (flight - 1);
    // Two posts to a tread, half a going apart: 10 risers give 19 posts. `Math.floor` keeps both
    // feet on the same tread, while the tops rise evenly.
    const posts = count(flight * 2 - 1, (index) => {
      const x = from + (direction * going * index) / 2;
      const foot = level + rise * (Math.floor(index / 2) + 1);
      return segment(x, foot, x, level + rise * (index / 2 + 1) + 900);
    });
    canvas.stroke(lines(posts), PENS.faint);
    // The rail starts 900 above the first tread and ends 900 above the last, so its lower line
    // passes through the tops of the posts.
    canvas.stroke(
      lines([0, 50].map((lift) => segment(from, level + rise + 900 + lift, end, level + half + 900 + lift))),
      PENS.edge,
    );
  }
}

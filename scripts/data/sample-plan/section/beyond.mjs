/*
 * Draws what the section shows but doesn't cut: trees and people outside, and the rooms behind the
 * cutting plane with their furniture. x is the same as on the plan, while y is now the height
 * above the ground floor. Things are painted from back to front, so a later piece hides what it
 * overlaps and the order of the calls is part of the picture.
 */
import { DOORS, LEVELS, PARTY_LINE, SHED, SHEDS, STAIR, STOREY, WIDTH, WINDOWS } from "../building.mjs";
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { count, lines, rectangle, ring, segment } from "../drawing/geometry.mjs";
import { lamp, person, shelvesFromFront, tableFromSide, winterTree } from "../things/scenery.mjs";

export function drawScenery(canvas) {
  canvas.layer("Trees and people");
  winterTree(canvas, [1900, LEVELS.outside], { height: 8700, seed: 41, depth: 8 });
  winterTree(canvas, [7300, LEVELS.outside], { height: 8200, seed: 23, depth: 8 });
  person(canvas, [-3500, LEVELS.outside], { figure: "skirt", lean: 0.02 });
  person(canvas, [-2950, LEVELS.outside], { height: 1150, lean: -0.02 });
}

/** What stands behind the cut, in thin lines. */
export function drawBeyond(canvas) {
  canvas.layer("Beyond");
  // These pale fills form the back of the rooms and hide anything drawn there before, such as the
  // parts of trees that reach behind the house.
  canvas.fill(rectangle(70, 0, PARTY_LINE, LEVELS.gutter + 100), "#fafbfb");
  canvas.fill(rectangle(PARTY_LINE, 0, WIDTH, LEVELS.roof), "#fafbfb");
  // Adds the triangle under each shed roof, which the rectangle up to the gutter leaves open.
  for (const x of SHEDS) {
    canvas.fill(
      ring([
        [x + 40, LEVELS.gutter],
        [x + 40, LEVELS.ridge - 350],
        [x + SHED, LEVELS.gutter],
      ]),
      "#fafbfb",
    );
  }
  // Windows of the back wall count only up to the party line; the upper storey draws its own
  // panes.
  for (const { from, to, sill, head, mark } of WINDOWS.filter(({ side, to }) => side === "back" && to < PARTY_LINE)) {
    drawPanes(canvas, from, to, sill, head, mark === "" ? 1 : 2);
  }
  shelvesFromFront(canvas, [3300, 0], { width: 1400, height: 2100, seed: 5 });
  shelvesFromFront(canvas, [7300, 0], { width: 1400, height: 2100, seed: 6 });
  for (const x of [4000, 8000])
    canvas.paint(rectangle(x - 175, 0, x + 175, LEVELS.gutter - 600), { colour: PAPER, pen: PENS.edge });
  // The beam rests on the posts: its underside at `gutter - 600` is where they end, and the lamps
  // hang from the same height.
  canvas.paint(rectangle(70, LEVELS.gutter - 600, PARTY_LINE - 70, LEVELS.gutter - 250), {
    colour: PAPER,
    pen: PENS.edge,
  });
  for (const x of [650, 4650, 8650]) {
    tableFromSide(canvas, [x, 0], { width: 2700, seats: 3 });
    lamp(canvas, [x + 700, LEVELS.gutter - 600], 1700);
    lamp(canvas, [x + 2000, LEVELS.gutter - 600], 1700);
  }
  for (const { from, to, head } of DOORS.filter(({ mark }) => mark === "D-109")) {
    canvas.paint(rectangle(from, 0, to, head), { colour: PAPER, pen: PENS.edge });
    canvas.paint(rectangle(from + 60, 0, to - 60, head - 60), { colour: "#f1f3f4", pen: PENS.fine });
  }
  // `drawUpperStorey` sets no layer itself, so it has to run before the switch to the people.
  drawUpperStorey(canvas);
  canvas.layer("Trees and people");
  person(canvas, [3450, 0], { lean: 0.015 });
  person(canvas, [7700, 0], { figure: "skirt" });
  person(canvas, [11620, 0], { height: 1780, lean: -0.01 });
  person(canvas, [16900, 0], { lean: 0.02 });
  person(canvas, [16750, STOREY], { figure: "skirt", lean: -0.02 });
  person(canvas, [22500, STOREY], { height: 1750 });
}

/**
 * Each pane is inset by 60 on all sides, which leaves 120 between two panes. From 12900 to 15000
 * with two panes, they run from 12960 to 13890 and from 14010 to 14940.
 */
function drawPanes(canvas, from, to, sill, head, panes) {
  canvas.paint(rectangle(from, sill, to, head), { colour: "#eef3f5", pen: PENS.edge });
  const width = (to - from) / panes;
  for (const index of count(panes)) {
    canvas.stroke(
      rectangle(from + index * width + 60, sill + 60, from + (index + 1) * width - 60, head - 60),
      PENS.fine,
    );
  }
}

function drawUpperStorey(canvas) {
  const floor = STOREY;
  shelvesFromFront(canvas, [20500, floor], { width: 1500, height: 2200, seed: 9 });
  tableFromSide(canvas, [22100, floor], { width: 1600, seats: 2 });
  canvas.stroke(lines([segment(STAIR.left, floor, STAIR.right, floor)]), PENS.edge);
  // The last of the 24 posts stands at `STAIR.left + 3625`. The number is fixed, so a longer stair
  // needs more posts, while the handrail follows `STAIR.right`.
  const rail = count(24, (index) => STAIR.left + 60 + index * 155);
  canvas.stroke(lines(rail.map((x) => segment(x, floor, x, floor + 1000))), PENS.faint);
  canvas.paint(rectangle(STAIR.left, floor + 1000, STAIR.right, floor + 1050), { colour: PAPER, pen: PENS.fine });
  drawPanes(canvas, 12900, 15000, floor + 1250, floor + 2700, 2);
}

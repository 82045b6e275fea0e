/*
 * Draws windows, the entrance screen and doors over walls that are already there. Openings in the
 * outer wall are first cleared with paper colour and then filled, in coordinates where x runs
 * along the opening from 0. A door leaf is instead placed at its hinge, so one drawing serves each
 * direction and hand.
 */
import { FACES, OUTER_OPENINGS, WALLS } from "../building.mjs";
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { arc, count, lines, rectangle, segment } from "../drawing/geometry.mjs";
import { inOpening } from "./outerWall.mjs";

export function drawWindow(canvas, opening) {
  const { sill, panes, kind } = opening;
  inOpening(canvas, opening, (width) => {
    canvas.fill(rectangle(0, FACES.inner, width, FACES.brick), PAPER);
    canvas.stroke(
      lines([segment(0, FACES.inner, width, FACES.inner), segment(0, FACES.brick, width, FACES.brick)]),
      PENS.fine,
    );
    // An opening that reaches down to the floor, with a sill of 0, gets neither of the two boards.
    if (sill > 0) canvas.paint(rectangle(-40, 250, width + 40, 375), { colour: PAPER, pen: PENS.fine });
    if (sill > 0) canvas.paint(rectangle(-25, -110, width + 25, 105), { colour: PAPER, pen: PENS.fine });
    drawPanes(canvas, width, panes);
    if (kind !== "louvre") return;
    canvas.stroke(
      lines(count(Math.floor(width / 80), (index) => segment(index * 80 + 20, 120, index * 80 + 70, 200))),
      PENS.fine,
    );
  });
}

function drawPanes(canvas, width, panes) {
  canvas.paint(rectangle(0, 110, width, 210), { colour: PAPER, pen: PENS.edge });
  canvas.stroke(lines([segment(0, 148, width, 148), segment(0, 172, width, 172)]), PENS.fine);
  for (const index of count(panes + 1)) {
    // Posts are 60 wide and the last ends at the full width: 1860 with two panes puts them at 0,
    // 900 and 1800. There must be at least one pane.
    const x = ((width - 60) / panes) * index;
    canvas.paint(rectangle(x, 110, x + 60, 210), { colour: PAPER, pen: PENS.edge });
  }
}

export function drawEntranceScreen(canvas) {
  const entrance = OUTER_OPENINGS.find(({ kind }) => kind === "entrance");
  inOpening(canvas, entrance, (width) => {
    canvas.fill(rectangle(0, FACES.inner, width, FACES.brick), PAPER);
    canvas.stroke(
      lines([segment(0, FACES.inner, width, FACES.inner), segment(0, FACES.brick, width, FACES.brick)]),
      PENS.fine,
    );
    for (const x of [0, width - 300]) canvas.place({ at: [x, 0] }, () => drawPanes(canvas, 300, 1));
  });
}

const LEAF = 45;
const JAMB = 50;

/** Where a leaf hangs and how it is turned, so that x runs along the wall from the hinge and y the way it opens. */
function hinged({ wall, line: place, turns }, at, forwards) {
  // A positive `turns` opens the leaf towards the rising axis. Turning by 180 for a hinge at the
  // far end also flips y, so the mirror is then needed for the opposite sign.
  if (wall === "x") return { at: [at, place], turn: forwards ? 0 : 180, mirror: forwards === turns < 0 };
  return { at: [place, at], turn: forwards ? 90 : -90, mirror: forwards === turns > 0 };
}

export function drawDoor(canvas, door) {
  const { from, to, leaves, hinge, side } = door;
  const wall = WALLS.find((entry) => entry.wall === door.wall && entry.line === door.line);
  // Only a door without `side` reads the thickness, so such a door must match a wall in the list.
  const half = side ? 0 : wall.thickness / 2;
  /** The frame of an outer door stands in the middle of the wall. */
  const [near, far] = side ? [110, 210] : [-half, half];
  // A single door of 1000 gets a leaf of 950; a pair in 1800 gets 850 each, and the leaves meet in
  // the middle at 50 + 850.
  const size = (to - from) / leaves - JAMB;
  const hung =
    leaves === 2
      ? [hinged(door, from, true), hinged(door, to, false)]
      : [hinged(door, hinge === "from" ? from : to, hinge === "from")];
  // Nothing is cleared for D-101, as that would paint over the entrance screen drawn before it.
  if (side && door.mark !== "D-101") {
    inOpening(canvas, door, (width) => {
      canvas.fill(rectangle(0, FACES.inner, width, FACES.brick), PAPER);
      canvas.stroke(
        lines([segment(0, FACES.inner, width, FACES.inner), segment(0, FACES.brick, width, FACES.brick)]),
        PENS.fine,
      );
    });
  }
  for (const [index, placed] of hung.entries()) {
    canvas.place(placed, () => {
      // Each leaf of a pair brings the jamb at its own hinge; a single leaf has to draw both.
      const jambs = leaves === 2 ? [0] : [0, to - from - JAMB];
      for (const x of jambs) canvas.paint(rectangle(x, near, x + JAMB, far), { colour: PAPER, pen: PENS.edge });
      canvas.stroke(arc([JAMB, far], size, 0, Math.PI / 2), PENS.fine);
      canvas.paint(rectangle(JAMB, far, JAMB + LEAF, far + size), { colour: PAPER, pen: PENS.edge });
      // These lines span the whole opening, so the second leaf must not repeat them.
      if (index === 0)
        canvas.stroke(
          lines([segment(JAMB, near, to - from - JAMB, near), segment(JAMB, far, to - from - JAMB, far)]),
          PENS.faint,
        );
    });
  }
}

/*
 * Draws the inner walls as the solid pieces left between doors and gaps, then the columns.
 * Openings belong to a wall when they share its direction and line and lie wholly within its
 * length. Each piece is drawn by the kind of its wall, on a single layer.
 */
import { DOORS, GAPS, WALLS } from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, circle, count, rectangle } from "../drawing/geometry.mjs";
import { concrete, masonry, partition } from "../drawing/materials.mjs";

/** The places along a wall between its openings. */
function solidParts({ from, to }, openings) {
  // Sorted as a copy, so the order of the caller's list stays. A wall from 0 to 10000 with
  // openings at 2000 to 3000 and 6000 to 7000 gives 0 to 2000, 3000 to 6000 and 7000 to 10000. An
  // opening at the very end of a wall leaves a piece of no length, which is dropped.
  const ends = openings.toSorted((a, b) => a.from - b.from).flatMap((opening) => [opening.from, opening.to]);
  const places = [from, ...ends, to];
  return count(places.length / 2, (index) => places.slice(index * 2, index * 2 + 2)).filter(([a, b]) => b > a);
}

export function drawInnerWalls(canvas) {
  canvas.layer("Walls");
  // The order of painting: where walls meet, block comes last and lies on top.
  for (const kind of ["glass", "stud", "concrete", "block"]) {
    for (const wall of WALLS.filter((entry) => entry.kind === kind)) {
      const openings = [...DOORS, ...GAPS].filter((entry) => entry.wall === wall.wall && entry.line === wall.line);
      const inWall = openings.filter(({ from, to }) => from >= wall.from && to <= wall.to);
      for (const [from, to] of solidParts(wall, inWall)) drawWallPart(canvas, wall, from, to);
    }
  }
  for (const [x, y] of [
    [8000, 4800],
    [12000, 4800],
    [16000, 4800],
  ]) {
    canvas.paint(rectangle(x - 150, y - 150, x + 150, y + 150), { colour: INK, pen: PENS.cut });
  }
  for (const x of [4000, 8000]) {
    canvas.paint(circle([x, 9600], 175), { colour: INK, pen: PENS.cut });
  }
}

function drawWallPart(canvas, { wall, line: place, kind, thickness }, from, to) {
  const half = thickness / 2;
  const outline = wall === "x" ? box(from, place - half, to, place + half) : box(place - half, from, place + half, to);
  if (kind === "block") {
    masonry(canvas, outline);
    canvas.polygon(outline, { pen: { width: 0.2, colour: "#4a5157" } });
  } else if (kind === "glass") drawGlass(canvas, wall, place, from, to);
  else {
    (kind === "stud" ? partition : concrete)(canvas, outline);
    canvas.polygon(outline, { pen: kind === "stud" ? PENS.edge : PENS.cut });
  }
}

/** A glazed screen: posts with a pane between each two. */
function drawGlass(canvas, wall, place, from, to) {
  const panes = Math.max(1, Math.round((to - from) / 1000));
  // The 50 of a post is taken off first, so that the last post ends exactly at `to`: 3000 gives
  // three panes and posts at 0, 983, 1967 and 2950. The thickness of the wall plays no part here.
  const posts = count(panes + 1, (index) => from + ((to - from - 50) / panes) * index);
  const put = (a, b, half) =>
    wall === "x" ? rectangle(a, place - half, b, place + half) : rectangle(place - half, a, place + half, b);
  canvas.paint(put(from, to, 14), { colour: PAPER, pen: PENS.fine });
  for (const post of posts) canvas.paint(put(post, post + 50, 35), { colour: PAPER, pen: PENS.edge });
}

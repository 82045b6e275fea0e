import { DEPTH, FACES, OUTER_OPENINGS, WIDTH } from "../building.mjs";
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { band, beside } from "../drawing/geometry.mjs";
import { brick, masonry, wool } from "../drawing/materials.mjs";

const PERIMETER = 2 * (WIDTH + DEPTH);
/** The grid line of the outer wall, against the clock from the lower left corner, with the way to each corner. */
const CORNERS = [
  [0, [0, 0]],
  [WIDTH, [WIDTH, 0]],
  [WIDTH + DEPTH, [WIDTH, DEPTH]],
  [2 * WIDTH + DEPTH, [0, DEPTH]],
];

/** How far along the outer wall an opening begins and ends. */
function alongPerimeter({ side, from, to }) {
  if (side === "front") return [from, to];
  if (side === "right") return [WIDTH + from, WIDTH + to];
  if (side === "back") return [2 * WIDTH + DEPTH - to, 2 * WIDTH + DEPTH - from];
  return [PERIMETER - to, PERIMETER - from];
}

function pointOnPerimeter(way) {
  const index = CORNERS.findLastIndex(([start]) => start <= way);
  const [start, [x, y]] = CORNERS[index];
  const rest = way - start;
  return [
    [x + rest, y],
    [x, y + rest],
    [x - rest, y],
    [x, y - rest],
  ][index];
}

/** The outer wall from opening to opening, each stretch as the grid line that it follows. */
function outerStretches() {
  const ways = OUTER_OPENINGS.map(alongPerimeter).sort(([a], [b]) => a - b);
  return ways.map(([, start], index) => {
    const next = ways[(index + 1) % ways.length][0];
    const end = next > start ? next : next + PERIMETER;
    const corners = [...CORNERS, ...CORNERS.map(([way, point]) => [way + PERIMETER, point])];
    const between = corners.filter(([way]) => way > start && way < end).map(([, point]) => point);
    return [pointOnPerimeter(start), ...between, pointOnPerimeter(end % PERIMETER)];
  });
}

export function drawOuterWall(canvas) {
  for (const path of outerStretches()) {
    canvas.layer("Hatching");
    brick(canvas, band(path, -FACES.insulation, -FACES.brick));
    canvas.polygon(band(path, -FACES.block, -FACES.insulation), { colour: PAPER });
    wool(canvas, beside(path, -(FACES.block + FACES.insulation) / 2), FACES.insulation - FACES.block);
    canvas.layer("Walls");
    masonry(canvas, band(path, -FACES.inner, -FACES.block));
    canvas.polyline(beside(path, -FACES.insulation), PENS.edge);
    canvas.polygon(band(path, -FACES.inner, -FACES.brick), { pen: PENS.cut });
  }
}

const SIDE_TURNS = { front: 0, right: 90, back: 180, left: -90 };

/** Draws an opening of the outer wall: x runs along it from 0 to its width, y to the outside from the grid line. */
export function inOpening(canvas, opening, draw) {
  const at = pointOnPerimeter(alongPerimeter(opening)[0]);
  canvas.place({ at, turn: SIDE_TURNS[opening.side], mirror: true }, () => draw(opening.to - opening.from));
}

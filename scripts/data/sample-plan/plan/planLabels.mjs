/*
 * Puts the lettering and measuring lines on the ground floor plan. The functions share no state
 * but the canvas: each one picks its own layer, then works out places from the building data.
 * Distances outside the house are counted from the brick face, which lies `FACES.brick` beyond the
 * outermost grid lines, so the chains, grid lines and section marks move out together when the
 * wall grows thicker.
 */
import { COLUMNS, DEPTH, DOORS, FACES, OUTER_OPENINGS, ROOMS, ROWS, WIDTH, WINDOWS } from "../building.mjs";
import { dashed } from "../drawing/canvas.mjs";
import { areaOf, line, lines, segment } from "../drawing/geometry.mjs";
import { dimensionChain, gridLine, maskedText, sectionMark, tag } from "../drawing/symbols.mjs";

export function drawGrid(canvas) {
  canvas.layer("Grid");
  COLUMNS.forEach((x, index) => {
    gridLine(canvas, String(index + 1), [x, -FACES.brick - 500], [x, DEPTH + FACES.brick + 1750]);
  });
  // The letters come from a string of four, so a fifth row would get no letter until the string is
  // longer.
  ROWS.forEach((y, index) => {
    gridLine(canvas, "ABCD"[index], [WIDTH + FACES.brick + 500, y], [-FACES.brick - 2450, y]);
  });
}

/**
 * The compare function is needed: without it `sort` compares as text and puts 12000 before 900.
 */
const openingEnds = (side) =>
  OUTER_OPENINGS.filter((opening) => opening.side === side)
    .flatMap(({ from, to }) => [from, to])
    .sort((a, b) => a - b);

export function drawDimensions(canvas) {
  canvas.layer("Dimensions");
  const outer = FACES.brick;
  const right = WIDTH + outer;
  const back = DEPTH + outer;
  const chain = (along, positions, at, reach) => dimensionChain(canvas, { along, positions, at, reach });
  // The sign of the last number points from the chain towards the house: minus behind it and on
  // its right, plus before it and on its left.
  chain("x", [-outer, ...openingEnds("back"), right], back + 550, -8);
  chain("x", COLUMNS, back + 950, -4);
  chain("x", [-outer, right], back + 1350, -4);
  chain("x", [-outer, ...openingEnds("front"), right], -outer - 2250, 8);
  chain("x", COLUMNS, -outer - 2650, 4);
  chain("y", [-outer, ...openingEnds("left"), back], -outer - 1250, 8);
  chain("y", ROWS, -outer - 1650, 4);
  chain("y", [-outer, back], -outer - 2050, 4);
  chain("y", [-outer, ...openingEnds("right"), back], right + 550 + 700, -8);
  chain("y", ROWS, right + 950 + 700, -4);
  // These chains inside the rooms have fixed coordinates and don't follow the building data. The
  // first one spans 19950 - 16070 = 3880.
  chain("x", [16070, 19950], 190, 0);
  chain("x", [20050, 23930], 190, 0);
  chain("x", [12070, 19930], 13750, 0);
  chain("y", [4870, 6930], 18300, 0);
  chain("y", [4870, 14330], 11480, 0);
  chain("x", [70, 11930], 13950, 0);
}

export function drawRoomNames(canvas) {
  canvas.layer("Rooms");
  const unit = canvas.millimetre;
  for (const {
    number,
    name,
    label: [x, y],
    outline,
  } of ROOMS) {
    // Areas are in square millimetres, so the limit is 8 m². A smaller room gets its number and
    // area on two lines, a larger one on a single line.
    const small = areaOf(outline) < 8e6;
    const size = small ? 1.7 : 2.5;
    const area = `${(areaOf(outline) / 1e6).toFixed(1)} m²`;
    maskedText(canvas, name, [x, y], { size, face: "semibold", align: 0.5 });
    maskedText(canvas, small ? number : `${number}   ${area}`, [x, y - size * 1.75 * unit], {
      size: size * (small ? 0.8 : 0.7),
      align: 0.5,
    });
    if (small) maskedText(canvas, area, [x, y - size * 3.1 * unit], { size: size * (small ? 0.8 : 0.7), align: 0.5 });
  }
}

const OUTWARDS = { front: [0, -1], back: [0, 1], left: [-1, 0], right: [1, 0] };

export function drawTags(canvas) {
  canvas.layer("Door and window numbers");
  for (const { mark, side, from, to } of WINDOWS) {
    const middle = (from + to) / 2;
    const [x, y] = OUTWARDS[side];
    const reach = FACES.brick + 260;
    // On the right side `x` is 1 and the tag stands at `WIDTH + reach`; on the left it is -1,
    // which gives `-reach`.
    const at = x ? [(x > 0 ? WIDTH : 0) + x * reach, middle] : [middle, (y > 0 ? DEPTH : 0) + y * reach];
    tag(canvas, mark, at, { turn: x ? 90 : 0, size: 1.7, colour: "#4c6a80" });
  }
  for (const { mark, wall, line: place, from, to, turns, side, leaves } of DOORS) {
    const middle = (from + to) / 2;
    /** On the side to which the door doesn't open; single leaves leave room within their swing. */
    const reach = side ? -turns * 280 : -turns * (leaves === 2 ? 240 : 230);
    const at = wall === "x" ? [middle, place + reach] : [place + reach, middle];
    tag(canvas, mark, at, { turn: wall === "x" ? 0 : 90, size: 1.7 });
  }
}

export function drawSectionLine(canvas) {
  canvas.layer("Section marks");
  const y = 7600;
  const pen = dashed({ width: 0.35, colour: "#b4442c" }, 7, 1.5, 1, 1.5);
  // Both ends lie beyond the outermost dimension chains, which are 2050 out on the left and 1650
  // on the right.
  const ends = [-FACES.brick - 3250, WIDTH + FACES.brick + 2650];
  canvas.stroke(
    lines([segment(ends[0], y, -FACES.brick - 200, y), segment(WIDTH + FACES.brick + 200, y, ends[1], y)]),
    pen,
  );
  // Inside the house the same dashes go on in a thinner pen, so that the line doesn't drown the
  // plan.
  canvas.stroke(line(segment(-FACES.brick, y, WIDTH + FACES.brick, y)), { ...pen, width: 0.13 });
  for (const x of ends) sectionMark(canvas, { at: [x, y], view: "A", sheet: "A-201", looks: 90 });
}

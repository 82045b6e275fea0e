/*
 * Writes the information that lies over the drawn site: boundary, ground levels, names, survey
 * grid and dimensions. Each function sets its own layer and works in metres of the site, so they
 * share no state but the canvas. Positions come partly from the site's constants and partly from
 * numbers written here, which have to be moved by hand when the site changes.
 */
import { ACCENT, dashed } from "../drawing/canvas.mjs";
import { box, circle, contains, count, distance, line, lines, segment } from "../drawing/geometry.mjs";
import { dimensionChain, maskedText, spotLevel, tag } from "../drawing/symbols.mjs";
import { TREES } from "./planting.mjs";
import { BAYS, BOUNDARY, FLOOR_LEVEL, groundAt, HOUSE, HOUSE_OUTLINE, NEIGHBOURS, ROAD, SITE } from "./site.mjs";

export function drawBoundary(canvas) {
  canvas.layer("Boundary");
  canvas.polygon(BOUNDARY, { pen: dashed({ width: 0.5, colour: ACCENT }, 9, 1.6, 1.2, 1.6) });
  canvas.fill(
    BOUNDARY.flatMap((point) => circle(point, 0.28)),
    ACCENT,
  );
}

export function drawLevels(canvas) {
  canvas.layer("Levels");
  // Places where no ground level is written. The second box surrounds both rows of bays, which
  // reach from 81 to 111 and from 39.5 to 55.5; it does not follow BAYS by itself.
  const closed = [
    HOUSE_OUTLINE,
    box(80, 39, 112, 56),
    ...NEIGHBOURS.map(([x, y, width, depth]) => box(x, y, x + width, y + depth)),
  ];
  for (const row of count(9)) {
    for (const column of count(11)) {
      // Odd rows are shifted by 3.2 m, so the levels do not stand in straight columns.
      const point = [8 + column * 11.6 + (row % 2) * 3.2, 24.5 + row * 7.8];
      if (point[1] > 89 || closed.some((outline) => contains(outline, point))) continue;
      // Measured from 1 m to the right of the point, and with 0.9 m added to the crown.
      if (TREES.some((tree) => distance(tree.point, [point[0] + 1, point[1]]) < tree.radius + 0.9)) continue;
      spotLevel(canvas, point, groundAt(...point).toFixed(2), "#4a5056");
    }
  }
  tag(canvas, `FFL ${FLOOR_LEVEL}`, [HOUSE[0] + 6, HOUSE[1] + 5.6], { size: 1.7, colour: ACCENT });
}

export function drawNames(canvas) {
  canvas.layer("Names");
  // Options come last in the spread, so a name can replace any of the defaults.
  const name = (text, point, options) =>
    maskedText(canvas, text, point, { size: 2.4, face: "semibold", align: 0.5, ...options });
  name("Ferry Lane Library", [HOUSE[0] + 5.9, HOUSE[1] + 8.4]);
  name("Reading room roof, 3 sheds", [HOUSE[0] + 5.9, HOUSE[1] + 7.4], { size: 1.5, face: "regular" });
  name("Library square", [55.6, 31]);
  name("Car park, 24 bays", [97, 45.4], { size: 2 });
  name("Garden", [47, 78.5]);
  // ROAD is given by five points, so index 22 counts the smoothed ones; reshaping the road can
  // move its name.
  canvas.place({ at: ROAD[22], turn: 5 }, () => canvas.text("Ferry Lane", [0, 0.9], { size: 3, face: "medium" }));
  canvas.place({ at: [30, 99], turn: 2 }, () =>
    canvas.text("Saltmere Water", [0, 0], { size: 4.5, face: "light", colour: "#4d7186" }),
  );
  canvas.text("Water level +2.05, March", [30, 97.4], { size: 1.6, colour: "#4d7186" });
}

/** Crosses every 20 metres, with their coordinates at the edges. */
export function drawSurveyGrid(canvas) {
  canvas.layer("Survey grid");
  const pen = { width: 0.1, colour: "#5b6268" };
  const eastings = count(6, (index) => 12 + index * 20);
  const northings = count(5, (index) => 10 + index * 20);
  const crosses = eastings.flatMap((x) =>
    northings.flatMap((y) => [segment(x - 0.6, y, x + 0.6, y), segment(x, y - 0.6, x, y + 0.6)]),
  );
  canvas.stroke(lines(crosses), pen);
  for (const x of eastings) {
    canvas.stroke(line(segment(x, SITE.height, x, SITE.height - 1.2)), pen);
    // The first cross, at 12 m, reads 1200, and the next, at 32 m, reads 1220.
    maskedText(canvas, `X ${1200 + x - 12}`, [x, SITE.height - 2.2], { size: 1.6, align: 0.5 });
  }
  for (const y of northings) {
    canvas.stroke(line(segment(0, y, 1.2, y)), pen);
    maskedText(canvas, `Y ${3400 + y - 10}`, [1.6, y - 0.16], { size: 1.6 });
  }
}

export function drawDimensions(canvas) {
  canvas.layer("Dimensions");
  // The sign of `reach` points from the chain back towards the thing it measures.
  const chain = (along, positions, at, reach) =>
    dimensionChain(canvas, { along, positions, at, reach, places: 2, masked: false });
  const [x, y] = HOUSE;
  chain("x", [x - 0.33, x + 24.33], y + 18.6, -6);
  chain("y", [y - 0.33, y + 14.73], x - 3.6, 6);
  chain(
    "x",
    count(BAYS.count + 1, (index) => BAYS.left + index * BAYS.width),
    BAYS.lower - 1.6,
    3,
  );
  // Gives 5.00, 6.00 and 5.00: a row of bays, the lane and the other row.
  chain("y", [BAYS.lower, BAYS.lower + 5, BAYS.upper, BAYS.upper + 5], 113.4, -3);
}

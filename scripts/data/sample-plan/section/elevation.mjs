import {
  COLUMNS,
  DEPTH,
  FACES,
  LEVELS,
  OUTER_OPENINGS,
  PARTY_LINE,
  ROWS,
  SHEDS,
  UPPER_WINDOWS,
  WIDTH,
} from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, count, hatchLines, line, lines, rectangle, ring, seededRandom, segment } from "../drawing/geometry.mjs";
import { gridLine, levelMark } from "../drawing/symbols.mjs";
import { person, winterTree } from "../things/scenery.mjs";

const OUTER = FACES.brick;
const COURSES = { width: 0.07, colour: "#e0d6cd" };
const BRICK = "#f6f1ed";
const GLASS = "#dfe8ed";
const SHADE = "#a9b6be";

/** Runs along a side from left to right as it is seen from the outside. */
const AXES = {
  front: { length: WIDTH, along: (place) => place, grid: COLUMNS, names: "1234567" },
  back: { length: WIDTH, along: (place) => WIDTH - place, grid: COLUMNS, names: "1234567" },
  left: { length: DEPTH, along: (place) => DEPTH - place, grid: ROWS, names: "ABCD" },
  right: { length: DEPTH, along: (place) => place, grid: ROWS, names: "ABCD" },
};

/** One side of the house, in millimetres of the building. */
export function drawElevation(canvas, side, { trees, people }) {
  const { length } = AXES[side];
  canvas.layer("Trees and people");
  for (const [x, height, seed] of trees) winterTree(canvas, [x, LEVELS.outside], { height, seed, depth: 7 });
  canvas.layer("Walls");
  if (side === "left") drawNorthLights(canvas);
  for (const wall of wallsOf(side)) drawBrickwork(canvas, side, wall);
  drawRoofEdges(canvas, side);
  canvas.layer("Doors and windows");
  for (const opening of openingsOf(side)) drawOpening(canvas, opening);
  if (side === "front") drawCanopy(canvas);
  canvas.layer("Outside");
  /** The paving rises to the doors, so that nobody meets a step. */
  for (const { left, right } of openingsOf(side).filter(({ kind }) => kind === "door")) {
    canvas.paint(rectangle(left - 250, LEVELS.outside, right + 250, -15), { colour: "#eceeef", pen: PENS.fine });
  }
  if (side === "front")
    canvas.paint(rectangle(2800, LEVELS.outside, 16400, -15), { colour: "#eceeef", pen: PENS.fine });
  canvas.stroke(line(segment(-4600, LEVELS.outside, length + 4600, LEVELS.outside)), { width: 0.6, colour: INK });
  canvas.layer("Trees and people");
  for (const [x, options] of people) person(canvas, [x, LEVELS.outside], options);
  annotate(canvas, side);
}

function openingsOf(side) {
  const { along } = AXES[side];
  return [...OUTER_OPENINGS, ...UPPER_WINDOWS]
    .filter((opening) => opening.side === side)
    .map((opening) => {
      const [left, right] = [along(opening.from), along(opening.to)].sort((a, b) => a - b);
      return { ...opening, left, right };
    });
}

/** The saw-tooth gable, from its highest corner at the left. */
function gable() {
  const teeth = SHEDS.flatMap((x) => [
    [x - (x ? 0 : OUTER), LEVELS.ridge],
    [x + 4000, LEVELS.gutter],
  ]);
  return [[-OUTER, LEVELS.outside], ...teeth, [PARTY_LINE - OUTER, LEVELS.outside]];
}

function wallsOf(side) {
  const { along } = AXES[side];
  if (side === "left") return [box(-OUTER, LEVELS.outside, DEPTH + OUTER, LEVELS.gutter + 60)];
  if (side === "right") return [box(-OUTER, LEVELS.outside, DEPTH + OUTER, LEVELS.parapet)];
  const house = box(PARTY_LINE - OUTER, LEVELS.outside, WIDTH + OUTER, LEVELS.parapet);
  return [gable(), house].map((outline) => outline.map(([x, y]) => [along(x), y]));
}

function drawBrickwork(canvas, side, outline) {
  const holes = openingsOf(side).map(({ left, right, sill, head }) => box(left, sill, right, head));
  const inWall = holes.filter(
    ([[x]]) => x >= Math.min(...outline.map(([edge]) => edge)) && x <= Math.max(...outline.map(([edge]) => edge)),
  );
  canvas.polygon(outline, { colour: BRICK });
  canvas.stroke(lines(hatchLines([outline, ...inWall], 75, 0)), COURSES);
  const random = seededRandom(outline.length + Math.round(outline[0][0]));
  const joints = hatchLines([outline, ...inWall], 75, 0).flatMap(([[from, y], [to]]) =>
    count(Math.floor((to - from) / 900), () => {
      const x = from + random() * (to - from);
      return segment(x, y, x, y + 75);
    }),
  );
  canvas.stroke(lines(joints), COURSES);
  canvas.polygon(outline, { pen: { width: 0.35, colour: INK } });
}

/** The glass above the north wall, with the upper storey behind the sheds. */
function drawNorthLights(canvas) {
  const behind = box(-OUTER, LEVELS.ridge, DEPTH + OUTER, LEVELS.parapet);
  canvas.polygon(behind, { colour: "#faf7f4" });
  canvas.stroke(lines(hatchLines([behind], 75, 0)), { ...COURSES, colour: "#ebe4de" });
  canvas.polygon(behind, { pen: PENS.edge });
  canvas.paint(rectangle(-OUTER, LEVELS.gutter, DEPTH + OUTER, LEVELS.ridge + 60), {
    colour: "#e6e9eb",
    pen: PENS.outline,
  });
  const panes = 12;
  const width = (DEPTH + 2 * OUTER - 400) / panes;
  for (const index of count(panes)) {
    const x = -OUTER + 200 + index * width;
    canvas.paint(rectangle(x + 30, LEVELS.gutter + 400, x + width - 30, LEVELS.ridge - 400), {
      colour: GLASS,
      pen: PENS.edge,
    });
    glint(canvas, x + 30, LEVELS.gutter + 400, x + width - 30, LEVELS.ridge - 400);
  }
}

function drawRoofEdges(canvas, side) {
  const { along, length } = AXES[side];
  const cap = (from, to) => canvas.fill(rectangle(along(from), LEVELS.parapet, along(to), LEVELS.parapet + 70), INK);
  if (side === "front" || side === "back") {
    cap(PARTY_LINE - OUTER - 40, WIDTH + OUTER + 40);
    for (const x of SHEDS) {
      const start = x ? x : -OUTER;
      const slope = [
        [start - 120, LEVELS.ridge + 80],
        [x + (x + 4000 === PARTY_LINE ? 4000 - OUTER : 4000), LEVELS.gutter + (x + 4000 === PARTY_LINE ? 165 : 0)],
      ];
      const outline = [...slope, ...slope.map(([a, b]) => [a, b - 190]).reverse()];
      canvas.fill(ring(outline.map(([a, b]) => [along(a), b])), "#56616a");
    }
  } else cap(-OUTER - 40, length + OUTER + 40);
  if (side === "left")
    canvas.fill(rectangle(-OUTER - 40, LEVELS.gutter + 60, length + OUTER + 40, LEVELS.gutter + 140), INK);
}

/** Two strokes across a pane. */
function glint(canvas, left, bottom, right, top) {
  const size = Math.min(right - left, top - bottom) * 0.4;
  canvas.stroke(
    lines([
      segment(left + size * 0.4, top - size * 1.2, left + size * 1.2, top - size * 0.4),
      segment(left + size * 0.4, top - size * 1.5, left + size * 1.5, top - size * 0.4),
    ]),
    { width: 0.07, colour: "#8fa0aa" },
  );
}

function drawOpening(canvas, { left, right, sill, head, kind, panes = 1, leaves = 1, type }) {
  canvas.paint(rectangle(left, sill, right, head), { colour: PAPER, pen: PENS.outline });
  if (kind === "louvre") {
    canvas.stroke(lines(hatchLines([box(left, sill, right, head)], 90, 0)), PENS.edge);
    return;
  }
  const solid = type.startsWith("Steel");
  const parts = kind === "entrance" ? [300, 900, 900, 300] : count(kind === "door" ? leaves : panes, () => 1);
  const whole = parts.reduce((sum, part) => sum + part, 0);
  let x = left;
  for (const part of parts) {
    const next = x + ((right - left) * part) / whole;
    const pane = [x + 65, sill + (kind === "window" ? 65 : 90), next - 65, head - 65];
    canvas.paint(rectangle(...pane), { colour: solid ? "#c9cfd3" : GLASS, pen: PENS.fine });
    if (solid) canvas.stroke(lines(hatchLines([box(...pane)], 110, 0)), PENS.fine);
    else glint(canvas, ...pane);
    x = next;
  }
  /** The shade of the reveal; light comes from the upper left. */
  canvas.fill(
    ring([
      [left, head],
      [right, head],
      [right, head - 130],
      [left + 110, head - 130],
      [left + 110, sill],
      [left, sill],
    ]),
    SHADE,
  );
  canvas.stroke(rectangle(left, sill, right, head), PENS.outline);
  if (kind === "window" && sill > 0)
    canvas.paint(rectangle(left - 50, sill - 60, right + 50, sill), { colour: "#e6e9eb", pen: PENS.edge });
}

function drawCanopy(canvas) {
  canvas.fill(rectangle(12300, 2700, 15700, 2560), SHADE);
  canvas.paint(rectangle(12300, 2760, 15700, 2950), { colour: "#56616a", pen: PENS.outline });
  canvas.text("LIBRARY", [14000, 3150], { size: 4.2, face: "semibold", align: 0.5 });
  canvas.paint([...rectangle(12340, LEVELS.outside, 12420, 2760), ...rectangle(15580, LEVELS.outside, 15660, 2760)], {
    colour: PAPER,
    pen: PENS.edge,
  });
}

function annotate(canvas, side) {
  const { along, grid, names, length } = AXES[side];
  canvas.layer("Grid");
  const top = LEVELS.parapet + 900;
  for (const index of [0, grid.length - 1]) {
    gridLine(canvas, names[index], [along(grid[index]), LEVELS.parapet + 250], [along(grid[index]), top]);
  }
  canvas.layer("Levels");
  const right = length + OUTER + 500;
  const levels = [
    [LEVELS.parapet, "+7.950"],
    [LEVELS.ground, "±0.000"],
  ];
  if (side === "left") levels.push([LEVELS.gutter, "+4.650"]);
  else levels.push([3600, "+3.600"]);
  for (const [level, height] of levels) levelMark(canvas, { at: [right, level], height });
}

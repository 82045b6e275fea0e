import { DEPTH, FACES, SIDES, WALLS, WIDTH } from "../building.mjs";
import { ACCENT, PENS } from "../drawing/canvas.mjs";
import { between, line, rectangle, segment } from "../drawing/geometry.mjs";
import * as materials from "../drawing/materials.mjs";
import { FIELD, heading, openSheet, rule, SHEET, swatch } from "../drawing/sheet.mjs";
import { sectionMark, viewTitle } from "../drawing/symbols.mjs";
import { FLOOR_LEVEL } from "../site/site.mjs";
import { drawElevation } from "./elevation.mjs";
import { drawSection } from "./section.mjs";

const NOTES = [
  `Levels are in metres above the finished ground floor, which lies ${FLOOR_LEVEL} above the sea. Dimensions are in millimetres.`,
  "Section A is marked on the ground floor plan, A-101.",
  "Foundations rest on firm gravel. The engineer looks at the ground before concrete is cast.",
  "Brickwork is laid in courses of 75. Openings begin and end on a course.",
  "Roof lights of the sheds look to the north and open for smoke.",
];

const KEY = [
  { text: "Concrete", draw: swatch(materials.concrete) },
  { text: "Concrete block", draw: swatch(materials.masonry) },
  { text: "Facing brick", draw: swatch(materials.brick) },
  { text: "Rigid insulation", draw: swatch(materials.board) },
  {
    text: "Mineral wool",
    draw: swatch((canvas, [a, b, c, d]) => materials.wool(canvas, [between(a, d), between(b, c)], 5.5)),
  },
  { text: "Timber", draw: swatch(materials.timber) },
  { text: "Gravel or hard core", draw: swatch(materials.hardCore) },
  { text: "Ground", draw: swatch(materials.earth) },
];

/** From the top or the outside, with thicknesses in millimetres. */
const BUILD_UPS = [
  ["R1", "Roof of the sheds", ["Standing seam zinc, 35", "Battens, 60", "Rigid insulation, 220", "Spruce panels, 120"]],
  ["R2", "Flat roof", ["Gravel and sedum, 90", "Waterproofing, 15", "Rigid insulation, 220", "Concrete, 225"]],
  [
    "F1",
    "Ground floor",
    ["Oak, 20", "Screed with heating, 65", "Rigid insulation, 150", "Concrete, 200", "Hard core, 150"],
  ],
  ["F2", "First floor", ["Oak, 20", "Screed with heating, 65", "Impact insulation, 40", "Concrete, 225"]],
  ["W1", "Outer wall", ["Facing brick, 110", "Mineral wool, 150", "Concrete block, 140"]],
];

function drawBuildUps(canvas, { left, right, top }) {
  rule(canvas, top);
  heading(canvas, "Build-ups", top - 8);
  const heights = [0, 0];
  BUILD_UPS.forEach(([mark, name, layers], index) => {
    const column = index % 2;
    const x = left + (column * (right - left + 4)) / 2;
    const y = top - 17 - heights[column];
    canvas.text(mark, [x, y], { size: 2.2, face: "semibold" });
    canvas.text(name, [x + 9, y], { size: 2.2, face: "semibold" });
    layers.forEach((layer, row) => {
      canvas.text(layer, [x + 9, y - 4.8 - row * 4.3], { size: 2.2 });
    });
    heights[column] += layers.length * 4.3 + 10.5;
  });
}

/** The house from above with the places from which it is seen. */
function drawViewKey(canvas, { left, right, bottom }) {
  rule(canvas, bottom + 118);
  heading(canvas, "Where the views are taken", bottom + 110);
  canvas.place({ at: [(left + right) / 2 - 40, bottom + 36], scale: 1 / 300 }, () => {
    const outer = FACES.brick;
    canvas.paint(rectangle(-outer, -outer, WIDTH + outer, DEPTH + outer), { colour: "#eceeef", pen: PENS.outline });
    for (const { wall, line: place, from, to } of WALLS.filter(({ kind }) => kind === "block")) {
      canvas.stroke(line(wall === "x" ? segment(from, place, to, place) : segment(place, from, place, to)), PENS.edge);
    }
    const cut = { width: 0.3, colour: ACCENT, dash: [4, 1, 0.6, 1] };
    canvas.stroke(line(segment(-2600, 7600, WIDTH + 2600, 7600)), cut);
    for (const x of [-4200, WIDTH + 4200]) sectionMark(canvas, { at: [x, 7600], view: "A", sheet: "A-201", looks: 90 });
    const marks = [
      [[6000, -4600], 90],
      [[-4200, 1500], 0],
      [[18000, DEPTH + 4600], -90],
      [[WIDTH + 4200, 1500], 180],
    ];
    marks.forEach(([at, looks], index) => {
      sectionMark(canvas, { at, view: String(index + 1), sheet: "A-201", looks });
    });
  });
}

const SECTION = { at: [112, 372], scale: 50 };
const ELEVATION_SCALE = 100;
/** Trees as `[x, height, seed]`, people as `[x, options]`. */
const ELEVATIONS = [
  {
    side: "front",
    at: [78, 199],
    trees: [
      [-2500, 6900, 3],
      [5200, 9600, 4],
      [27300, 6800, 5],
    ],
    people: [
      [9300, {}],
      [9900, { figure: "skirt", lean: -0.02 }],
      [16100, { lean: 0.02 }],
      [-1600, { figure: "skirt" }],
    ],
  },
  {
    side: "left",
    at: [430, 199],
    trees: [
      [-2500, 6900, 13],
      [17600, 8000, 14],
    ],
    people: [
      [8100, { lean: 0.02 }],
      [-1500, { figure: "skirt" }],
    ],
  },
  {
    side: "back",
    at: [78, 59],
    trees: [
      [-2500, 6900, 6],
      [18200, 9700, 7],
      [27200, 6700, 8],
    ],
    people: [
      [11600, { figure: "skirt" }],
      [12250, { height: 1150 }],
      [-1500, { lean: -0.02 }],
    ],
  },
  {
    side: "right",
    at: [430, 59],
    trees: [
      [-2500, 6700, 9],
      [17700, 8100, 10],
    ],
    people: [
      [8800, { lean: -0.02 }],
      [-1500, { figure: "skirt" }],
    ],
  },
];

export function sectionSheet(faces) {
  const sheet = {
    number: "A-201",
    title: "Section and elevations",
    scales: "1:50, 1:100",
    size: [SHEET.width, SHEET.height],
    notes: NOTES,
    key: KEY,
    column: (canvas, place) => {
      drawBuildUps(canvas, place);
      drawViewKey(canvas, place);
    },
    revisions: [
      ["P01", "2025-11-07", "First issue for comment", "ML"],
      ["P02", "2026-02-13", "Panels and lift head on the roof", "ML"],
      ["P03", "2026-03-16", "Issued for tender", "IO"],
    ],
  };
  const { canvas } = openSheet(faces, sheet);
  canvas.place({ at: SECTION.at, scale: 1 / SECTION.scale }, () => drawSection(canvas));
  for (const { side, at, ...scenery } of ELEVATIONS) {
    canvas.place({ at, scale: 1 / ELEVATION_SCALE }, () => drawElevation(canvas, side, scenery));
  }
  canvas.layer("Sheet");
  viewTitle(canvas, {
    at: [30, 322],
    mark: "A",
    name: "Section A",
    scale: SECTION.scale,
    width: 165,
    metres: [0, 1, 2, 3, 4, 5],
  });
  const elevations = ELEVATIONS.map(({ side, at: [x, y] }, index) => {
    const name = `${SIDES[side]} elevation`;
    const scale = ELEVATION_SCALE;
    viewTitle(canvas, { at: [x - 46, y - 16], mark: String(index + 1), name, scale, width: 130, metres: [0, 2, 4, 6] });
    const right = index % 2 ? FIELD.right : ELEVATIONS[1].at[0] - 50;
    return { name, scale, unit: "mm", box: [x - 48, y - 26, right, y + 104] };
  });
  const view = { scale: SECTION.scale, unit: "mm" };
  return {
    ...sheet,
    canvas,
    views: [
      { ...view, name: "Sheet", box: [0, 0, SHEET.width, SHEET.height] },
      { ...view, name: "Section A", box: [FIELD.left, 312, FIELD.right, FIELD.top] },
      ...elevations,
    ],
  };
}

/*
 * Builds the sheet that carries the site plan, with its notes, key and tables. The sheet's
 * description is handed to openSheet, which gives back the canvas; the plan, its title and the
 * north arrow are then drawn on that canvas. Sheet positions are in millimetres and the plan is in
 * metres, so the scale joins the two. The tables and the plan read the same site data, which keeps
 * areas and counts in agreement with the drawing.
 */
import { NORTH } from "../building.mjs";
import { ACCENT, dashed, PENS } from "../drawing/canvas.mjs";
import { areaOf, between, circle } from "../drawing/geometry.mjs";
import { FIELD, openSheet, rule, SHEET, table } from "../drawing/sheet.mjs";
import { northArrow, spotLevel, viewTitle } from "../drawing/symbols.mjs";
import { pipe } from "../things/outdoors.mjs";
import { crown } from "../things/scenery.mjs";
import { FOUL_WATER, SHAFTS, SURFACE_WATER } from "./drains.mjs";
import { isYoung, TREES } from "./planting.mjs";
import { BAYS, BOUNDARY, FLOOR_LEVEL, HOUSE_OUTLINE, PLAZA, SITE } from "./site.mjs";
import { drawSitePlan } from "./sitePlan.mjs";

/**
 * One metre becomes 1000 / 200 = 5 mm on the sheet. The "1:200" in the sheet's description and the
 * 5 in `sampleOf` are written out and must change with it.
 */
const SCALE = 200;
const ORIGIN = [FIELD.left, 44];

const NOTES = [
  `Levels and dimensions are in metres. Levels are above the sea; the ground floor lies at ${FLOOR_LEVEL}.`,
  "The survey was made in September 2025. Contours stand 0.10 apart, with every fifth one drawn heavier.",
  "Pipes are shown where they are known. Open the ground by hand within 1.00 of them.",
  "Trees that stay are fenced off at the edge of their crowns before work begins.",
  "Paving falls at least 1:80 away from the house, and nowhere more than 1:20.",
  "CL is the level of a cover, IL that of the pipe in its shaft.",
];

const middle = ([x1, y1, x2, y2]) => [(x1 + x2) / 2, (y1 + y2) / 2];
/**
 * A line through the middle of a place, from its left side to its right.
 */
const across = ([x1, y1, x2, y2]) => [
  [x1, (y1 + y2) / 2],
  [x2, (y1 + y2) / 2],
];
const stroke = (pen) => (canvas, place) => canvas.polyline(across(place), pen);
/** Pipes are drawn in metres, so that their arrows keep their size. */
const sampleOf = (pen) => (canvas, place) =>
  canvas.place({ scale: 5 }, () => {
    // Divided by 5 because the surrounding scale multiplies by 5, so the sample still fills its
    // place. `pipe` leaves out the arrow on stretches under 6 m, which means a place needs 30 mm
    // to show one.
    const [start, end] = across(place).map(([x, y]) => [x / 5, y / 5]);
    pipe(canvas, [start, end], pen);
    // The empty dash keeps the shaft's outline solid even where the pipe's pen is dashed.
    canvas.paint(circle(between(start, end, 0.1), 0.4), { colour: "#ffffff", pen: { ...pen, dash: [] } });
  });
const tree = (radius, colour) => (canvas, place) => crown(canvas, middle(place), { radius, seed: 4, colour });

/**
 * Each `draw` takes the canvas and its place as `[x1, y1, x2, y2]`, in the units of the sheet.
 */
const KEY = [
  { text: "Boundary of the site", draw: stroke(dashed({ width: 0.5, colour: ACCENT }, 5, 1, 0.8, 1)) },
  { text: "Contour", draw: stroke({ width: 0.18, colour: "#a08f70" }) },
  { text: "Level of the ground", draw: (canvas, place) => spotLevel(canvas, [place[0] + 3, place[1] + 2], "4.50") },
  { text: "Kerb or edge of a path", draw: stroke(PENS.fine) },
  { text: "Surface water", draw: sampleOf(SURFACE_WATER) },
  { text: "Foul water", draw: sampleOf(FOUL_WATER) },
  { text: "Tree that stays", draw: tree(3.6, "#dde7d7") },
  { text: "New tree", draw: tree(2.6, "#eaf1e4") },
];

/**
 * The outline must be in metres. The house measures 24.66 by 15.06, which gives "371 m²".
 */
const squareMetres = (outline) => `${Math.round(areaOf(outline)).toLocaleString("en-GB")} m²`;

/**
 * The order counts here and in the next list: it decides which trees are reckoned to which kind.
 */
const OLD_TREES = [
  ["Common alder", "Alnus glutinosa"],
  ["White willow", "Salix alba"],
  ["English oak", "Quercus robur"],
];
const NEW_TREES = [
  ["Field maple", "Acer campestre"],
  ["Silver birch", "Betula pendula"],
  ["Bird cherry", "Prunus padus"],
  ["Rowan", "Sorbus aucuparia"],
];

/** Every kind with the widest of its crowns; the kinds take turns along the site. */
function treeRows() {
  const rowsOf = (kinds, trees) =>
    kinds.map((names, kind) => {
      // The index runs through the given list, not through TREES: of seven old trees the first
      // kind gets numbers 0, 3 and 6, the others two each. Every kind needs at least one tree,
      // since the maximum of nothing is -Infinity and would be printed.
      const own = trees.filter((_, index) => index % kinds.length === kind);
      return [...names, (2 * Math.max(...own.map(({ radius }) => radius))).toFixed(1), String(own.length)];
    });
  return [
    ...rowsOf(
      OLD_TREES,
      TREES.filter((entry) => !isYoung(entry)),
    ),
    ...rowsOf(NEW_TREES, TREES.filter(isYoung)),
  ];
}

function drawFigures(canvas, { left, right, top }) {
  rule(canvas, top);
  // Each table returns where it ends, and the next one starts 9 below, so the three must be drawn
  // in this order. The widths in each add up to the whole column.
  const end = table(canvas, {
    at: [left, top - 5],
    title: "Site in figures",
    widths: [right - left - 40, 40],
    heads: ["What", "How much"],
    rows: [
      ["Site", squareMetres(BOUNDARY)],
      ["House, on the ground", squareMetres(HOUSE_OUTLINE)],
      ["Library square", squareMetres(PLAZA)],
      ["Parking bays, two of them wide enough for wheelchairs", String(BAYS.count * 2)],
      ["Bicycle stands", "11"],
      ["Trees that stay", String(TREES.filter((entry) => !isYoung(entry)).length)],
      ["New trees", String(TREES.filter(isYoung).length)],
    ],
  });
  const shaftsEnd = table(canvas, {
    at: [left, end - 9],
    title: "Shafts",
    widths: [20, right - left - 95, 25, 25, 25],
    heads: ["No.", "Water", "Cover", "Pipe", "Depth"],
    rows: SHAFTS.map(({ name, pen, cover, invert }) => {
      const levels = [cover, invert, cover - invert].map((level) => level.toFixed(2));
      // Compares the pen object itself, so a shaft must carry SURFACE_WATER and not a copy with
      // the same values.
      return [name, pen === SURFACE_WATER ? "Surface" : "Foul", ...levels];
    }),
  });
  table(canvas, {
    at: [left, shaftsEnd - 9],
    title: "Trees",
    widths: [right - left - 95, 45, 25, 25],
    heads: ["Kind", "Latin name", "Crown, m", "Number"],
    rows: treeRows(),
  });
}

export function siteSheet(faces) {
  const sheet = {
    number: "A-301",
    title: "Site plan",
    scales: "1:200",
    size: [SHEET.width, SHEET.height],
    notes: NOTES,
    key: KEY,
    column: drawFigures,
    revisions: [
      ["P01", "2025-11-07", "First issue for comment", "ML"],
      ["P02", "2026-02-27", "Drains and car park revised", "ML"],
      ["P03", "2026-03-16", "Issued for tender", "IO"],
    ],
  };
  const { canvas } = openSheet(faces, sheet);
  canvas.place({ at: ORIGIN, scale: 1000 / SCALE }, () => drawSitePlan(canvas));
  canvas.layer("Sheet");
  viewTitle(canvas, {
    at: [30, 28],
    mark: "1",
    name: "Site plan",
    scale: SCALE,
    width: 190,
    metres: [0, 5, 10, 15, 20],
  });
  northArrow(canvas, [FIELD.right - 26, 27], NORTH);
  const view = { scale: SCALE, unit: "m" };
  // The upper edge of the plan on the sheet: 44 + 108 × 5 = 584.
  const top = ORIGIN[1] + (SITE.height * 1000) / SCALE;
  return {
    ...sheet,
    canvas,
    views: [
      { ...view, name: "Sheet", box: [0, 0, SHEET.width, SHEET.height] },
      { ...view, name: "Site plan", box: [FIELD.left, ORIGIN[1], FIELD.right, top] },
    ],
  };
}

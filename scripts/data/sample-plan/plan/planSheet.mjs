/*
 * Composes sheet A-101 from the ground floor plan, the door, window and room schedules, and a side
 * column with a location plan and a wall detail. `planSheet` describes the sheet as data, has
 * `openSheet` make the canvas from it, and then draws the plan, its title, the north arrow and the
 * schedules on that canvas. The result is the description together with the canvas and a list of
 * views, whose boxes are in sheet millimetres. The schedules are filled from the same building
 * data as the tags on the plan, so marks agree in both.
 */
import { DOORS, NORTH, ROOMS, WINDOWS } from "../building.mjs";
import { PENS } from "../drawing/canvas.mjs";
import { drawDetail } from "../drawing/detail.mjs";
import { areaOf, between } from "../drawing/geometry.mjs";
import { brick, concrete, masonry, partition, wool } from "../drawing/materials.mjs";
import { COLUMN, FIELD, heading, openSheet, rule, SHEET, swatch, table } from "../drawing/sheet.mjs";
import { northArrow, tag, viewTitle } from "../drawing/symbols.mjs";
import { SITE } from "../site/site.mjs";
import { drawGroundFloor } from "./groundFloorPlan.mjs";
import { drawJamb, JAMB } from "./jambDetail.mjs";
import { drawLocation } from "./locationPlan.mjs";

/**
 * Sets the size of the plan, its title and its views. The text `scales` in `planSheet` is written
 * separately and has to be changed with it.
 */
const SCALE = 50;
/** Where grid lines 1 and A cross, in millimetres on the sheet. */
const ORIGIN = [112, 243];

/**
 * Door marks and sheet numbers are plain text here, so a new mark in the building data has to be
 * carried over by hand.
 */
const NOTES = [
  "All dimensions are in millimetres and are taken to the structure, not to finishes.",
  "Work to the written dimensions. Check them on site before anything is made, and tell the architect of any difference.",
  "Grid lines run through the middle of the load-bearing leaf. Openings in walls are structural sizes, width by height.",
  "Doors marked FD30S and FD60S are fire doors with smoke seals and closers. Doors D-107 and D-115 open without a key.",
  "Air handling unit AHU-1 stands on rubber mounts. Its ducts rise beside the lift.",
  "Read this sheet with A-201 (section and elevations) and A-301 (site plan).",
  "Furniture is shown for the size of the rooms only.",
];

const inMiddle = ([x1, y1, x2, y2]) => [(x1 + x2) / 2, (y1 + y2) / 2];

/**
 * An entry draws into the place that it is given. The functions inside `swatch` get four corners
 * instead, and join side a–d to side b–c for a line through the middle.
 */
const KEY = [
  { text: "Concrete block, 140", draw: swatch(masonry) },
  { text: "Facing brick, 110", draw: swatch(brick) },
  {
    text: "Mineral wool, 150",
    draw: swatch((canvas, [a, b, c, d]) => wool(canvas, [between(a, d), between(b, c)], 5.5)),
  },
  { text: "Concrete cast in place", draw: swatch(concrete) },
  { text: "Stud partition, 100", draw: swatch(partition) },
  {
    text: "Glazed screen",
    draw: swatch((canvas, [a, b, c, d]) => canvas.polyline([between(a, d), between(b, c)], PENS.outline)),
  },
  { text: "Door, see schedule", draw: (canvas, place) => tag(canvas, "D-101", inMiddle(place), { size: 1.7 }) },
  {
    text: "Window, see schedule",
    // The colour repeats that of the window tags on the plan; change both together.
    draw: (canvas, place) => tag(canvas, "W-101", inMiddle(place), { size: 1.7, colour: "#4c6a80" }),
  },
];

const PLASTER = ["Plaster, painted", "Acoustic plaster"];
/**
 * Floor, walls and ceiling, in the order of the last three columns of the room schedule. A room
 * whose `finish` has no entry here makes the spread in `drawSchedules` throw.
 */
const FINISHES = {
  stone: ["Terrazzo slabs, 900 × 600", ...PLASTER],
  mat: ["Entrance matting", "Glass", "Acoustic plaster"],
  board: ["Oak boards, oiled", ...PLASTER],
  parquet: ["Oak parquet, herringbone", "Plaster, painted", "Spruce boards"],
  tile: ["Porcelain tiles, 200 × 200", "Tiles to 2100", "Moisture board, painted"],
  none: ["Concrete, sealed", "Fair-faced block", "Concrete"],
};

/**
 * Width by height. A window from 1000 to 2200 with its sill at 800 and its head at 2300 gives
 * "1200 × 1500"; without a sill the height counts from 0.
 */
const opening = ({ from, to, head, sill = 0 }) => `${to - from} × ${head - sill}`;

function drawSchedules(canvas) {
  canvas.layer("Schedules");
  // The three tables stand side by side with gaps of 15: the doors are 156 wide and end at 186,
  // the windows run from 201 to 335, and the rooms from 350 to 662. A wider column has to be made
  // up for in the tables to its right.
  const top = 129;
  table(canvas, {
    at: [30, top],
    title: "Doors",
    widths: [15, 43, 25, 15, 42, 16],
    heads: ["No.", "Place", "Opening", "Leaves", "Type", "Fire"],
    rows: DOORS.map((door) => [door.mark, door.room, opening(door), String(door.leaves), door.type, door.fire || "–"]),
  });
  table(canvas, {
    at: [201, top],
    title: "Windows",
    widths: [16, 37, 25, 14, 42],
    heads: ["No.", "Room", "Opening", "Sill", "Type"],
    rows: WINDOWS.map((window) => [window.mark, window.room, opening(window), String(window.sill), window.type]),
  });
  table(canvas, {
    at: [350, top],
    title: "Rooms",
    widths: [15, 46, 24, 76, 72, 79],
    heads: ["No.", "Room", "Area, m²", "Floor", "Walls", "Ceiling"],
    rows: ROOMS.map(({ number, name, outline, finish }) => [
      number,
      name,
      (areaOf(outline) / 1e6).toFixed(1),
      ...FINISHES[finish],
    ]),
  });
}

export function planSheet(faces) {
  const sheet = {
    number: "A-101",
    title: "Ground floor plan",
    scales: "1:50",
    size: [SHEET.width, SHEET.height],
    notes: NOTES,
    key: KEY,
    // Stacked upwards from `bottom`: the location plan at 8, its heading at 122, the rule at 130
    // and the detail from 140. The location plan is placed without a scale, so one unit of the
    // site takes one millimetre, which at 1:1000 is a metre.
    column: (canvas, { left, right, bottom }) => {
      rule(canvas, bottom + 130);
      heading(canvas, "Location, 1:1000", bottom + 122);
      const at = [(left + right - SITE.width) / 2, bottom + 8];
      canvas.place({ at }, () => drawLocation(canvas));
      const box = [...at, at[0] + SITE.width, at[1] + SITE.height];
      const detail = { name: "Outer wall at a window", scale: 5, region: JAMB, at: [left, bottom + 140] };
      return [drawDetail(canvas, detail, () => drawJamb(canvas)), { name: "Location", scale: 1000, unit: "m", box }];
    },
    revisions: [
      ["P01", "2025-11-07", "First issue for comment", "ML"],
      ["P02", "2026-01-23", "Stair and lift turned, WC 2 added", "ML"],
      ["P03", "2026-03-16", "Issued for tender", "IO"],
    ],
  };
  const { canvas, columnViews } = openSheet(faces, sheet);
  // The plan is drawn in real millimetres and shrunk here: a wall of 10000 becomes 200 on the
  // sheet.
  canvas.place({ at: ORIGIN, scale: 1 / SCALE }, () => drawGroundFloor(canvas));
  canvas.layer("Sheet");
  viewTitle(canvas, {
    at: [30, 148],
    mark: "1",
    name: "Ground floor plan",
    scale: SCALE,
    width: 165,
    metres: [0, 1, 2, 3, 4, 5],
  });
  northArrow(canvas, [COLUMN - 26, 152], NORTH);
  drawSchedules(canvas);
  const view = { scale: SCALE, unit: "mm" };
  return {
    ...sheet,
    canvas,
    views: [
      { ...view, name: "Sheet", box: [0, 0, SHEET.width, SHEET.height] },
      { ...view, name: "Ground floor plan", box: [FIELD.left, 140, FIELD.right, FIELD.top] },
      { ...view, name: "Schedules", box: [FIELD.left, FIELD.bottom, FIELD.right, 132] },
      ...columnViews,
    ],
  };
}

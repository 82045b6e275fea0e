/*
 * Furnishes the ground floor from lists of things with fixed places in millimetres of the
 * building. One loop moves the canvas to each place and lets the thing draw itself there, so a
 * piece is moved or turned by editing its entry. The reception counter and the plant room are
 * drawn by hand because they mix such things with plain shapes. Layers are switched between the
 * groups, and whatever is drawn next falls on the layer chosen last.
 */
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { circle, count, line, lines, rectangle, segment } from "../drawing/geometry.mjs";
import { tag } from "../drawing/symbols.mjs";
import * as furniture from "../things/furniture.mjs";

/** `[thing, [x, y], turn, options]` */
const READING_ROOM = [
  ...count(4, (index) => [furniture.bookcase, [1400 + index * 1750, 5950], 90, { width: 2700, seed: index + 1 }]),
  ...[2000, 6000, 10000].map((x) => [furniture.readingTable, [x, 12300], 0, { width: 2700, depth: 1100, seats: 3 }]),
  [furniture.bookshelf, [300, 4870], 0, { width: 7200, seed: 11, back: true }],
  [furniture.bookshelf, [11930, 5200], 90, { width: 6300, seed: 12 }],
  [furniture.armchair, [8900, 7500], -60],
  [furniture.armchair, [8900, 8500], -120],
  [furniture.armchair, [10700, 7500], 60],
  [furniture.armchair, [10700, 8500], 120],
  [furniture.roundTable, [9800, 8000], 0, { radius: 350, seats: 0 }],
  [furniture.pottedPlant, [11350, 5150], 0, { seed: 5 }],
  [furniture.pottedPlant, [450, 10400], 0, { seed: 6 }],
  [furniture.pottedPlant, [8000, 10700], 0, { seed: 7 }],
];

const CAFE = [
  [furniture.worktop, [2600, 900], 90, { width: 2200, depth: 620 }],
  [furniture.roundTable, [4300, 1050], 0, { radius: 380, seats: 3, turn: 0.5 }],
  [furniture.roundTable, [6050, 1050], 0, { radius: 380, seats: 3, turn: 1.2 }],
  [furniture.diningTable, [4200, 3880], 0, { width: 1400, depth: 750, seats: 2 }],
  [furniture.diningTable, [6150, 3880], 0, { width: 1400, depth: 750, seats: 2 }],
];

/**
 * The sink and the hob are handed to the worktop as drawing functions with a distance `at`, so
 * they have no place of their own in the list and move with the worktop.
 */
const KITCHEN = [
  [
    furniture.worktop,
    [100, 4730],
    0,
    {
      width: 1900,
      fittings: [
        { at: 600, draw: furniture.sink },
        { at: 1500, draw: furniture.hob },
      ],
    },
  ],
  [furniture.worktop, [70, 70], 90, { width: 2300 }],
  [furniture.fridge, [2350, 430], 0],
];

const FOYER = [
  [furniture.sofa, [8500, 3950], -90, { width: 1100, seats: 2 }],
  [furniture.pottedPlant, [11500, 450], 0, { seed: 8 }],
  [furniture.pottedPlant, [8480, 450], 0, { seed: 9 }],
];

/**
 * The desks stand in two pairs: those at y 2100 share their x with those at 1290 and are turned by
 * 180 degrees. The table is given the office chair through `draw`.
 */
const OFFICES = [
  [furniture.desk, [17000, 1290], 0],
  [furniture.desk, [18900, 1290], 0],
  [furniture.desk, [17000, 2100], 180],
  [furniture.desk, [18900, 2100], 180],
  [furniture.bookshelf, [16100, 4400], 0, { width: 2500, seed: 21 }],
  [
    furniture.diningTable,
    [22000, 2150],
    0,
    { width: 2700, depth: 1150, seats: 4, ends: 2, draw: furniture.officeChair },
  ],
];

/**
 * The beanbags are scattered by two lists of offsets read with the same index: index 1 gives 12820
 * + 620 and 9950 + 420, so the bag lies at [13440, 10370] with seed 4. A sixth bag needs a sixth
 * number in both lists, or its place becomes NaN.
 */
const CHILDREN = [
  [furniture.storySteps, [13720, 9700], 0, { radius: 900, rows: 3, depth: 340 }],
  ...count(5, (index) => [
    furniture.beanbag,
    [12820 + [0, 620, 1300, 1900, 950][index], 9950 + [150, 420, 420, 130, 40][index]],
    0,
    { seed: index + 3 },
  ]),
  [furniture.bookshelf, [19930, 10000], 90, { width: 4100, seed: 31 }],
  [furniture.roundTable, [18700, 10900], 0, { radius: 450, seats: 5 }],
  [furniture.roundTable, [18700, 12600], 0, { radius: 450, seats: 5, turn: 0.6 }],
  [furniture.bookcase, [14000, 13000], 0, { width: 1800, seed: 33 }],
];

const SANITARY = [
  [furniture.toilet, [20200, 9530], 0],
  [furniture.washbasin, [21800, 8600], -90, { width: 450, depth: 350 }],
  [furniture.turningCircle, [20750, 8100], 0],
  [furniture.toilet, [22375, 9530], 0],
  [furniture.washbasin, [22850, 8450], -90, { width: 400, depth: 280 }],
  [furniture.toilet, [23440, 9530], 0],
  [furniture.washbasin, [23930, 8450], -90, { width: 400, depth: 280 }],
];

/**
 * These have a negative y, while the lists for indoors keep to positive places.
 */
const OUTSIDE = [
  [furniture.roundTable, [4400, -1250], 0, { radius: 330, seats: 3 }],
  [furniture.roundTable, [6400, -1250], 0, { radius: 330, seats: 3, turn: 0.9 }],
  [furniture.sofa, [9900, -1550], 180, { width: 2200, seats: 3 }],
];

function put(canvas, things) {
  // An entry may leave out its options; the thing is then called with undefined and has to do with
  // its own defaults.
  for (const [draw, at, turn, options] of things) canvas.place({ at, turn }, () => draw(canvas, options));
}

export function furnish(canvas) {
  canvas.layer("Furniture");
  for (const things of [READING_ROOM, CAFE, KITCHEN, FOYER, OFFICES, CHILDREN, OUTSIDE]) put(canvas, things);
  // Sets no layer itself, so it has to come before the switch to the sanitary fittings to count as
  // furniture.
  drawReception(canvas);
  canvas.layer("Sanitary fittings");
  put(canvas, SANITARY);
  // Switches to the layer of the services and leaves it chosen on return.
  drawPlant(canvas);
}

function drawReception(canvas) {
  canvas.paint(rectangle(9300, 2450, 11700, 3150), { colour: "#ffffff", pen: PENS.fine });
  // Parts off a strip 250 deep along the lower edge of the counter, which is 700 deep in all.
  canvas.stroke(lines([segment(9300, 2700, 11700, 2700)]), PENS.faint);
  put(canvas, [
    [furniture.officeChair, [9950, 3450], 180],
    [furniture.officeChair, [11050, 3450], 180],
  ]);
}

function drawPlant(canvas) {
  canvas.layer("Services");
  canvas.place({ at: [20250, 12950] }, () => furniture.airHandlingUnit(canvas, { width: 2900, depth: 1250 }));
  canvas.place({ at: [20550, 11900] }, () => furniture.cylinder(canvas, { radius: 380 }));
  canvas.place({ at: [21400, 11900] }, () => furniture.cylinder(canvas, { radius: 330 }));
  // Has to follow the cylinder of radius 330 with the same centre, to lie on top of it.
  canvas.stroke(circle([21400, 11900], 90), PENS.fine);
  canvas.paint(rectangle(23550, 13000, 23930, 14200), { colour: PAPER, pen: PENS.edge });
  canvas.stroke(line(segment(23550, 13600, 23930, 13600)), PENS.fine);
  for (const [name, at] of [
    ["AHU-1", [21700, 12720]],
    ["HWC-1", [20550, 11330]],
    ["BUF-1", [21400, 11330]],
    ["MCC-1", [23400, 12780]],
  ]) {
    // The place is in millimetres of the building but the size in millimetres on paper. The two
    // cylinder tags stand 570 below the centres, beyond the radii of 380 and 330.
    tag(canvas, name, at, { size: 1.7 });
  }
}

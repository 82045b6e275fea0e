/*
 * Draws a cut through the outer wall beside a window, layer by layer: the leaves of the wall, the
 * frame with its glass, then dimensions and notes. The main faces come from the building's own
 * figures, while the profiles of frame and sash are fixed coordinates that fit each other to the
 * millimetre. Moving one of them means moving its neighbours too.
 */
import { FACES } from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, count, hatchLines, lines, rectangle, ring, segment } from "../drawing/geometry.mjs";
import { board, brick, masonry, timber, wool } from "../drawing/materials.mjs";
import { dimensionChain, noteLine } from "../drawing/symbols.mjs";

const LEFT = -480;
const RIGHT = 340;
/**
 * The faces are counted towards the outside; the minus sign puts the outside at the bottom and
 * keeps these four in rising order.
 */
const [OUTSIDE, INSULATION, BLOCK, INSIDE] = [-FACES.brick, -FACES.insulation, -FACES.block, -FACES.inner];
/**
 * The note "Plaster, 15" repeats this number as text and has to be changed with it.
 */
const PLASTER = 15;
const JOINT = 12;

/**
 * What the detail shows, in millimetres: the edge of the opening is at 0, the outside at the bottom. The room at the top is
 * for the name and scale that the application writes over the view.
 */
export const JAMB = [LEFT, OUTSIDE - 105, 250, INSIDE + 215];

/** The outer wall and the frame of a window, cut across. */
export function drawJamb(canvas) {
  canvas.layer("Walls");
  drawLeaves(canvas);
  canvas.layer("Doors and windows");
  drawFrame(canvas);
  drawGlass(canvas);
  canvas.layer("Dimensions");
  // The positions must rise, as each figure is the next minus the last. With a reach of 0 the
  // witness lines shrink to nothing and only the chain and its slashes remain.
  dimensionChain(canvas, { along: "y", positions: [OUTSIDE, INSULATION, BLOCK, INSIDE], at: LEFT + 60, reach: 0 });
  canvas.layer("Notes");
  for (const [text, from, to] of [
    ["Plaster, 15", [-290, INSIDE + 8], [-250, INSIDE + 70]],
    ["Frame, larch with aluminium", [60, -120], [30, INSIDE + 70]],
    ["Insulated cavity closer", [-25, -180], [35, -305]],
    ["Foam and tape", [6, -190], [35, -265]],
    ["Facing brick, flush joints", [-290, -290], [-250, OUTSIDE - 60]],
  ]) {
    noteLine(canvas, text, from, to);
  }
}

function drawLeaves(canvas) {
  // The wool is a line along the middle of the cavity, as wide as the cavity, and stops at -45
  // where the closer begins.
  wool(canvas, segment(LEFT, (INSULATION + BLOCK) / 2, -45, (INSULATION + BLOCK) / 2), BLOCK - INSULATION);
  for (const [length, from, to, material] of [
    [225, OUTSIDE, INSULATION, brick],
    [450, BLOCK, INSIDE, masonry],
  ]) {
    for (const index of count(4)) {
      // The 10 leaves a joint: bricks run from -215 to 0, then from -440 to -225. Four of either
      // kind reach past the left edge of the view.
      const stone = box(-length * (index + 1) + 10, from, -length * index, to);
      material(canvas, stone);
      canvas.polygon(stone, { pen: PENS.cut });
    }
  }
  const closer = box(-45, INSULATION, 0, BLOCK);
  board(canvas, closer);
  canvas.polygon(closer, { pen: PENS.outline });
  // The plaster turns the corner and runs into the opening down to -105, 5 short of the frame.
  // Being 15 thick, it covers the joint of 12.
  const plaster = [
    [LEFT - 20, INSIDE],
    [0, INSIDE],
    [0, -105],
    [PLASTER, -105],
    [PLASTER, INSIDE + PLASTER],
    [LEFT - 20, INSIDE + PLASTER],
  ];
  canvas.polygon(plaster, { colour: "#e6e9eb", pen: PENS.outline });
}

/** The fixed frame, the sash that shuts against it, and the metal that keeps the rain off both. */
function drawFrame(canvas) {
  // Frame and sash are stepped alike and stay 4 apart: 78 to 82, 64 to 68 and -160 to -156.
  const [frame, sash] = [
    [
      [JOINT, -200],
      [78, -200],
      [78, -160],
      [64, -160],
      [64, -110],
      [JOINT, -110],
    ],
    [
      [82, -208],
      [150, -208],
      [150, -186],
      [136, -186],
      [136, -128],
      [150, -128],
      [150, -104],
      [68, -104],
      [68, -156],
      [82, -156],
    ],
  ];
  const foam = box(0, -200, JOINT, -110);
  canvas.polygon(foam, { colour: "#f1e3b4" });
  canvas.stroke(lines(hatchLines([foam], 5, 45)), PENS.hatch);
  for (const part of [frame, sash]) {
    timber(canvas, part);
    canvas.polygon(part, { pen: PENS.cut });
  }
  canvas.paint([...rectangle(-6, -212, 78, -204), ...rectangle(82, -220, 152, -212)], {
    colour: "#66757f",
    pen: PENS.edge,
  });
  // Each seal is 5 wide and centred on a gap of 4, so it laps half a millimetre into both sides.
  const seals = [
    [66, -132],
    [80, -182],
    [66, -112],
  ];
  canvas.fill(
    seals.flatMap(([x, y]) => rectangle(x - 2.5, y - 6, x + 2.5, y + 6)),
    INK,
  );
  canvas.paint(
    ring([
      [0, -204],
      [-6, -220],
      [-14, -220],
      [-14, INSULATION],
      [0, INSULATION],
    ]),
    { colour: INK },
  );
}

function drawGlass(canvas) {
  for (const y of [-182, -160, -138]) {
    canvas.paint(rectangle(140, y, RIGHT, y + 5), { colour: "#cfe0e8", pen: PENS.edge });
  }
  // The spacers fill the 17 between the panes: -177 to -160 and -155 to -138.
  canvas.paint([...rectangle(146, -177, 158, -160), ...rectangle(146, -155, 158, -138)], {
    colour: PAPER,
    pen: PENS.edge,
  });
  canvas.stroke(
    lines([segment(PLASTER, INSIDE + 45, RIGHT, INSIDE + 45), segment(0, OUTSIDE - 40, RIGHT, OUTSIDE - 40)]),
    PENS.fine,
  );
}

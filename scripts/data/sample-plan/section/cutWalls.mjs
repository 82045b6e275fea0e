import { FACES, LEVELS, PARTY_LINE, STOREY, WIDTH, WINDOWS } from "../building.mjs";
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import { box, line, lines, rectangle, segment } from "../drawing/geometry.mjs";
import { brick, concrete, earth, masonry, partition, wool } from "../drawing/materials.mjs";

const FOOTINGS = [
  [0, 500, 200],
  [PARTY_LINE, 450, 130],
  [WIDTH, 500, 200],
];

export function drawFoundations(canvas) {
  const bottom = LEVELS.foundation;
  canvas.layer("Hatching");
  earth(canvas, [
    [-4250, LEVELS.outside],
    [27700, LEVELS.outside],
    [27700, bottom - 450],
    [-4250, bottom - 450],
  ]);
  canvas.layer("Walls");
  canvas.stroke(line(segment(-4250, LEVELS.outside, -FACES.brick, LEVELS.outside)), { width: 0.6, colour: INK });
  canvas.stroke(line(segment(WIDTH + FACES.brick, LEVELS.outside, 27700, LEVELS.outside)), { width: 0.6, colour: INK });
  for (const [x, spread, half] of FOOTINGS) {
    const lean = x === 0 ? -130 : x === WIDTH ? 130 : 0;
    const footing = box(x + lean - spread, bottom, x + lean + spread, bottom + 400);
    concrete(canvas, footing);
    canvas.polygon(footing, { pen: PENS.cut });
    const plinth = box(x + lean - half, bottom + 400, x + lean + half, -85);
    masonry(canvas, plinth);
    canvas.polygon(plinth, { pen: PENS.cut });
  }
}

/** One leaf after the other of an outer wall whose outside lies to the left (-1) or right (1). */
function drawOuterWall(canvas, x, side, from, to) {
  const leaf = (near, far) => box(x + side * near, from, x + side * far, to);
  brick(canvas, leaf(FACES.insulation, FACES.brick));
  canvas.polygon(leaf(FACES.block, FACES.insulation), { colour: PAPER });
  const middle = x + side * ((FACES.block + FACES.insulation) / 2);
  wool(canvas, segment(middle, from, middle, to), FACES.insulation - FACES.block);
  masonry(canvas, leaf(FACES.inner, FACES.block));
  canvas.polygon(leaf(FACES.block, FACES.insulation), { pen: PENS.edge });
  canvas.polygon(leaf(FACES.inner, FACES.brick), { pen: PENS.cut });
}

function drawCutWindow(canvas, x, side, sill, head) {
  const at = (near, far, from, to) => rectangle(x + side * near, from, x + side * far, to);
  canvas.paint(at(FACES.inner - 40, 105, sill - 35, sill), { colour: PAPER, pen: PENS.edge });
  canvas.paint(at(205, FACES.brick + 45, sill - 40, sill), { colour: INK, pen: PENS.edge });
  canvas.paint([...at(110, 210, sill, sill + 70), ...at(110, 210, head - 70, head)], { colour: PAPER, pen: PENS.edge });
  canvas.stroke(
    lines([148, 172].map((near) => segment(x + side * near, sill + 70, x + side * near, head - 70))),
    PENS.edge,
  );
  canvas.paint(at(FACES.inner, FACES.block, head, head + 215), { colour: "#b9bfc4", pen: PENS.cut });
}

export function drawWalls(canvas) {
  const window = WINDOWS.find(({ mark }) => mark === "W-114");
  drawOuterWall(canvas, 0, -1, LEVELS.outside - 60, window.sill);
  drawOuterWall(canvas, 0, -1, window.head, LEVELS.gutter + 120);
  drawCutWindow(canvas, 0, -1, window.sill, window.head);
  drawOuterWall(canvas, WIDTH, 1, LEVELS.outside - 60, STOREY + 800);
  drawOuterWall(canvas, WIDTH, 1, STOREY + 2700, LEVELS.parapet);
  drawCutWindow(canvas, WIDTH, 1, STOREY + 800, STOREY + 2700);
  drawInnerWall(canvas, PARTY_LINE, -85, LEVELS.gutter - 200, masonry, 140);
  drawOuterWall(canvas, PARTY_LINE, -1, LEVELS.gutter - 200, LEVELS.parapet);
  for (const x of [21850, 22900]) drawInnerWall(canvas, x, 0, STOREY - 350, partition, 100);
  drawInnerWall(canvas, 20000, STOREY, LEVELS.roof - 550, partition, 100);
}

function drawInnerWall(canvas, x, from, to, material, thickness) {
  const outline = box(x - thickness / 2, from, x + thickness / 2, to);
  material(canvas, outline);
  canvas.polygon(outline, { pen: material === partition ? PENS.edge : PENS.cut });
}

import { LEVELS, PARTY_LINE, STAIR, STOREY, WIDTH } from "../building.mjs";
import { PAPER, PENS } from "../drawing/canvas.mjs";
import { count, lines, rectangle, segment } from "../drawing/geometry.mjs";
import { drawBeyond, drawScenery } from "./beyond.mjs";
import { drawLayers, GROUND_FLOOR, UPPER_FLOOR } from "./buildUps.mjs";
import { drawFlatRoof, drawSheds } from "./cutRoofs.mjs";
import { drawLift, drawStair } from "./cutStair.mjs";
import { drawFoundations, drawWalls } from "./cutWalls.mjs";
import { annotate } from "./sectionLabels.mjs";

/** Section A, 7600 behind grid line A, looking to the back: x along the front, y upwards. */
export function drawSection(canvas) {
  drawScenery(canvas);
  drawBeyond(canvas);
  canvas.layer("Walls");
  drawFoundations(canvas);
  drawLayers(canvas, 70, PARTY_LINE - 70, LEVELS.ground, GROUND_FLOOR);
  drawLayers(canvas, PARTY_LINE + 70, 17600, LEVELS.ground, GROUND_FLOOR);
  drawLayers(canvas, 19600, WIDTH - 70, LEVELS.ground, GROUND_FLOOR);
  drawLayers(canvas, STAIR.right, 17600, STOREY, UPPER_FLOOR);
  drawLayers(canvas, 19600, WIDTH - 70, STOREY, UPPER_FLOOR);
  drawWalls(canvas);
  drawSheds(canvas);
  drawFlatRoof(canvas);
  drawLift(canvas);
  drawStair(canvas);
  drawCeilings(canvas);
  annotate(canvas);
}

/** Suspended ceilings with the ducts above them. */
function drawCeilings(canvas) {
  canvas.layer("Services");
  const ceilings = [
    [15850, 17600, 2700],
    [19600, 21800, 2500],
    [21900, 22850, 2500],
    [22950, WIDTH - 70, 2500],
    [15850, 17600, STOREY + 2850],
    [19600, 19950, STOREY + 2850],
    [20050, WIDTH - 70, STOREY + 2850],
  ];
  for (const [left, right, level] of ceilings) {
    canvas.paint(rectangle(left, level, right, level + 25), { colour: PAPER, pen: PENS.fine });
    const hangers = count(Math.max(1, Math.floor((right - left) / 600)), (index) => left + 250 + index * 600);
    const top = level > STOREY ? LEVELS.roof - 225 : STOREY - 350;
    canvas.stroke(lines(hangers.map((x) => segment(x, level + 25, x, top))), PENS.faint);
  }
  for (const [x, y, width, height] of [
    [16250, 2830, 700, 300],
    [20300, 2680, 600, 300],
    [21150, 2720, 350, 250],
    [16250, STOREY + 2900, 700, 220],
    [21000, STOREY + 2900, 600, 220],
  ]) {
    canvas.paint(rectangle(x, y, x + width, y + height), { colour: "#e9f0f3", pen: PENS.edge });
    canvas.stroke(lines([segment(x, y, x + width, y + height), segment(x, y + height, x + width, y)]), PENS.faint);
  }
}

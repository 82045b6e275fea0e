/*
 * Puts the whole site plan together in metres, from the ground up to the lettering. What belongs
 * to the land is drawn within the frame, because road, bank and water run past its edges; the grid
 * and the dimensions follow outside that limit. The order of calls decides what lies on top, and
 * the frame's outline comes last.
 */
import { PENS } from "../drawing/canvas.mjs";
import { box } from "../drawing/geometry.mjs";
import * as outdoors from "../things/outdoors.mjs";
import { drawDrains } from "./drains.mjs";
import { drawTrees } from "./planting.mjs";
import { drawForecourt, drawParking, drawRoads } from "./roads.mjs";
import { drawRoofs } from "./roofPlan.mjs";
import { NEIGHBOURS, SITE } from "./site.mjs";
import { drawBoundary, drawDimensions, drawLevels, drawNames, drawSurveyGrid } from "./siteLabels.mjs";
import { drawContours, drawGround, drawWater } from "./terrain.mjs";

export function drawSitePlan(canvas) {
  const frame = box(0, 0, SITE.width, SITE.height);
  // drawGround sets no layer of its own and relies on this one.
  canvas.layer("Ground");
  canvas.within(frame, () => {
    drawGround(canvas);
    drawContours(canvas);
    drawWater(canvas);
    drawRoads(canvas);
    drawForecourt(canvas);
    drawParking(canvas);
    drawNeighbours(canvas);
    drawDrains(canvas);
    drawTrees(canvas);
    drawRoofs(canvas);
    drawBoundary(canvas);
    drawLevels(canvas);
    drawNames(canvas);
  });
  drawSurveyGrid(canvas);
  drawDimensions(canvas);
  canvas.layer("Sheet");
  canvas.polygon(frame, { pen: PENS.outline });
}

function drawNeighbours(canvas) {
  canvas.layer("Buildings");
  // All shades go down before the first roof. Number 6 starts at x 22, where number 4 ends, and
  // its shade reaches back to 20.6; in a single loop it would fall on the finished roof of number
  // 4.
  for (const [x, y, width, depth] of NEIGHBOURS) {
    canvas.polygon(
      [
        [x, y],
        [x - 1.4, y + 1.6],
        [x - 1.4, y + depth + 1.6],
        [x + width - 1.4, y + depth + 1.6],
        [x + width, y + depth],
      ],
      { colour: "#d7dcd9" },
    );
  }
  for (const [x, y, width, depth, name] of NEIGHBOURS) {
    canvas.place({ at: [x, y] }, () => outdoors.pitchedRoof(canvas, { width, depth, name }));
  }
}

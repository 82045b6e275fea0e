/*
 * Draws the whole ground floor from the bottom up, so the order of the calls decides what covers
 * what. Finishes and furniture come first, then the walls, then the openings that are painted over
 * the walls, and the labels last.
 */
import { DOORS, ROOMS, WINDOWS } from "../building.mjs";
import { drawFloor } from "./floors.mjs";
import { furnish } from "./furnishing.mjs";
import { drawInnerWalls } from "./innerWalls.mjs";
import { drawDoor, drawEntranceScreen, drawWindow } from "./openings.mjs";
import { drawOuterWall } from "./outerWall.mjs";
import { drawDimensions, drawGrid, drawRoomNames, drawSectionLine, drawTags } from "./planLabels.mjs";
import { drawLift, drawStair } from "./stairAndLift.mjs";
import { drawForecourt } from "./surroundings.mjs";

/** The ground floor, cut a metre above it, in millimetres of the building. */
export function drawGroundFloor(canvas) {
  canvas.layer("Floor finishes");
  for (const room of ROOMS) drawFloor(canvas, room);
  drawForecourt(canvas);
  furnish(canvas);
  drawStair(canvas);
  drawLift(canvas);
  drawInnerWalls(canvas);
  drawOuterWall(canvas);
  // The functions for windows, doors and the entrance screen choose no layer, so this one has to
  // be set before them.
  canvas.layer("Doors and windows");
  for (const opening of WINDOWS) drawWindow(canvas, opening);
  drawEntranceScreen(canvas);
  for (const door of DOORS) drawDoor(canvas, door);
  drawGrid(canvas);
  drawDimensions(canvas);
  drawRoomNames(canvas);
  drawTags(canvas);
  drawSectionLine(canvas);
}

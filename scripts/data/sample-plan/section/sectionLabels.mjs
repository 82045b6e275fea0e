import { COLUMNS, FACES, LEVELS, STOREY, WIDTH } from "../building.mjs";
import { callout, dimensionChain, gridLine, levelMark } from "../drawing/symbols.mjs";

export function annotate(canvas) {
  canvas.layer("Grid");
  COLUMNS.forEach((x, index) => {
    gridLine(canvas, String(index + 1), [x, LEVELS.foundation - 350], [x, 9350]);
  });
  canvas.layer("Dimensions");
  const { ground, gutter, ridge, roof, parapet, foundation } = LEVELS;
  const chain = (along, positions, at, reach) => dimensionChain(canvas, { along, positions, at, reach });
  chain("x", COLUMNS, 8950, -4);
  chain("y", [ground, 600, 2700, gutter, ridge], -1050, 8);
  chain("y", [ground, STOREY, roof, parapet], WIDTH + 1150, -8);
  chain("y", [ground, 2700], 9900, 0);
  chain("y", [ground, 2500], 21000, 0);
  canvas.layer("Notes");
  callout(canvas, "R1", [5900, 5450], [6500, 7150]);
  callout(canvas, "R2", [20450, 7330], [20450, 8450]);
  callout(canvas, "F1", [2600, -160], [3000, -1050]);
  callout(canvas, "F2", [23300, 3420], [23500, 2880]);
  callout(canvas, "W1", [24145, 1900], [24720, 1450]);
  canvas.layer("Levels");
  const metres = (level) => `${level < 0 ? "–" : level > 0 ? "+" : "±"}${(Math.abs(level) / 1000).toFixed(3)}`;
  for (const [level, name] of [
    [parapet, "Top of parapet"],
    [roof, "Roof, top of slab"],
    [STOREY, "First floor"],
    [ground, "Ground floor"],
    [foundation, "Foundation, underside"],
  ]) {
    levelMark(canvas, { at: [WIDTH + 1500, level], to: WIDTH + FACES.brick + 200, height: metres(level), name });
  }
  for (const [level, name] of [
    [ridge, "Ridge of the sheds"],
    [gutter, "Gutter"],
  ]) {
    levelMark(canvas, { at: [-1400, level], to: -FACES.brick - 200, height: metres(level), name, left: true });
  }
}

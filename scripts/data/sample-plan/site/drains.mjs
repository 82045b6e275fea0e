import { PAPER } from "../drawing/canvas.mjs";
import { beside, circle, rectangle } from "../drawing/geometry.mjs";
import { maskedText } from "../drawing/symbols.mjs";
import { pipe } from "../things/outdoors.mjs";
import { groundAt, ROAD } from "./site.mjs";

export const SURFACE_WATER = { width: 0.3, colour: "#3f7fa3", dash: [4, 1.4] };
export const FOUL_WATER = { width: 0.3, colour: "#8a5a34", dash: [4, 1.4, 0.8, 1.4] };
/** The sewer below the road. */
const SEWER = beside(ROAD, -1);

/** A shaft is named, placed and drawn with the pen of its pipes; levels are metres above the sea. */
const shaft = (name, point, pen) => {
  const cover = groundAt(...point);
  return { name, point, pen, cover, invert: cover - 1.25 - point[1] / 200 };
};

export const SHAFTS = [
  shaft("S1", [40.2, 62.6], SURFACE_WATER),
  shaft("S2", [68.2, 62.6], SURFACE_WATER),
  shaft("S3", [76, 52.8], SURFACE_WATER),
  shaft("S4", [76, 78], SURFACE_WATER),
  shaft("F1", [68.2, 55], FOUL_WATER),
  shaft("F2", [70, 39], FOUL_WATER),
  shaft("F3", SEWER[24], FOUL_WATER),
];

export function drawDrains(canvas) {
  canvas.layer("Drainage");
  const at = Object.fromEntries(SHAFTS.map(({ name, point }) => [name, point]));
  pipe(canvas, [at.S1, at.S2], SURFACE_WATER);
  pipe(canvas, [[110, 48.5], [76, 48.5], at.S3, [76, 66]], SURFACE_WATER);
  pipe(canvas, [at.S2, [76, 66], at.S4, [76, 92.8]], SURFACE_WATER);
  pipe(canvas, [at.F1, [70, 50], at.F2, at.F3], FOUL_WATER);
  pipe(
    canvas,
    [46, 38, 31, 24, 16, 8, 1].map((index) => SEWER[index]),
    FOUL_WATER,
  );
  for (const x of [84, 94, 104]) {
    canvas.paint(rectangle(x - 0.3, 48.2, x + 0.3, 48.8), { colour: PAPER, pen: { ...SURFACE_WATER, dash: [] } });
  }
  for (const { name, point, pen, cover, invert } of SHAFTS) {
    const [x, y] = point;
    const { colour } = pen;
    canvas.paint(circle(point, 0.6), { colour: PAPER, pen: { width: 0.25, colour } });
    maskedText(canvas, name, [x + 1, y + 0.35], { size: 1.7, face: "semibold", colour });
    maskedText(canvas, `CL ${cover.toFixed(2)}`, [x + 1, y - 0.2], { size: 1.35, colour });
    maskedText(canvas, `IL ${invert.toFixed(2)}`, [x + 1, y - 0.72], { size: 1.35, colour });
  }
}

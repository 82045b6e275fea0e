import { PAPER, PENS } from "../drawing/canvas.mjs";
import {
  band,
  beside,
  between,
  box,
  count,
  distance,
  hatchLines,
  lines,
  seededRandom,
  segment,
} from "../drawing/geometry.mjs";
import * as outdoors from "../things/outdoors.mjs";
import { drawShade } from "./roofPlan.mjs";
import { BAYS, DRIVE, GARDEN_PATH, HOUSE, PLAZA, PROMENADE, ROAD, SPUR } from "./site.mjs";

export function drawRoads(canvas) {
  canvas.layer("Roads and paths");
  canvas.polygon(band(ROAD, -5.6, 5.6), { colour: "#f7f7f6" });
  const slabs = ROAD.slice(0, -1).flatMap((start, index) => {
    const end = ROAD[index + 1];
    const steps = Math.round(distance(start, end) / 0.6);
    return count(steps, (step) => between(start, end, step / steps));
  });
  for (const side of [-1, 1]) {
    const [near, far] = [beside(slabs, side * 3.4), beside(slabs, side * 5.4)];
    canvas.stroke(lines(near.map((point, index) => [point, far[index]])), PENS.hatch);
  }
  canvas.polygon(band(ROAD, -3.25, 3.25), { colour: "#e4e7e9" });
  for (const edge of [-5.5, -3.4, -3.25, 3.25, 3.4, 5.5]) canvas.polyline(beside(ROAD, edge), PENS.fine);
  canvas.polyline(ROAD, { width: 0.4, colour: PAPER, dash: [10, 7] });
  for (const [path, half] of [
    [PROMENADE, 1.5],
    [GARDEN_PATH, 0.9],
    [SPUR, 0.9],
  ]) {
    const outline = band(path, -half, half);
    canvas.polygon(outline, { colour: "#f8f6f1" });
    for (const edge of [-half, half]) canvas.polyline(beside(path, edge), PENS.fine);
    const random = seededRandom(path.length);
    const grit = path.slice(1).flatMap((end, index) =>
      count(22, () => {
        const [[x, y]] = beside([between(path[index], end, random()), end], (random() * 2 - 1) * half * 0.9);
        return segment(x, y, x + 0.06, y + 0.05);
      }),
    );
    canvas.stroke(lines(grit), { width: 0.12, colour: "#d3ccbd" });
  }
}

export function drawForecourt(canvas) {
  canvas.layer("Roads and paths");
  canvas.polygon(PLAZA, { colour: "#f7f6f3" });
  canvas.stroke(lines([...hatchLines([PLAZA], 0.6, 0), ...hatchLines([PLAZA], 1.2, 90)]), PENS.floor);
  canvas.polygon(PLAZA, { pen: PENS.edge });
  const apron = box(HOUSE[0] - 2.2, HOUSE[1] - 0.33, HOUSE[0] + 26.5, HOUSE[1] + 17);
  canvas.polygon(apron, { colour: "#f7f6f3" });
  canvas.stroke(lines([...hatchLines([apron], 0.6, 0), ...hatchLines([apron], 0.6, 90)]), PENS.floor);
  canvas.polygon(apron, { pen: PENS.fine });
  drawShade(canvas);
  canvas.layer("Outdoor furniture");
  for (const x of [41, 46, 62.5]) canvas.place({ at: [x, 33.5] }, () => outdoors.bench(canvas));
  for (const x of [41, 46, 62.5]) canvas.place({ at: [x, 27.5] }, () => outdoors.bench(canvas));
  canvas.place({ at: [60.5, 42] }, () => outdoors.bicycles(canvas, 11));
  for (const [x, y] of [
    [45, 72],
    [64, 74],
    [80, 73.5],
    [29.5, 55],
  ]) {
    canvas.place({ at: [x, y], turn: 8 }, () => outdoors.bench(canvas));
  }
}

export function drawParking(canvas) {
  canvas.layer("Parking");
  const { left, width, depth, count: bays, lower, upper } = BAYS;
  const right = left + width * bays;
  canvas.polygon(DRIVE, { colour: "#e9ebec" });
  for (const bottom of [lower, upper]) {
    const rows = box(left, bottom, right, bottom + depth);
    canvas.polygon(rows, { colour: "#f0f1f0" });
    canvas.stroke(lines([...hatchLines([rows], 0.4, 45), ...hatchLines([rows], 0.4, 135)]), PENS.floor);
  }
  canvas.polygon(DRIVE, { pen: PENS.fine });
  canvas.place({ at: [left, upper] }, () => outdoors.parkingRow(canvas, { bays, width, depth }));
  canvas.place({ at: [left, lower + depth], mirror: true }, () => outdoors.parkingRow(canvas, { bays, width, depth }));
  const colours = ["#f7f8f8", "#c9d0d5", "#e6dcd2", "#dfe6ea"];
  for (const index of [2, 3, 5, 6, 8, 11]) {
    canvas.place({ at: [left + width * (index + 0.5), upper + 2.45] }, () => outdoors.car(canvas, colours[index % 4]));
  }
  for (const index of [0, 1, 4, 7, 9, 10]) {
    canvas.place({ at: [left + width * (index + 0.5), lower + 2.5], turn: 180 }, () =>
      outdoors.car(canvas, colours[(index + 1) % 4]),
    );
  }
  for (const index of [0, 1]) {
    canvas.place({ at: [left + width * (index + 0.5), upper + 2.2] }, () => outdoors.wheelchair(canvas));
  }
  for (const [way, side, flip] of [
    [40, -1.7, 0],
    [27, 1.7, 180],
    [11, -1.7, 0],
  ]) {
    const [start, end] = [ROAD[way], ROAD[way + 1]];
    const turn = (Math.atan2(end[1] - start[1], end[0] - start[0]) * 180) / Math.PI - 90 + flip;
    canvas.place({ at: beside([start, end], side)[0], turn }, () => outdoors.car(canvas, colours[way % 4]));
  }
}

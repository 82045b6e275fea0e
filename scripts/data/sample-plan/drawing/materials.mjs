import { PAPER, PENS } from "./canvas.mjs";
import { areaOf, contains, count, distance, hatchLines, lines, pairs, polar, ring, seededRandom } from "./geometry.mjs";

/**
 * The materials of cut parts. Each is painted into an outline of the drawing at hand, without an edge, and its pattern
 * keeps its size on paper whatever the scale.
 */

const hatched = (colour, spacing, degrees, pen) => (canvas, outline) => {
  canvas.polygon(outline, { colour });
  for (const angle of degrees) canvas.stroke(lines(hatchLines([outline], spacing * canvas.millimetre, angle)), pen);
};

export const masonry = (canvas, outline) => canvas.polygon(outline, { colour: "#4a5157" });
export const brick = hatched("#ece5df", 0.8, [45], { width: 0.1, colour: "#c9bbb0" });
export const partition = hatched("#f3f4f5", 0.9, [135], PENS.hatch);
export const timber = hatched("#efe6d6", 0.55, [8], { width: 0.08, colour: "#cfbf9e" });
export const membrane = (canvas, outline) => canvas.polygon(outline, { colour: "#22262a" });
export const hardCore = hatched("#e6e4e0", 1.5, [30, 90, 150], { width: 0.1, colour: "#bcb9b2" });

/** A place within an outline for each of `perMillimetre` of its area on paper. */
function scattered(canvas, outline, perMillimetre) {
  const xs = outline.map(([x]) => x);
  const ys = outline.map(([, y]) => y);
  const [left, bottom, width, height] = [
    Math.min(...xs),
    Math.min(...ys),
    Math.max(...xs) - Math.min(...xs),
    Math.max(...ys) - Math.min(...ys),
  ];
  const random = seededRandom(Math.round(areaOf(outline)) + outline.length);
  const tries = Math.round((width * height * perMillimetre) / canvas.millimetre ** 2);
  return count(tries, () => [left + random() * width, bottom + random() * height, random()]).filter((point) =>
    contains(outline, point),
  );
}

/** Concrete with its stones. */
export function concrete(canvas, outline) {
  const unit = canvas.millimetre;
  canvas.polygon(outline, { colour: "#d5d9dc" });
  const stones = scattered(canvas, outline, 0.55).map(([x, y, chance]) => {
    const size = (0.12 + chance * 0.32) * unit;
    return ring(count(3, (corner) => polar([x, y], size, chance * 40 + corner * 2.1)));
  });
  canvas.stroke(stones.flat(), { width: 0.08, colour: "#a5acb1" });
}

/** Mineral wool: a loop that runs to and fro along the middle of a layer. */
export function wool(canvas, path, thickness) {
  const half = thickness * 0.46;
  const shape = [];
  for (const [start, end] of pairs(path)) {
    const length = distance(start, end);
    const loops = Math.max(2, Math.round(length / (thickness * 0.42)));
    const [cos, sin] = [(end[0] - start[0]) / length, (end[1] - start[1]) / length];
    const point = (along, across) => [start[0] + along * cos - across * sin, start[1] + along * sin + across * cos];
    const step = length / loops;
    shape.push(["M", ...point(0, -half)]);
    for (const index of count(loops)) {
      const side = index % 2 ? -half : half;
      const [from, to] = [step * index, step * (index + 1)];
      shape.push(["C", ...point(from + step * 1.3, -side), ...point(to - step * 1.3, side), ...point(to, side)]);
    }
  }
  canvas.stroke(shape, { width: 0.1, colour: "#b3b9be" });
}

/** Rigid boards of insulation. */
export const board = hatched("#f6efd9", 1.1, [45, 135], { width: 0.08, colour: "#dccfa2" });

/** Soil below a line: tufts of short strokes. */
export function earth(canvas, outline) {
  const unit = canvas.millimetre;
  canvas.polygon(outline, { colour: "#f3f1ee" });
  const strokes = scattered(canvas, outline, 0.035).flatMap(([x, y, chance]) =>
    count(3, (index) => {
      const start = [x + index * 0.75 * unit, y];
      return [start, polar(start, 2.1 * unit, chance < 0.5 ? 0.8 : 2.3)];
    }),
  );
  canvas.stroke(lines(strokes), { width: 0.1, colour: "#c9c3ba" });
}

export const blank = (canvas, outline) => canvas.polygon(outline, { colour: PAPER });

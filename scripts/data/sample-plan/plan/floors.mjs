/*
 * Turns the finish of a room into line segments and strokes them in the floor pen. Each pattern
 * takes the outline and returns segments; the caller has chosen the layer beforehand. Lengths are
 * millimetres of the building.
 */
import { PENS } from "../drawing/canvas.mjs";
import { clipped, count, hatchLines, lines, segment } from "../drawing/geometry.mjs";

function bounds(outline) {
  const xs = outline.map(([x]) => x);
  const ys = outline.map(([, y]) => y);
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
}

const BLOCK = { width: 115, length: 575 };

/** Herringbone: two blocks at right angles, repeated along both diagonals. */
function parquet(outline) {
  const { width, length } = BLOCK;
  const room = bounds(outline);
  const [left, bottom, right, top] = room;
  // Strips step down to the right and steps climb to the right, so their numbers follow from width
  // plus height. A room of 6000 by 4000 gets 11 strips, -5 to 5, and steps from -56 to 55.
  const strips = Math.ceil((right - left + top - bottom) / (2 * length)) + 2;
  const steps = Math.ceil((right - left + top - bottom) / (2 * width)) + 12;
  const edges = [];
  for (const strip of count(strips, (index) => index - Math.ceil((top - bottom) / (2 * length)) - 1)) {
    for (const step of count(2 * steps, (index) => index - steps)) {
      const x = left + step * width + strip * length;
      const y = bottom + step * width - strip * length;
      if (x > right || y > top || x + length < left || y + length + width < bottom) continue;
      // Four edges are enough for two blocks, since the neighbouring repeats draw the rest.
      edges.push(
        segment(x, y, x + length, y),
        segment(x, y, x, y + width),
        segment(x, y + width, x + width, y + width),
        segment(x, y + width, x, y + width + length),
      );
    }
  }
  return edges.map((edge) => clipped(edge, room)).filter(Boolean);
}

/** Boards along x whose ends are set off from row to row. */
function boards(outline, width = 180, length = 2200) {
  const [left, bottom, right, top] = bounds(outline);
  const ends = count(Math.ceil((top - bottom) / width), (row) => {
    // The joints move by 733 a row: 0, 733, 1466, 2199, then 732.
    const first = left + ((row * 733) % length);
    const y = Math.ceil(bottom / width) * width + row * width;
    return count(Math.ceil((right - first) / length), (index) => {
      const x = first + index * length;
      return segment(x, y, x, Math.min(y + width, top));
    });
  });
  // Rows start at the first multiple of the width, so the last may lie above the room: from 100 to
  // 500 they start at 180, 360 and 540, and 540 is dropped.
  return [...hatchLines([outline], width, 0), ...ends.flat().filter(([[, y]]) => y < top)];
}

const tiles = (width, height) => (outline) => [
  ...hatchLines([outline], height, 0),
  ...hatchLines([outline], width, 90),
];

const FINISHES = {
  parquet,
  board: boards,
  tile: tiles(200, 200),
  stone: tiles(900, 600),
  paving: tiles(600, 300),
  mat: (outline) => hatchLines([outline], 45, 90),
  none: () => [],
};

export function drawFloor(canvas, { finish, outline }) {
  canvas.stroke(lines(FINISHES[finish](outline)), PENS.floor);
}

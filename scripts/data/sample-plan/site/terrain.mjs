/*
 * Draws the land itself: ground with grass, water and contours. The heights come from groundAt, so
 * the contours follow the same surface as the written levels. drawContours changes the layer,
 * which is why drawWater sets "Ground" again before it covers the far side of the bank.
 */
import { PENS } from "../drawing/canvas.mjs";
import { beside, box, contains, count, lines, rectangle, seededRandom, segment } from "../drawing/geometry.mjs";
import * as outdoors from "../things/outdoors.mjs";
import { BANK, BOUNDARY, groundAt, SITE } from "./site.mjs";

export function drawGround(canvas) {
  canvas.polygon(box(0, 0, SITE.width, SITE.height), { colour: "#f4f6f2" });
  canvas.polygon(BOUNDARY, { colour: "#edf2e9" });
  /** Tufts of grass. */
  const random = seededRandom(77);
  // Points outside the boundary are dropped after the draw, so fewer than 1500 remain and a
  // changed boundary does not shift the others.
  const tufts = count(1500, () => [random() * SITE.width, random() * 88]).filter((point) => contains(BOUNDARY, point));
  canvas.stroke(
    lines(tufts.flatMap(([x, y]) => [segment(x, y, x - 0.14, y + 0.35), segment(x + 0.12, y, x + 0.2, y + 0.4)])),
    { width: 0.08, colour: "#c7d3c0" },
  );
}

export function drawWater(canvas) {
  canvas.layer("Ground");
  // BANK runs from left to right, so the far corners follow from right to left; the other way
  // round the outline would cross itself.
  canvas.polygon([...BANK, [137, 115], [-6, 115]], { colour: "#e2ecf1" });
  canvas.polyline(BANK, { width: 0.35, colour: "#5f7f90" });
  canvas.polyline(beside(BANK, -0.8), PENS.fine);
  outdoors.ripples(canvas, BANK, 18);
}

/** The line on which the ground has a height, found from x to x. */
function contour(level) {
  return count(88, (index) => {
    const x = -1 + index * 1.55;
    let [low, high] = [-30, 125];
    // Halving works because the ground falls steadily as y grows. After 24 rounds the 155 m are
    // narrowed to about 0.01 mm. A height not found in the range ends near -30 or 125, both
    // outside the site.
    for (const _ of count(24)) {
      const middle = (low + high) / 2;
      if (groundAt(x, middle) > level) low = middle;
      else high = middle;
    }
    return [x, low];
  });
}

export function drawContours(canvas) {
  canvas.layer("Contours");
  for (const step of count(52)) {
    const level = 1 + step * 0.1;
    const points = contour(level);
    // Tests the whole step, not the level, so rounding cannot upset it: 1.00, 1.50 and 2.00 are
    // heavy.
    const main = step % 5 === 0;
    canvas.polyline(points, main ? { width: 0.18, colour: "#a08f70" } : { width: 0.1, colour: "#d8cdb4" });
    if (!main) continue;
    for (const index of [12, 70]) {
      const [start, end] = [points[index], points[index + 1]];
      if (start[1] < 2 || start[1] > 90) continue;
      const turn = (Math.atan2(end[1] - start[1], end[0] - start[0]) * 180) / Math.PI;
      canvas.place({ at: start, turn }, () => {
        // All levels have as many digits as "0.00", so one width serves; 0.6 instead of 0.5 leaves
        // a small margin.
        const half = canvas.textWidth("0.00", 1.4) * canvas.millimetre * 0.6;
        canvas.fill(rectangle(-half, -0.25, half, 0.25), "#f1f4ee");
        canvas.text(level.toFixed(2), [0, -0.14], { size: 1.4, align: 0.5, colour: "#8a7650" });
      });
    }
  }
}

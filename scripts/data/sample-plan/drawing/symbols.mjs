import { ACCENT, dashed, INK, PAPER, PENS } from "./canvas.mjs";
import { circle, line, lines, pairs, polar, rectangle, ring, segment } from "./geometry.mjs";

/** Lengths in this module are millimetres on paper unless they are points of the drawing. */

const GRID_PEN = dashed({ width: 0.13, colour: "#7d858b" }, 7, 1.2, 0.6, 1.2);

/** Text on a white ground, for places that are drawn over. */
export function maskedText(canvas, text, at, { turn = 0, ...options } = {}) {
  const { size = 1.8, face, align = 0 } = options;
  canvas.place({ at, turn }, () => {
    const unit = canvas.millimetre;
    const width = canvas.textWidth(text, size, face) * unit;
    const edge = size * 0.32 * unit;
    canvas.fill(rectangle(-width * align - edge, -edge, width * (1 - align) + edge, size * unit + edge), PAPER);
    canvas.text(text, [0, 0], options);
  });
}

export function gridLine(canvas, name, from, to) {
  const unit = canvas.millimetre;
  const angle = Math.atan2(to[1] - from[1], to[0] - from[0]);
  const centre = polar(to, 4.5 * unit, angle);
  canvas.stroke(line([from, to]), GRID_PEN);
  canvas.paint(circle(centre, 4.5 * unit), { colour: PAPER, pen: PENS.edge });
  canvas.text(name, [centre[0], centre[1] - 1.4 * unit], { size: 2.8, align: 0.5, face: "semibold" });
}

/**
 * A chain of dimensions through positions along x or y. The written figures are the distances of the positions;
 * `reach` is how far the witness lines run towards the thing that is measured.
 */
export function dimensionChain(canvas, { along, positions, at, reach = 3, places = 0, masked = true }) {
  const unit = canvas.millimetre;
  const point = (position, lift = 0) => (along === "x" ? [position, at + lift * unit] : [at + lift * unit, position]);
  const side = Math.sign(reach);
  const slash = 0.9 * unit;
  canvas.stroke(
    lines([
      [point(positions[0]), point(positions.at(-1))],
      ...positions.map((position) => [point(position, reach), point(position, -side * 1.2)]),
    ]),
    PENS.fine,
  );
  const slashes = positions.map((position) => {
    const [x, y] = point(position);
    return [
      [x - slash, y - slash],
      [x + slash, y + slash],
    ];
  });
  canvas.stroke(lines(slashes), { width: 0.35, colour: INK });
  for (const [from, to] of pairs(positions)) {
    const text = (to - from).toFixed(places);
    const raised = canvas.textWidth(text, 1.9) * unit > to - from - 0.6 * unit ? 3.4 : 0.8;
    const options = { size: 1.9, align: 0.5, turn: along === "x" ? 0 : 90 };
    const place = point((from + to) / 2, along === "x" ? raised : -raised);
    if (masked) maskedText(canvas, text, place, options);
    else canvas.text(text, place, options);
  }
}

/** The mark at the end of a section line: which view, on which sheet, and which way one looks (degrees). */
export function sectionMark(canvas, { at, view, sheet, looks }) {
  const unit = canvas.millimetre;
  const radius = 6 * unit;
  const angle = (looks * Math.PI) / 180;
  const tip = polar(at, radius * 1.5, angle);
  const spread = Math.acos(1 / 1.5);
  const sides = [polar(at, radius, angle + spread), polar(at, radius, angle - spread)];
  canvas.fill(ring([tip, ...sides]), ACCENT);
  canvas.paint(circle(at, radius), { colour: PAPER, pen: { width: 0.25, colour: ACCENT } });
  canvas.stroke(
    line([
      [at[0] - radius, at[1]],
      [at[0] + radius, at[1]],
    ]),
    { width: 0.18, colour: ACCENT },
  );
  canvas.text(view, [at[0], at[1] + 1.2 * unit], { size: 2.8, face: "semibold", align: 0.5 });
  canvas.text(sheet, [at[0], at[1] - 3.2 * unit], { size: 1.8, align: 0.5 });
}

/** A tag such as D-101 in a pill. */
export function tag(canvas, text, [x, y], { size = 1.6, colour = INK, turn = 0 } = {}) {
  const half = (canvas.textWidth(text, size, "medium") / 2 + 1.1) * canvas.millimetre;
  const height = (size / 2 + 0.9) * canvas.millimetre;
  canvas.place({ at: [x, y], turn }, () => {
    canvas.paint(rectangle(-half, -height, half, height), { colour: PAPER, pen: { width: 0.13, colour } });
    canvas.text(text, [0, (-size / 2) * canvas.millimetre], { size, face: "medium", align: 0.5, colour });
  });
}

/** A line from a dot on a part to the name of its build-up. */
export function callout(canvas, text, from, to) {
  canvas.stroke(line([from, to]), PENS.fine);
  canvas.fill(circle(from, 0.45 * canvas.millimetre), INK);
  tag(canvas, text, to, { size: 1.8 });
}

/** A line from a dot on a part to its name on the right. */
export function noteLine(canvas, text, from, to) {
  const unit = canvas.millimetre;
  canvas.stroke(line([from, to, [to[0] + 2 * unit, to[1]]]), PENS.fine);
  canvas.fill(circle(from, 0.45 * unit), INK);
  maskedText(canvas, text, [to[0] + 3 * unit, to[1] - 0.95 * unit], { size: 1.9 });
}

/** The level of a floor or roof in a section or an elevation, with a line that comes from `to`. */
export function levelMark(canvas, { at: [x, y], to = x, height, name = "", left = false }) {
  const unit = canvas.millimetre;
  const side = left ? -1 : 1;
  const heightWidth = canvas.textWidth(height, 2.1, "semibold");
  const nameWidth = name ? canvas.textWidth(name, 1.8) + 2.5 : 0;
  const end = 6 + heightWidth + nameWidth;
  canvas.stroke(line(segment(to, y, x + side * end * unit, y)), dashed(PENS.faint, 3, 1));
  const tip = x + side * 3 * unit;
  const triangle = [
    [tip, y],
    [tip - 1.4 * unit, y + 2.2 * unit],
    [tip + 1.4 * unit, y + 2.2 * unit],
  ];
  canvas.fill(ring(triangle), INK);
  const align = left ? 1 : 0;
  const write = (text, away, options) => {
    canvas.text(text, [x + side * away * unit, y + 0.9 * unit], { ...options, align });
  };
  write(height, 6, { size: 2.1, face: "semibold" });
  write(name, 6 + heightWidth + 2.5, { size: 1.8, colour: "#5b6268" });
}

/** A level in metres above the sea on a plan. */
export function spotLevel(canvas, [x, y], text, colour = INK) {
  const arm = 1.1 * canvas.millimetre;
  canvas.stroke(
    lines([
      [
        [x - arm, y],
        [x + arm, y],
      ],
      [
        [x, y - arm],
        [x, y + arm],
      ],
    ]),
    { width: 0.15, colour },
  );
  canvas.text(text, [x + arm, y + arm * 0.6], { size: 1.5, colour });
}

/** Drawn on the sheet itself; `turn` is the way north lies from the top of the sheet, in degrees against the clock. */
export function northArrow(canvas, at, turn, radius = 9) {
  canvas.place({ at, turn }, () => {
    canvas.stroke(circle([0, 0], radius), PENS.edge);
    canvas.stroke(
      lines([
        [
          [0, -radius],
          [0, radius],
        ],
        [
          [-radius, 0],
          [radius, 0],
        ],
      ]),
      PENS.fine,
    );
    const tip = [0, radius * 1.25];
    canvas.paint(ring([tip, [-radius * 0.45, -radius * 0.62], [0, -radius * 0.3]]), { colour: INK, pen: PENS.edge });
    canvas.paint(ring([tip, [radius * 0.45, -radius * 0.62], [0, -radius * 0.3]]), { colour: PAPER, pen: PENS.edge });
  });
  const [x, y] = polar(at, radius * 1.25 + 3.2, ((turn + 90) * Math.PI) / 180);
  canvas.text("N", [x, y - 1.5], { size: 3, face: "semibold", align: 0.5 });
}

/** A bar of whole metres, drawn on the sheet itself. */
export function scaleBar(canvas, [x, y], scale, metres) {
  const metre = 1000 / scale;
  const marks = metres.map((value) => x + value * metre);
  pairs(marks).forEach(([from, to], index) => {
    canvas.paint(rectangle(from, y, to, y + 1.6), { colour: index % 2 ? PAPER : INK, pen: PENS.fine });
  });
  metres.forEach((value, index) => {
    const text = index === metres.length - 1 ? `${value} m` : String(value);
    canvas.text(text, [marks[index], y + 2.6], { size: 1.6, align: index === metres.length - 1 ? 0.3 : 0.5 });
  });
}

/** The title below a view: its number, name and scale, drawn on the sheet itself. */
export function viewTitle(canvas, { at: [x, y], mark, name, scale, width, metres }) {
  canvas.paint(circle([x + 5, y], 5), { colour: PAPER, pen: PENS.outline });
  canvas.text(mark, [x + 5, y - 1.75], { size: 3.5, face: "semibold", align: 0.5 });
  canvas.text(name, [x + 13, y + 1.6], { size: 3.2, face: "semibold" });
  canvas.stroke(
    line([
      [x + 10, y],
      [x + width, y],
    ]),
    PENS.outline,
  );
  canvas.text(`Scale 1:${scale}`, [x + 13, y - 3.8], { size: 1.9 });
  if (metres) scaleBar(canvas, [x + width - (metres.at(-1) * 1000) / scale, y - 5.2], scale, metres);
}

import { PENS } from "../drawing/canvas.mjs";
import { circle, count, curve, line, lines, polar, rectangle, seededRandom, segment } from "../drawing/geometry.mjs";

/** Half of a standing figure, one unit high, from the neck down the outside and up the inside of the leg. */
const FIGURES = {
  coat: [
    [0.022, 0.87],
    [0.085, 0.825],
    [0.112, 0.68],
    [0.118, 0.5],
    [0.095, 0.46],
    [0.086, 0.4],
    [0.07, 0.2],
    [0.062, 0.03],
    [0.085, 0],
    [0.022, 0],
    [0.02, 0.2],
    [0.006, 0.38],
  ],
  skirt: [
    [0.02, 0.87],
    [0.075, 0.825],
    [0.1, 0.68],
    [0.09, 0.54],
    [0.1, 0.42],
    [0.108, 0.3],
    [0.05, 0.285],
    [0.042, 0.03],
    [0.062, 0],
    [0.016, 0],
    [0.016, 0.2],
    [0.008, 0.285],
  ],
};

/** A person for the scale, standing at a point; the figure leans a little, so that no two look the same. */
export function person(canvas, [x, y], { height = 1700, figure = "coat", lean = 0, colour = "#a3abb1" } = {}) {
  const half = FIGURES[figure];
  const place = ([across, up]) => [x + (across + lean * up * up) * height, y + up * height];
  const outline = [...half, ...half.map(([across, up]) => [-across * 0.94, up]).reverse()].map(place);
  canvas.fill(curve(outline, true), colour);
  canvas.fill(circle(place([lean * 0.1, 0.935]), height * 0.052), colour);
}

/** A tree in winter, seen from the side: every branch ends in a few thinner ones. */
export function winterTree(canvas, [x, y], { height, seed, depth = 7 }) {
  const random = seededRandom(seed);
  const boughs = [];
  const grow = (start, angle, length, level) => {
    const end = polar(start, length, angle);
    boughs.push([level, [start, end]]);
    if (level === depth) return;
    for (const side of level < 2 ? [-1, 0.1, 1] : [-1, 1]) {
      const turn = side * (0.2 + random() * 0.26);
      /** Branches bend back towards the light. */
      grow(end, angle + turn + (Math.PI / 2 - angle - turn) * 0.16, length * (0.68 + random() * 0.17), level + 1);
    }
  };
  grow([x, y], Math.PI / 2, height * 0.235, 0);
  count(depth + 1).forEach((level) => {
    const pen = { width: Math.max(0.06, 0.55 * 0.62 ** level), colour: level < 3 ? "#989ea3" : "#c9cdd0" };
    canvas.stroke(lines(boughs.filter(([own]) => own === level).map(([, bough]) => bough)), pen);
  });
}

/** A tree from above: crown, branches and leaves. */
export function crown(canvas, centre, { radius, seed, colour = "#e3eadf" }) {
  const random = seededRandom(seed);
  const outline = count(22, (index) => polar(centre, radius * (0.9 + random() * 0.14), (index / 22) * 2 * Math.PI));
  canvas.paint(curve(outline, true), { colour, pen: { width: 0.13, colour: "#7f9178" } });
  const twigs = count(9, (index) => {
    const angle = ((index + random() * 0.6) / 9) * 2 * Math.PI;
    const fork = polar(centre, radius * 0.5, angle);
    return [
      [centre, fork],
      [fork, polar(centre, radius * (0.75 + random() * 0.12), angle + 0.22)],
      [fork, polar(centre, radius * (0.75 + random() * 0.12), angle - 0.2)],
    ];
  });
  canvas.stroke(lines(twigs.flat()), { width: 0.1, colour: "#aebba8" });
  const leaves = count(26, () => {
    const angle = random() * 2 * Math.PI;
    const leaf = polar(centre, radius * Math.sqrt(random()) * 0.92, angle);
    return [leaf, polar(leaf, radius * 0.07, angle + 1), polar(leaf, radius * 0.1, angle + 1.9)];
  });
  canvas.stroke(lines(leaves), { width: 0.08, colour: "#c1ccbb" });
  canvas.fill(circle(centre, radius * 0.045), "#5d6b57");
}

/** A table with chairs, seen from the side. */
export function tableFromSide(canvas, [x, y], { width, seats }) {
  const chair = (at, side) => {
    canvas.stroke(
      lines([
        segment(at - 200, y, at - 190, y + 450),
        segment(at + 200, y, at + 190, y + 450),
        segment(at + side * 200, y + 450, at + side * 235, y + 850),
        segment(at - 210, y + 450, at + 210, y + 450),
      ]),
      PENS.fine,
    );
  };
  for (const index of count(seats)) chair(x + (width / seats) * (index + 0.5), index % 2 ? 1 : -1);
  canvas.paint(rectangle(x, y + 710, x + width, y + 750), { colour: "#ffffff", pen: PENS.edge });
  canvas.stroke(
    lines([segment(x + 120, y, x + 90, y + 710), segment(x + width - 120, y, x + width - 90, y + 710)]),
    PENS.edge,
  );
}

/** Shelves full of books, seen from the front. */
export function shelvesFromFront(canvas, [x, y], { width, height, seed }) {
  const random = seededRandom(seed);
  const rows = Math.round(height / 350);
  const step = height / rows;
  canvas.paint(rectangle(x, y, x + width, y + height), { colour: "#ffffff", pen: PENS.fine });
  const books = count(rows, (row) => {
    const spines = [];
    for (let at = x + 25; at < x + width - 40; at += 28 + random() * 40) {
      const foot = y + row * step + 25;
      if (random() > 0.07) spines.push(segment(at, foot, at, foot + step * (0.55 + random() * 0.25)));
    }
    return spines;
  });
  canvas.stroke(lines(books.flat()), PENS.hatch);
  const boards = count(rows, (row) => segment(x, y + row * step + 20, x + width, y + row * step + 20));
  canvas.stroke(lines(boards), PENS.fine);
  const bays = Math.max(1, Math.round(width / 900));
  canvas.stroke(
    lines(
      count(bays - 1, (index) =>
        segment(x + (width / bays) * (index + 1), y, x + (width / bays) * (index + 1), y + height),
      ),
    ),
    PENS.fine,
  );
}

export function lamp(canvas, [x, y], drop) {
  canvas.stroke(line(segment(x, y, x, y - drop)), PENS.fine);
  canvas.paint(
    [
      ...line([
        [x - 60, y - drop],
        [x + 60, y - drop],
        [x + 260, y - drop - 190],
        [x - 260, y - drop - 190],
      ]),
      ["Z"],
    ],
    {
      colour: "#eceeef",
      pen: PENS.fine,
    },
  );
}

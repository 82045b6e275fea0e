/*
 * Draws furniture and fittings as seen from above. Each function works around its own origin, and
 * those that combine pieces move and turn them with `canvas.place`. Pieces are painted from the
 * bottom up, so a table hides the front of its chairs and a seat the middle of its legs. Small
 * shapes such as `centred` and the two shared styles serve them all, and whatever looks random
 * comes from a seed, so a drawing repeats exactly.
 */
import { INK, PAPER, PENS } from "../drawing/canvas.mjs";
import {
  arc,
  circle,
  count,
  curve,
  line,
  lines,
  polar,
  rectangle,
  rounded,
  seededRandom,
} from "../drawing/geometry.mjs";

/** Things seen from above, in millimetres, each around its own origin; `canvas.place` puts them where they stand. */

const THING = { colour: PAPER, pen: PENS.fine };
const SHADED = { colour: "#eceeef", pen: PENS.fine };

/**
 * A radius of 0 counts as none and gives a plain rectangle.
 */
const centred = (width, depth, radius = 0) =>
  radius
    ? rounded(-width / 2, -depth / 2, width / 2, depth / 2, radius)
    : rectangle(-width / 2, -depth / 2, width / 2, depth / 2);

/** Faces upwards on the sheet. */
export function chair(canvas) {
  canvas.paint(centred(440, 440, 70), THING);
  // The back lies at the bottom, so an unturned chair looks up the sheet.
  canvas.paint(rounded(-220, -250, 220, -170, 30), SHADED);
}

export function officeChair(canvas) {
  // Five legs, 1.2566 being a fifth of a full turn in radians.
  canvas.stroke(lines(count(5, (index) => [[0, 0], polar([0, 0], 300, index * 1.2566 + 0.3)])), PENS.fine);
  canvas.paint(centred(460, 440, 110), THING);
  canvas.paint(rounded(-210, -280, 210, -200, 35), SHADED);
  canvas.paint([...rounded(-290, -120, -235, 110, 25), ...rounded(235, -120, 290, 110, 25)], SHADED);
}

/**
 * Here `turn` is in degrees; 0 looks up, 90 to the left and -90 to the right.
 */
const chairAt = (canvas, at, turn, draw = chair) => canvas.place({ at, turn }, () => draw(canvas));

/**
 * `seats` counts one long side, so a table has twice as many chairs plus its `ends`; with one end,
 * the chair stands on the left.
 */
export function diningTable(canvas, { width, depth, seats, ends = 0, draw = chair }) {
  // The middle of each seat's share: a width of 2400 with 3 seats gives -800, 0 and 800.
  const places = count(seats, (index) => (width / seats) * (index + 0.5) - width / 2);
  for (const x of places) {
    // The chair's middle is 130 outside the edge and its seat reaches 220 forward, so 90 of it
    // goes under the table, which is painted last.
    chairAt(canvas, [x, -depth / 2 - 130], 0, draw);
    chairAt(canvas, [x, depth / 2 + 130], 180, draw);
  }
  if (ends > 0) chairAt(canvas, [-width / 2 - 130, 0], -90, draw);
  if (ends > 1) chairAt(canvas, [width / 2 + 130, 0], 90, draw);
  canvas.paint(centred(width, depth, 40), THING);
}

/** A long table with a lamp strip, sockets and open books. */
export function readingTable(canvas, { width, depth, seats }) {
  diningTable(canvas, { width, depth, seats });
  canvas.paint(centred(width - 400, 90, 20), SHADED);
  const books = count(seats, (index) => (width / seats) * (index + 0.5) - width / 2);
  for (const [index, x] of books.entries()) {
    // Books lie by turns below and above the lamp strip, and each is turned 9 degrees further than
    // the one before: -12, -3, 6.
    canvas.place({ at: [x, (index % 2 ? 1 : -1) * depth * 0.29], turn: index * 9 - 12 }, () => {
      canvas.paint(centred(300, 210), THING);
      canvas.stroke(
        lines([
          [
            [0, -105],
            [0, 105],
          ],
          ...count(10, (row) => {
            // Even rows are lines on the left page and odd ones on the right, five heights from
            // -68 to 68.
            const side = row % 2 ? 25 : -125;
            const y = Math.floor(row / 2) * 34 - 68;
            return [
              [side, y],
              [side + 100, y],
            ];
          }),
        ]),
        PENS.hatch,
      );
    });
  }
}

export function roundTable(canvas, { radius, seats, turn = 0, draw = chair }) {
  for (const index of count(seats)) {
    // This `turn` is in radians, unlike the one of `canvas.place`; the next line changes it to
    // degrees and adds 90 so that the chair looks at the middle.
    const angle = (index / seats) * 2 * Math.PI + turn;
    chairAt(canvas, polar([0, 0], radius + 130, angle), (angle * 180) / Math.PI + 90, draw);
  }
  canvas.paint(circle([0, 0], radius), THING);
  canvas.paint(circle([0, 0], 60), SHADED);
}

export function desk(canvas) {
  // The seat reaches 220 forward from -620 and so ends at -400, just at the edge of the top.
  chairAt(canvas, [0, -620], 0, officeChair);
  canvas.paint(centred(1600, 800, 20), THING);
  canvas.paint(rounded(-300, 130, 300, 190, 15), SHADED);
  canvas.paint(rounded(-230, -190, 230, -50, 15), THING);
  canvas.stroke(
    lines(
      count(3, (row) => [
        [-215, -155 + row * 35],
        [215, -155 + row * 35],
      ]),
    ),
    PENS.hatch,
  );
  canvas.paint(rounded(290, -170, 350, -70, 28), THING);
  canvas.paint(rectangle(430, -220, 640, 77), THING);
  canvas.paint(circle([-580, 180], 45), THING);
}

export function armchair(canvas) {
  canvas.paint(centred(780, 760, 160), SHADED);
  canvas.paint(rounded(-260, -220, 260, 380, 80), THING);
}

export function sofa(canvas, { width, seats }) {
  canvas.paint(centred(width, 820, 110), SHADED);
  // The arms take 140 on each side: a sofa of 2000 with 2 seats has cushions of 860.
  const seat = (width - 280) / seats;
  for (const index of count(seats)) {
    const left = -width / 2 + 140 + seat * index;
    canvas.paint(rounded(left, -230, left + seat, 410, 60), THING);
  }
}

/** A shelf with its back at the top, full of books. */
export function bookshelf(canvas, { width, depth = 330, seed = 1 }) {
  const random = seededRandom(seed);
  canvas.paint(rectangle(0, 0, width, depth), THING);
  const spines = [];
  // Steps are 24 to 58 wide, and now and then a gap of 130 is added. The same seed with a greater
  // width keeps the earlier books and goes on from there.
  for (let x = 30; x < width - 30; x += 24 + random() * 34) {
    if (random() < 0.06) x += 130;
    else
      spines.push([
        [x, 45 + random() * 70],
        [x + (random() < 0.08 ? 40 : 0), depth - 40],
      ]);
  }
  // Looks at the back end of each spine, since a leaning book near the right side could reach past
  // the shelf.
  canvas.stroke(lines(spines.filter(([, [x]]) => x < width - 20)), PENS.faint);
  // Sections of about 900: a width of 2700 gives three, with uprights at 900 and 1800.
  const uprights = Math.round(width / 900);
  canvas.stroke(
    lines(
      count(uprights - 1, (index) => {
        const x = (width / uprights) * (index + 1);
        return [
          [x, 0],
          [x, depth],
        ];
      }),
    ),
    PENS.fine,
  );
}

/** Two shelves back to back. */
export function bookcase(canvas, { width, seed }) {
  bookshelf(canvas, { width, seed });
  // Another seed gives this side other books. `seed` has no default here, and without one the sum
  // would be NaN.
  canvas.place({ mirror: true }, () => bookshelf(canvas, { width, seed: seed + 50 }));
}

/** Stands against a wall above it. */
export function toilet(canvas) {
  canvas.paint(rounded(-190, -170, 190, 0, 30), THING);
  // The wall is at y 0, so everything lies below it; the bowl begins 20 in front of the cistern.
  canvas.paint(
    curve(
      [
        [-175, -330],
        [-150, -560],
        [0, -680],
        [150, -560],
        [175, -330],
        [120, -190],
        [-120, -190],
      ],
      true,
    ),
    THING,
  );
  canvas.stroke(
    curve(
      [
        [-115, -350],
        [-95, -530],
        [0, -610],
        [95, -530],
        [115, -350],
        [70, -260],
        [-70, -260],
      ],
      true,
    ),
    PENS.faint,
  );
}

/** Stands against a wall above it. */
export function washbasin(canvas, { width = 550, depth = 420 } = {}) {
  canvas.paint(rounded(-width / 2, -depth, width / 2, 0, 60), THING);
  // The inner edge keeps 110 from the wall, which leaves room for the tap.
  canvas.stroke(rounded(-width / 2 + 50, -depth + 45, width / 2 - 50, -110, 110), PENS.faint);
  canvas.stroke(
    [
      ...circle([0, -depth / 2], 18),
      ...line([
        [0, -20],
        [0, -150],
      ]),
    ],
    PENS.fine,
  );
}

/** The space that a wheelchair needs to turn. */
export function turningCircle(canvas) {
  // A circle 1.5 m across; the dash goes into a copy, so the shared pen stays as it is.
  canvas.stroke(circle([0, 0], 750), { ...PENS.faint, dash: [1.6, 1] });
}

/** A worktop with its back at the top; `fittings` are drawn along it. */
export function worktop(canvas, { width, depth = 650, fittings = [] }) {
  canvas.paint(rectangle(0, -depth, width, 0), THING);
  canvas.stroke(
    line([
      [0, -40],
      [width, -40],
    ]),
    PENS.faint,
  );
  // `at` is the middle of a fitting along the top, so each must be drawn around its own middle, as
  // `sink` and `hob` are.
  for (const { at, draw } of fittings) canvas.place({ at: [at, -depth / 2] }, () => draw(canvas));
}

export function sink(canvas) {
  canvas.paint(centred(900, 460, 40), SHADED);
  canvas.paint([...rounded(-410, -180, -40, 150, 50), ...rounded(0, -180, 370, 150, 50)], THING);
  canvas.stroke(
    [
      ...circle([-225, -10], 25),
      ...circle([185, -10], 25),
      ...line([
        [-20, 210],
        [-20, 60],
      ]),
    ],
    PENS.fine,
  );
}

export function hob(canvas) {
  canvas.paint(centred(780, 500, 20), SHADED);
  for (const [x, y, radius] of [
    [-220, -115, 85],
    [-220, 120, 105],
    [190, -115, 105],
    [190, 120, 85],
  ]) {
    canvas.stroke([...circle([x, y], radius), ...circle([x, y], radius * 0.55)], PENS.fine);
  }
}

export function fridge(canvas) {
  canvas.paint(centred(700, 680), THING);
  canvas.stroke(
    lines([
      [
        [-350, -340],
        [350, 340],
      ],
      [
        [-350, 340],
        [350, -340],
      ],
    ]),
    PENS.faint,
  );
}

export function pottedPlant(canvas, { radius = 320, seed = 3 } = {}) {
  const random = seededRandom(seed);
  for (const index of count(11)) {
    const angle = (index / 11) * 2 * Math.PI + random() * 0.3;
    // Tips lie between 0.8 and 1.15 of the radius, so for 320 a leaf can reach 368.
    const tip = polar([0, 0], radius * (0.8 + random() * 0.35), angle);
    const bend = (turn) => polar([0, 0], radius * 0.55, angle + turn);
    canvas.paint(curve([[0, 0], bend(0.24), tip, bend(-0.24)], true), { colour: "#dfe6dc", pen: PENS.faint });
    canvas.stroke(line([[0, 0], tip]), PENS.hatch);
  }
}

/**
 * Needs an options object even when the seed is left to its default.
 */
export function beanbag(canvas, { seed = 1 }) {
  const random = seededRandom(seed);
  const outline = count(7, (index) => polar([0, 0], 330 + random() * 70, (index / 7) * 2 * Math.PI));
  canvas.paint(curve(outline, true), SHADED);
  canvas.stroke(curve(outline.slice(0, 4).map(([x, y]) => [x * 0.55, y * 0.55])), PENS.faint);
}

/** Curved steps to sit on around a story teller. */
export function storySteps(canvas, { radius, rows, depth }) {
  for (const row of count(rows)) {
    // Goes from the largest half disc to the smallest, each covering the middle of the one before.
    // With radius 1000, depth 400 and 3 rows the sizes are 1800, 1400 and 1000, and the floor
    // painted at the end has 600.
    const size = radius + (rows - 1 - row) * depth;
    const outline = [...arc([0, 0], size, 0, Math.PI), ["Z"]];
    canvas.paint(outline, row % 2 ? SHADED : THING);
    // A size of 1800 gives 7 seats and so 6 joints between them.
    const seats = Math.round(size / 260);
    const joints = count(seats - 1, (index) => {
      const angle = (Math.PI / seats) * (index + 1);
      return [polar([0, 0], size - depth, angle), polar([0, 0], size, angle)];
    });
    canvas.stroke(lines(joints), PENS.faint);
  }
  canvas.paint([...arc([0, 0], radius - depth, 0, Math.PI), ["Z"]], { colour: PAPER, pen: PENS.fine });
}

/** An air handling unit of filter, coil and fan, with its ducts. */
export function airHandlingUnit(canvas, { width, depth }) {
  canvas.paint(rectangle(0, 0, width, depth), { colour: PAPER, pen: PENS.edge });
  // Lines between the parts: for a width of 3000 at 540, 1200 and 1860.
  const sections = [0.18, 0.4, 0.62].map((share) => share * width);
  canvas.stroke(
    lines(
      sections.map((x) => [
        [x, 0],
        [x, depth],
      ]),
    ),
    PENS.fine,
  );
  canvas.stroke(
    line([
      [0, depth / 2],
      [width, depth / 2],
    ]),
    PENS.fine,
  );
  // Thirteen points make twelve strokes, to and fro between the casing and the first line.
  const filter = count(13, (index) => [index % 2 ? 60 : sections[0] - 60, (depth / 12) * index]);
  canvas.stroke(line(filter), PENS.fine);
  // Nine lines, evenly spread and 60 clear of both neighbours: from 600 to 1140 for a width of
  // 3000.
  const coil = count(9, (index) => sections[0] + 60 + (index * (sections[1] - sections[0] - 120)) / 8);
  canvas.stroke(
    lines(
      coil.map((x) => [
        [x, 60],
        [x, depth - 60],
      ]),
    ),
    PENS.fine,
  );
  canvas.stroke(
    lines([
      [
        [sections[1], 0],
        [sections[2], depth],
      ],
      [
        [sections[1], depth],
        [sections[2], 0],
      ],
    ]),
    PENS.fine,
  );
  for (const y of [depth * 0.25, depth * 0.75]) {
    // 0.81 is the middle of the last part, which runs from 0.62 to 1. The fans fit into it as long
    // as the depth is not greater than the width.
    const centre = [width * 0.81, y];
    const radius = depth * 0.19;
    canvas.paint(circle(centre, radius), THING);
    canvas.stroke(lines(count(8, (index) => [centre, polar(centre, radius, index * 0.785 + 0.2)])), PENS.fine);
    canvas.fill(circle(centre, 40), INK);
  }
}

/**
 * The radius must be over 60, as the inner circle is that much smaller.
 */
export function cylinder(canvas, { radius }) {
  canvas.paint(circle([0, 0], radius), { colour: PAPER, pen: PENS.edge });
  canvas.stroke(
    [
      ...circle([0, 0], radius - 60),
      ...lines([
        [
          [-60, 0],
          [60, 0],
        ],
        [
          [0, -60],
          [0, 60],
        ],
      ]),
    ],
    PENS.fine,
  );
}

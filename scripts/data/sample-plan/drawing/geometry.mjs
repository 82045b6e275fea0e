/** Points are `[x, y]` with y upwards. An outline is the ring of a closed area, without its first point again. */

const RIGHT_ANGLE = Math.PI / 2;

export const count = (length, value = (index) => index) => Array.from({ length }, (_, index) => value(index));

export const between = ([x1, y1], [x2, y2], share = 0.5) => [x1 + (x2 - x1) * share, y1 + (y2 - y1) * share];

export const distance = ([x1, y1], [x2, y2]) => Math.hypot(x2 - x1, y2 - y1);

export const polar = ([x, y], radius, angle) => [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];

export const box = (x1, y1, x2, y2) => [
  [x1, y1],
  [x2, y1],
  [x2, y2],
  [x1, y2],
];

export const segment = (x1, y1, x2, y2) => [
  [x1, y1],
  [x2, y2],
];

export const pairs = (points) => points.slice(1).map((point, index) => [points[index], point]);

/** The same numbers on every run, from 0 up to 1. */
export function seededRandom(seed) {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

function leftNormal([x1, y1], [x2, y2]) {
  const length = Math.hypot(x2 - x1, y2 - y1);
  return [(y1 - y2) / length, (x2 - x1) / length];
}

/** The line that runs beside a line, to its left for a positive distance, with mitred corners. */
export function beside(points, offset, closed = false) {
  const last = points.length - 1;
  return points.map((point, index) => {
    const before = index > 0 ? points[index - 1] : closed && points[last];
    const after = index < last ? points[index + 1] : closed && points[0];
    const [ax, ay] = leftNormal(before || point, before ? point : after);
    const [bx, by] = leftNormal(after ? point : before, after || point);
    const reach = offset / (1 + ax * bx + ay * by);
    return [point[0] + (ax + bx) * reach, point[1] + (ay + by) * reach];
  });
}

/** The area between two lines that run beside a line. */
export const band = (points, from, to) => [...beside(points, from), ...beside(points, to).reverse()];

function turned([x, y], angle) {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return [x * cos - y * sin, x * sin + y * cos];
}

/** The stretches of parallel lines that lie within outlines; an outline inside another is a hole. */
export function hatchLines(outlines, spacing, degrees) {
  const angle = (degrees * Math.PI) / 180;
  const rings = outlines.map((ring) => ring.map((point) => turned(point, -angle)));
  const edges = rings.flatMap((ring) => ring.map((point, index) => [point, ring[(index + 1) % ring.length]]));
  const heights = rings.flat().map(([, y]) => y);
  const lines = [];
  for (let row = Math.ceil(Math.min(...heights) / spacing); row * spacing < Math.max(...heights); row++) {
    const y = row * spacing;
    const crossings = edges
      .filter(([[, y1], [, y2]]) => y1 <= y !== y2 <= y)
      .map(([[x1, y1], [x2, y2]]) => x1 + ((y - y1) / (y2 - y1)) * (x2 - x1))
      .sort((a, b) => a - b);
    for (let index = 0; index + 1 < crossings.length; index += 2) {
      lines.push([turned([crossings[index], y], angle), turned([crossings[index + 1], y], angle)]);
    }
  }
  return lines;
}

/** The part of a segment that lies within a box, or null. */
export function clipped([[x1, y1], [x2, y2]], [left, bottom, right, top]) {
  let [from, to] = [0, 1];
  for (const [move, room] of [
    [x1 - x2, x1 - left],
    [x2 - x1, right - x1],
    [y1 - y2, y1 - bottom],
    [y2 - y1, top - y1],
  ]) {
    if (move === 0 && room < 0) return null;
    if (move < 0) from = Math.max(from, room / move);
    if (move > 0) to = Math.min(to, room / move);
  }
  if (from >= to) return null;
  return [from, to].map((share) => [x1 + (x2 - x1) * share, y1 + (y2 - y1) * share]);
}

export function contains(ring, [x, y]) {
  let inside = false;
  ring.forEach(([x1, y1], index) => {
    const [x2, y2] = ring[(index + 1) % ring.length];
    if (y1 > y !== y2 > y && x < x1 + ((y - y1) / (y2 - y1)) * (x2 - x1)) inside = !inside;
  });
  return inside;
}

/** The area of an outline in its own units squared. */
export function areaOf(ring) {
  const doubled = ring.reduce((sum, [x, y], index) => {
    const [nextX, nextY] = ring[(index + 1) % ring.length];
    return sum + x * nextY - nextX * y;
  }, 0);
  return Math.abs(doubled / 2);
}

/*
 * Shapes: lists of drawing steps, `["M", x, y]`, `["L", x, y]`, `["C", x1, y1, x2, y2, x, y]` and `["Z"]`.
 * Shapes drawn with one pen are joined into one list.
 */

export const line = (points) => points.map(([x, y], index) => [index ? "L" : "M", x, y]);

export const lines = (list) => list.flatMap(line);

export const ring = (points) => [...line(points), ["Z"]];

export const rectangle = (x1, y1, x2, y2) => ring(box(x1, y1, x2, y2));

/** From one angle to another, in radians, against the clock when the second is larger. */
export function arc(centre, radius, from, to) {
  const parts = Math.max(1, Math.ceil(Math.abs(to - from) / RIGHT_ANGLE - 1e-9));
  const step = (to - from) / parts;
  const reach = (4 / 3) * Math.tan(step / 4) * radius;
  const curves = count(parts, (index) => {
    const [start, end] = [from + step * index, from + step * (index + 1)];
    const first = polar(polar(centre, radius, start), reach, start + RIGHT_ANGLE);
    const last = polar(centre, radius, end);
    return ["C", ...first, ...polar(last, -reach, end + RIGHT_ANGLE), ...last];
  });
  return [["M", ...polar(centre, radius, from)], ...curves];
}

export const circle = (centre, radius) => [...arc(centre, radius, 0, 2 * Math.PI), ["Z"]];

/** A soft line through points. */
export function curve(points, closed = false) {
  const last = points.length - 1;
  const at = (index) => (closed ? points.at(index % points.length) : points[Math.min(Math.max(index, 0), last)]);
  const steps = count(closed ? points.length : last, (index) => {
    const [before, start, end, after] = [at(index - 1), at(index), at(index + 1), at(index + 2)];
    const first = [start[0] + (end[0] - before[0]) / 6, start[1] + (end[1] - before[1]) / 6];
    const second = [end[0] - (after[0] - start[0]) / 6, end[1] - (after[1] - start[1]) / 6];
    return ["C", ...first, ...second, ...end];
  });
  return [["M", ...points[0]], ...steps, ...(closed ? [["Z"]] : [])];
}

/** The points of a soft line, for what runs beside it. */
export function smoothed(points, parts = 12) {
  const last = points.length - 1;
  const at = (index) => points[Math.min(Math.max(index, 0), last)];
  const bend = (a, b, c, d, share) =>
    b + 0.5 * share * (c - a + share * (2 * a - 5 * b + 4 * c - d + share * (3 * (b - c) + d - a)));
  const inner = count(last * parts, (step) => {
    const index = Math.floor(step / parts);
    const near = [at(index - 1), at(index), at(index + 1), at(index + 2)];
    return [0, 1].map((axis) => bend(...near.map((point) => point[axis]), (step % parts) / parts));
  });
  return [...inner, points[last]];
}

/** A rectangle with rounded corners. */
export function rounded(x1, y1, x2, y2, radius) {
  const corner = (x, y, quarter) => {
    const steps = arc([x, y], radius, quarter * RIGHT_ANGLE, (quarter + 1) * RIGHT_ANGLE);
    return quarter ? [["L", ...steps[0].slice(1)], ...steps.slice(1)] : steps;
  };
  return [
    ...corner(x2 - radius, y2 - radius, 0),
    ...corner(x1 + radius, y2 - radius, 1),
    ...corner(x1 + radius, y1 + radius, 2),
    ...corner(x2 - radius, y1 + radius, 3),
    ["Z"],
  ];
}

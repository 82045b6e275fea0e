/*
 * Builds the outlines of count symbols as paths in page space. Each shape is a list of strokes in
 * half sizes, from -1 to 1 with y upwards, which are scaled and moved to the centre only when a
 * path is asked for. Turning is a separate step on the finished path, and needs the same centre to
 * keep the symbol in place.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { ellipsePath } from "../../geometry/paths/arcPaths";
import { mapPath, pathFromPoints } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";
import type { CountShape } from "../../model/data-records/countStyle";

/** A run of x, y pairs in half sizes about the symbol's centre. */
interface Stroke {
  readonly points: readonly (readonly [number, number])[];
  readonly open?: true;
}

/**
 * This runs while the module loads, before the helpers below are reached. It works because
 * function declarations are hoisted; as constants they would throw here.
 */
const SQUARE: Stroke = box(-1, -1, 1, 1);

const STROKES: { readonly [shape in CountShape]: readonly Stroke[] } = {
  circle: [],
  square: [SQUARE],
  diamond: [ring([0, 1], [1, 0], [0, -1], [-1, 0])],
  triangle: [ring([0, 1], [0.95, -0.75], [-0.95, -0.75])],
  check: [stroke([-0.8, 0], [-0.25, -0.6], [0.85, 0.7])],
  cross: [stroke([-0.7, -0.7], [0.7, 0.7]), stroke([-0.7, 0.7], [0.7, -0.7])],
  sensor: [stroke([-0.6, 0], [-0.3, 0.3], [0, 0], [0.3, -0.3], [0.6, 0])],
  valve: [bowTie(0, 0.65)],
  actuator: [bowTie(-0.4, 0.45), box(-0.4, 0.3, 0.4, 1)],
  controller: [SQUARE, ring([0.2, 1], [1, 0.2], [1, 1])],
  module: [box(-1, -0.65, 1, 0.65), stroke([-0.6, 0.2], [0.6, 0.2]), stroke([-0.6, -0.2], [0.6, -0.2])],
};

function ring(...points: Stroke["points"]): Stroke {
  return { points };
}

function stroke(...points: Stroke["points"]): Stroke {
  return { points, open: true };
}

function box(left: number, bottom: number, right: number, top: number): Stroke {
  return ring([left, bottom], [right, bottom], [right, top], [left, top]);
}

/**
 * The corners go from bottom left to top right and then straight down, so the two slanting sides
 * cross in the middle and leave two triangles.
 */
function bowTie(middle: number, halfHeight: number): Stroke {
  const [bottom, top] = [middle - halfHeight, middle + halfHeight];
  return ring([-1, bottom], [1, top], [1, bottom], [-1, top]);
}

export function countSymbolPath(shape: CountShape, centre: Point, halfSize: number): PathOp[] {
  const strokes = STROKES[shape] ?? STROKES.circle;
  // An unknown shape has fallen back to the circle's own list, so comparing the lists makes it
  // round as well. The sensor has strokes of its own and must be named.
  const isRound = strokes === STROKES.circle || shape === "sensor";
  const place = ([x, y]: readonly [number, number]) => ({ x: centre.x + x * halfSize, y: centre.y + y * halfSize });
  return [
    ...(isRound ? ellipsePath(centre, halfSize, halfSize, 0) : []),
    ...strokes.flatMap(({ points, open }) => pathFromPoints(points.map(place), !open)),
  ];
}

/** The path turned counter-clockwise about the centre. */
export function rotateSymbolPath(path: readonly PathOp[], centre: Point, degrees: number): PathOp[] {
  return mapPath(path, ({ x, y }) => rotatePoint({ x, y }, degToRad(degrees), centre));
}

/*
 * Draws cloudy borders as runs of arcs along a line or ring. `cloudPath` drops repeated points,
 * settles the bump size and the outer side, then takes one of two ways: closed shapes without a
 * seed get `ringCloud`, whose arcs run from middle to middle of the parts and wrap the corners,
 * while random, open or two-point ones get half circles from `bumpsAlong`. Ellipses are first cut
 * into points about one bump apart. Limits on length and number hold down the work for huge
 * outlines.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad, normaliseRadians } from "@quorvel/core/geometry/numbers";
import {
  crossProduct,
  perpendicular,
  pointBetween,
  pointDistance,
  rotatePoint,
  scalePoint,
  unitVector,
} from "@quorvel/core/geometry/point";
import { polygonSignedArea, polylineLength } from "@quorvel/core/geometry/polygon";
import { rectCentre, rectCorners, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { Annotation, CircleMarkup, MarkupBorder, PolygonMarkup } from "../../model/markupRecord";
import { appendArc, ellipsePath } from "./arcPaths";
import { CLOSE_OP, moveTo, pathFromPoints } from "./path";
import type { PathOp } from "./pathOp";
import { seededRandom } from "./randomSource";

/** Points closer than this are one point. */
const CLOUD_EPSILON = 1 / 8092;
const MAX_ARCS = 4000;
/** In points. What is longer reaches far beyond any sheet, where nobody sees bumps. */
const LONGEST_CLOUD = 250_000;
const ARC_SIZE_PER_INTENSITY = 6.5;
const DEFAULT_INTENSITY = 2;
const ELLIPSE_SAMPLES = 360;
const MIN_SEMI_AXIS = 1e-6;

export interface CloudOptions {
  readonly closed: boolean;
  /** Gives the arcs random sizes, always the same for the same text. */
  readonly randomSeed?: string;
}

interface Edge {
  readonly start: Point;
  readonly length: number;
  readonly direction: Point;
}

/** The border's intensity, or the usual one where it has none that can be drawn. */
export function cloudIntensityOf({ cloudIntensity = 0 }: Pick<MarkupBorder, "cloudIntensity">): number {
  // Zero, negative, NaN and infinite intensities all fall back to the default.
  return cloudIntensity > 0 && Number.isFinite(cloudIntensity) ? cloudIntensity : DEFAULT_INTENSITY;
}

/** The wanted size of one bump. */
export function cloudBulgeSize(cloudIntensity: number | undefined): number {
  return ARC_SIZE_PER_INTENSITY * cloudIntensityOf({ cloudIntensity });
}

/** A border whose dashes and bumps are so much larger. */
export function scaledBorder(border: MarkupBorder, factor: number): MarkupBorder {
  const { style, dashes } = border;
  // A cloudy border without an intensity gets the default written out and scaled, for example 2 *
  // 3 = 6; left out, it would still be drawn with bumps of the usual size.
  return {
    ...border,
    ...(dashes && { dashes: dashes.map((dash) => dash * factor) }),
    ...(style === "cloudy" && { cloudIntensity: cloudIntensityOf(border) * factor }),
  };
}

/** About how many bumps a markup is drawn with; 0 for one without a cloud. */
export function cloudArcCount(markup: Annotation): number {
  if (markup.border.style !== "cloudy") return 0;
  const outline = "box" in markup ? rectCorners(markup.box) : "points" in markup ? markup.points : [];
  const length = polylineLength(outline);
  return length > LONGEST_CLOUD ? 0 : Math.min(MAX_ARCS, length / cloudBulgeSize(markup.border.cloudIntensity));
}

/** A run of bumps along the points, outwards on a closed ring. */
export function cloudPath(
  points: readonly Point[],
  intensity: number | undefined,
  { closed, randomSeed }: CloudOptions,
): PathOp[] {
  const ring = distinctPoints(points, closed);
  if (ring.length < 2) return [];
  const line = closed ? [...ring, ring[0]] : ring;
  const total = polylineLength(line);
  // A NaN or infinite coordinate shows up in the total, and nothing is drawn.
  if (!Number.isFinite(total)) return [];
  if (total > LONGEST_CLOUD) return pathFromPoints(ring, closed);
  // Puts a floor under the bump size to hold down the number of arcs. With a total of 100 000 it
  // is 25, which replaces the 13 of the default intensity.
  const smallest = total / MAX_ARCS;
  const size = Math.max(cloudBulgeSize(intensity), smallest);
  const side = outerSide(ring);
  if (closed && ring.length >= 3 && randomSeed === undefined) return ringCloud(edgesOf(line), size, side);

  const random = randomSeed === undefined ? null : seededRandom(randomSeed);
  const path = bumpsAlong(line, side, (length) =>
    random ? randomParts(length, smallest, random) : equalParts(length, size),
  );
  return closed ? [...path, CLOSE_OP] : path;
}

/** Bumps lie on the left of a line for 1 and on its right for -1. */
export type CloudSide = 1 | -1;

export function outerSide(ring: readonly Point[]): CloudSide {
  // A ring with a positive area runs counter-clockwise with its inside on the left, so outwards is
  // right, -1. Fewer than three points have no inside and also get -1.
  return ring.length < 3 || polygonSignedArea(ring) >= 0 ? -1 : 1;
}

export function distinctPoints(points: readonly Point[], closed: boolean): Point[] {
  const kept: Point[] = [];
  for (const point of points) {
    const last = kept.at(-1);
    // The negated test keeps a point whose distance is NaN, so that the total length reveals it
    // later.
    if (!last || !(pointDistance(last, point) <= CLOUD_EPSILON)) kept.push(point);
  }
  // `cloudPath` closes the ring itself, so a repeated first point at the end would make an edge
  // without length.
  if (closed && kept.length > 1 && pointDistance(kept[0], kept[kept.length - 1]) <= CLOUD_EPSILON) kept.pop();
  return kept;
}

function edgesOf(line: readonly Point[]): Edge[] {
  const edges = line.slice(1).map((end, index) => {
    const start = line[index];
    const direction = unitVector({ x: end.x - start.x, y: end.y - start.y });
    return { start, length: pointDistance(start, end), direction };
  });
  return edges.filter(({ length }) => length >= CLOUD_EPSILON);
}

export function equalParts(length: number, size: number): number[] {
  // Rounding down makes the parts at least `size` long, unless the edge itself is shorter: 50 at
  // size 13 gives 3 parts of 16.67.
  const count = Math.max(Math.floor(length / size), 1);
  return new Array(count).fill(length / count);
}

/** Parts of some 2 to 40 units, whatever the intensity. */
function randomParts(length: number, smallest: number, random: () => number): number[] {
  const parts: number[] = [];
  let rest = length;
  while (rest >= CLOUD_EPSILON) {
    // The radius lies from 1 to 20, or higher where `smallest` asks for more. As a part is at
    // least 2 long or all that is left, the loop ends.
    const radius = Math.max(20 * random(), 1, smallest / 2);
    // A remainder below 1 joins the last bump: with 10 left and a radius of 4.7, the part is 10
    // and not 9.4.
    const part = rest - 2 * radius < 1 ? rest : 2 * radius;
    parts.push(part);
    rest -= part;
  }
  return parts;
}

function along({ start, direction }: Edge, distance: number): Point {
  return { x: start.x + direction.x * distance, y: start.y + direction.y * distance };
}

/** Half circles whose diameters lie on the line, and fill each of its segments with the parts into which it is cut. */
export function bumpsAlong(
  line: readonly Point[],
  side: CloudSide,
  partsOf: (length: number) => readonly number[],
): PathOp[] {
  const path = [moveTo(line[0])];
  for (const edge of edgesOf(line)) {
    const backwards = Math.atan2(-edge.direction.y, -edge.direction.x);
    let done = 0;
    for (const part of partsOf(edge.length)) {
      // Side -1 sweeps by plus half a turn: on an edge that runs to the right, this goes from the
      // left end through the bottom, which is the line's right-hand side.
      appendArc(path, along(edge, done + part / 2), part / 2, backwards, -side * Math.PI);
      done += part;
    }
  }
  return path;
}

/** Bumps from middle to middle of the parts, with one arc round each corner. */
function ringCloud(edges: readonly Edge[], size: number, side: number): PathOp[] {
  if (edges.length < 2) return [];
  const steps = edges.map(({ length }) => length / Math.max(Math.floor(length / size), 1));
  const anchor = (edge: number, index: number) => along(edges[edge], steps[edge] * (index + 0.5));
  const path = [moveTo(anchor(0, 0))];
  edges.forEach((edge, index) => {
    // Rounded because the division may come out just beside the whole number from which the step
    // was made.
    const count = Math.round(edge.length / steps[index]);
    for (let i = 1; i < count; i++) {
      appendArcBetween(path, anchor(index, i - 1), anchor(index, i), steps[index] / 2, side, false);
    }
    const next = (index + 1) % edges.length;
    // Positive at a corner that points outwards, whichever way the ring runs. There the large arc
    // goes round the corner; an inward corner or a straight run gets the small one.
    const turn = crossProduct(edge.direction, edges[next].direction) * -side;
    // The mean radius of both edges' bumps. At a square corner with steps of 10, the anchors are
    // 7.07 apart and the radius is 5, which puts the centre on the corner and gives a
    // three-quarter circle.
    const radius = (steps[index] + steps[next]) / 4;
    appendArcBetween(path, anchor(index, count - 1), anchor(next, 0), radius, side, turn > 1e-12);
  });
  path.push(CLOSE_OP);
  return path;
}

function appendArcBetween(path: PathOp[], from: Point, to: Point, radius: number, side: number, large: boolean): void {
  const chord = pointDistance(from, to);
  if (!(chord > CLOUD_EPSILON)) return;
  const used = Math.max(radius, chord / 2);
  const normal = scalePoint(perpendicular({ x: (to.x - from.x) / chord, y: (to.y - from.y) / chord }), side);
  // The large arc has its centre on the outer side of the chord, the small one on the inner side.
  const offset = Math.sqrt(Math.max(0, used ** 2 - chord ** 2 / 4)) * (large ? 1 : -1);
  const centre = { x: (from.x + to.x) / 2 + normal.x * offset, y: (from.y + to.y) / 2 + normal.y * offset };
  const start = Math.atan2(from.y - centre.y, from.x - centre.x);
  const toEnd = normaliseRadians(Math.atan2(to.y - centre.y, to.x - centre.x) - start);
  const toNormal = normaliseRadians(Math.atan2(normal.y, normal.x) - start);
  // The sweep must pass the outward normal. If that comes before the end when turning
  // counter-clockwise, this is the way; otherwise the arc runs clockwise through the remaining
  // angle.
  appendArc(path, centre, used, start, toNormal <= toEnd ? toEnd : toEnd - 2 * Math.PI);
}

/** `rotation` in degrees, as on every markup. */
export function ellipseCloudPath(box: Rect, rotation: number, intensity: number | undefined): PathOp[] {
  const centre = rectCentre(box);
  const rx = rectWidth(box) / 2;
  const ry = rectHeight(box) / 2;
  const turn = degToRad(rotation);
  // An ellipse too flat for bumps is drawn as a plain one.
  if (rx <= MIN_SEMI_AXIS || ry <= MIN_SEMI_AXIS) return ellipsePath(centre, rx, ry, turn);
  const samples = Array.from({ length: ELLIPSE_SAMPLES + 1 }, (_, i) => {
    const angle = (i / ELLIPSE_SAMPLES) * 2 * Math.PI;
    const point = { x: centre.x + rx * Math.cos(angle), y: centre.y + ry * Math.sin(angle) };
    return rotatePoint(point, turn, centre);
  });
  return cloudPath(pointsAtEqualLengths(samples, cloudBulgeSize(intensity)), intensity, { closed: true });
}

function pointsAtEqualLengths(samples: readonly Point[], size: number): Point[] {
  const lengths = [0];
  for (let i = 1; i < samples.length; i++) {
    lengths.push(lengths[i - 1] + pointDistance(samples[i - 1], samples[i]));
  }
  const total = lengths[lengths.length - 1];
  if (!Number.isFinite(total)) return [];
  // A length of 314 at size 13 gives 24 points 13.08 apart. The end isn't among them, as it is the
  // start again.
  const count = Math.min(MAX_ARCS, Math.max(4, Math.floor(total / size)));
  let sample = 1;
  return Array.from({ length: count }, (_, i) => {
    const target = (total * i) / count;
    // Targets only grow, so the search goes on from the last sample and the samples are walked
    // once.
    while (sample < samples.length - 1 && lengths[sample] < target) sample++;
    const [from, to] = [samples[sample - 1], samples[sample]];
    const share = (target - lengths[sample - 1]) / (lengths[sample] - lengths[sample - 1]);
    return pointBetween(from, to, share);
  });
}

interface TurnedBox {
  readonly box: Rect;
  readonly rotation: number;
  readonly border: MarkupBorder;
}

/** The corners of a box turned about its centre by `rotation` degrees, in the order of `rectCorners`. */
export function boxCorners(box: Rect, rotation = 0): readonly [Point, Point, Point, Point] {
  const corners = rectCorners(box);
  if (rotation === 0) return corners;
  const centre = rectCentre(box);
  const turn = (corner: Point) => rotatePoint(corner, degToRad(rotation), centre);
  return [turn(corners[0]), turn(corners[1]), turn(corners[2]), turn(corners[3])];
}

export function boxOutlinePath(markup: TurnedBox, cloudy: boolean): PathOp[] {
  const corners = boxCorners(markup.box, markup.rotation);
  return cloudy ? cloudPath(corners, markup.border.cloudIntensity, { closed: true }) : pathFromPoints(corners, true);
}

export function ellipseOrCloudPath({ box, rotation, border }: CircleMarkup, cloudy: boolean): PathOp[] {
  if (cloudy) return ellipseCloudPath(box, rotation, border.cloudIntensity);
  return ellipsePath(rectCentre(box), rectWidth(box) / 2, rectHeight(box) / 2, degToRad(rotation));
}

export function polygonCloudPath({ points, border, cloudArcs, id }: PolygonMarkup): PathOp[] {
  // With the markup's id as the seed, the random bumps come out the same at each drawing.
  const seed = cloudArcs === "random" ? { randomSeed: id } : {};
  return cloudPath(points, border.cloudIntensity, { closed: true, ...seed });
}

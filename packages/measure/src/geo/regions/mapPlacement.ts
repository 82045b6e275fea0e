import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectCorners, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { CoordinateSystem } from "../coordinate-systems/coordinateSystem";
import { projectLatLon } from "../coordinate-systems/projection";
import { fitAffine } from "./affineFit";
import { hasGrid, unitOf } from "./systemTraits";

const LARGEST_PCSM_NUMBER = 1e12;

export type Pair = readonly [number, number];

/** How far the file's own matrix strays from its control points, when it was set aside for that. */
export interface PcsmGap {
  readonly metres: number;
  readonly tolerance: number;
}

/**
 * How page points reach the ground: "projected" gives grid metres, the other modes give x as longitude and y as
 * latitude, because the system has no grid ("geographic") or none that can be used ("fallback").
 */
export interface MapPlacement {
  readonly mode: "projected" | "geographic" | "fallback";
  readonly transform: Matrix;
  readonly pcsmUsed: boolean;
  readonly pcsmGap: PcsmGap | null;
}

export interface ControlPoint {
  readonly page: Point;
  /** Latitude and longitude, or east and north. */
  readonly ground: Pair;
}

/** Null when neither the file's matrix nor its control points tie the page to the ground. */
export function placeOnGround(
  crs: CoordinateSystem,
  controls: readonly ControlPoint[] | null,
  pcsm: readonly number[] | null,
  box: Rect,
): MapPlacement | null {
  const matrix = hasGrid(crs) ? gridMatrix(pcsm, unitOf(crs).toMetre) : null;
  if (!controls) return matrix && { mode: "projected", transform: matrix, pcsmUsed: true, pcsmGap: null };
  // Some files give control points on the grid, where latitudes and longitudes are due.
  const areOnGrid = hasGrid(crs) && controls.some(({ ground: [a, b] }) => Math.abs(a) > 90 || Math.abs(b) > 360);
  const targets = hasGrid(crs) ? gridTargets(crs, controls, areOnGrid) : null;
  const projected = targets && placeOnGrid(controls, targets, matrix, box);
  if (projected || areOnGrid) return projected;
  return placeByLatLon(controls, crs.kind === "geographic" ? "geographic" : "fallback");
}

/** The page-to-grid part of the file's 4 by 3 matrix, which is written row by row. */
function gridMatrix(pcsm: readonly number[] | null, toMetre: number): Matrix | null {
  if (pcsm?.length !== 12 || !pcsm.every((value) => Math.abs(value) < LARGEST_PCSM_NUMBER)) return null;
  const [a, b, c, d, e, f] = [0, 1, 3, 4, 9, 10].map((index) => pcsm[index] * toMetre);
  return a * d - b * c === 0 ? null : [a, b, c, d, e, f];
}

function gridTargets(crs: CoordinateSystem, controls: readonly ControlPoint[], areOnGrid: boolean): Point[] | null {
  const toMetre = unitOf(crs).toMetre;
  const targets: Point[] = [];
  for (const { ground } of controls) {
    const grid = areOnGrid ? ground.map((value) => value * toMetre) : projectLatLon(crs, ...ground);
    if (!grid) return null;
    targets.push({ x: grid[0], y: grid[1] });
  }
  return targets;
}

/** By the file's matrix where it agrees with the control points, else by a map fitted to them. */
function placeOnGrid(
  controls: readonly ControlPoint[],
  targets: readonly Point[],
  matrix: Matrix | null,
  box: Rect,
): MapPlacement | null {
  const points = controls.map(({ page }) => page);
  const fit = fitAffine(points, targets);
  const reach = rectFromPoints(targets);
  const tolerance = 0.001 * Math.hypot(rectWidth(reach), rectHeight(reach)) + 1;
  const agrees = (candidate: Matrix) =>
    points.every((point, i) => pointDistance(transformPoint(candidate, point), targets[i]) <= tolerance);
  if (matrix && (!fit || agrees(matrix))) {
    return { mode: "projected", transform: matrix, pcsmUsed: true, pcsmGap: null };
  }
  if (!fit) return null;
  const metres = matrix ? largestGap(matrix, fit, box) : 0;
  const pcsmGap = Number.isFinite(metres) && metres > tolerance ? { metres, tolerance } : null;
  return { mode: "projected", transform: fit, pcsmUsed: false, pcsmGap };
}

function largestGap(matrix: Matrix, fit: Matrix, box: Rect): number {
  const probes = [...rectCorners(box), rectCentre(box)];
  return Math.max(...probes.map((point) => pointDistance(transformPoint(matrix, point), transformPoint(fit, point))));
}

function placeByLatLon(controls: readonly ControlPoint[], mode: "geographic" | "fallback"): MapPlacement | null {
  if (controls.some(({ ground: [latitude] }) => Math.abs(latitude) > 90)) return null;
  const targets = controls.map(({ ground: [latitude, longitude] }) => ({ x: longitude, y: latitude }));
  const transform = fitAffine(
    controls.map(({ page }) => page),
    targets,
  );
  return transform && { mode, transform, pcsmUsed: false, pcsmGap: null };
}

import { bulgedPolygonPath, bulgedPolylinePath } from "@quorvel/annotations/geometry/paths/bulges";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import { subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea, polylineLength } from "@quorvel/core/geometry/polygon";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { geodesicArea, geodesicLength } from "@quorvel/measure/geo/regions/geodesic";
import { GeoRegion, regionAt } from "@quorvel/measure/geo/regions/geoRegion";
import type { MeasureGeometry } from "@quorvel/measure/geometry/quantity";
import { isPositive, makeScale, type Scale } from "@quorvel/measure/scales/scale";
import { convertLength } from "@quorvel/measure/units/units";

/** What a page with a map measures at until it is known where. */
export const GROUND_SCALE: Scale = makeScale(1, "mm", 1, "m");

const MAX_POINTS = 10_000;

/** The parts of the drawing in front that are maps. */
let regions: ReadonlyMap<PageIndex, readonly GeoRegion[]> = new Map();
subscribeGeoMeasures((measures) => {
  const found = Array.from(measures, ([page, ofPage]) => [page, ofPage.flatMap((one) => GeoRegion.from(one) ?? [])]);
  regions = new Map(found as [PageIndex, GeoRegion[]][]);
});

export function hasGroundMap(page: PageIndex): boolean {
  return (regions.get(page)?.length ?? 0) > 0;
}

export function pageRegionAt(page: PageIndex, { x, y }: Point): GeoRegion | null {
  return regionAt(regions.get(page) ?? [], x, y);
}

/** The point that decides which map a geometry is measured on; null for what is never measured on one. */
export function groundAnchor(geometry: MeasureGeometry): Point | null {
  if (geometry.kind === "distance") return geometry.start;
  return geometry.kind === "perimeter" || geometry.kind === "area" ? geometry.points[0] : null;
}

/**
 * The scale at which the geometry measures what it does on the ground: maps stretch lengths differently from place to
 * place. Null for what doesn't lie on one map.
 */
export function groundScaleAt(page: PageIndex, geometry: MeasureGeometry, userUnit = 1): Scale | null {
  const anchor = groundAnchor(geometry);
  const region = anchor && pageRegionAt(page, anchor);
  const path = pathOf(geometry);
  if (!region || path.length < 2 || path.length > MAX_POINTS) return null;
  const positions: (readonly [number, number])[] = [];
  for (const { x, y } of path) {
    const position = region.contains(x, y) ? region.at(x, y) : null;
    if (!position) return null;
    positions.push([position.lat, position.lon]);
  }
  const isArea = geometry.kind === "area";
  const ellipsoid = region.groundEllipsoid;
  const ground = isArea ? geodesicArea(positions, ellipsoid) : geodesicLength(positions, false, ellipsoid);
  const paper = isArea ? polygonArea(path) : polylineLength(path);
  const ratio = ground === null ? Number.NaN : ground / paper;
  const metresPerPoint = isArea ? Math.sqrt(ratio) : ratio;
  const metres = metresPerPoint / convertLength(userUnit, "pt", "mm");
  return isPositive(metres) ? makeScale(1, "mm", Number(metres.toPrecision(10)), "m") : null;
}

/** The corners, and points along the arcs between them. */
function pathOf(geometry: MeasureGeometry): readonly Point[] {
  if (geometry.kind === "distance") return [geometry.start, geometry.end];
  if (geometry.kind !== "perimeter" && geometry.kind !== "area") return [];
  const { kind, points, bulges } = geometry;
  if (!bulges || points.length > MAX_POINTS) return points;
  const outline = kind === "area" ? bulgedPolygonPath : bulgedPolylinePath;
  return flattenPath(outline(points, [...bulges]))[0] ?? [];
}

import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { arcPoints } from "@quorvel/annotations/geometry/paths/arcPaths";
import { bulgedPolygonPath, bulgedPolylinePath } from "@quorvel/annotations/geometry/paths/bulges";
import { ellipseOrCloudPath } from "@quorvel/annotations/geometry/paths/clouds";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea, polylineLength } from "@quorvel/core/geometry/polygon";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { geodesicArea, geodesicLength } from "@quorvel/measure/geo/regions/geodesic";
import { GeoRegion, regionAt } from "@quorvel/measure/geo/regions/geoRegion";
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

/** The point that decides which map a markup is measured on; null for what is never measured on one. */
export function groundAnchor(markup: Annotation): Point | null {
  if (markup.type === "circle") return rectCentre(markup.box);
  const geometry = measureGeometryOf(markup);
  if (!geometry || geometry.kind === "ellipse") return null;
  return "points" in geometry ? geometry.points[0] : geometry.start;
}

/**
 * The scale at which a markup measures what it does on the ground: maps stretch lengths differently from place to place.
 * Null for what doesn't lie on a map.
 */
export function groundScaleAt(markup: Annotation, userUnit = 1): Scale | null {
  const anchor = groundAnchor(markup);
  const region = anchor && pageRegionAt(markup.page, anchor);
  const outline = region && outlineOf(markup);
  return outline ? scaleAlong(region, outline, userUnit) : null;
}

/** The scale at which the map shows the ground under an outline; beyond the map's edge its paper goes on at the same scale. */
export function scaleAlong(region: GeoRegion, { points, isArea }: Outline, userUnit: number): Scale | null {
  if (points.length < 2) return null;
  const path = thinned(points);
  const positions: (readonly [number, number])[] = [];
  for (const { x, y } of path) {
    const position = region.at(x, y);
    if (!position) return null;
    positions.push([position.lat, position.lon]);
  }
  const ellipsoid = region.groundEllipsoid;
  const ground = isArea ? geodesicArea(positions, ellipsoid) : geodesicLength(positions, false, ellipsoid);
  const paper = isArea ? polygonArea(path) : polylineLength(path);
  const ratio = ground === null ? Number.NaN : ground / paper;
  const metresPerPoint = isArea ? Math.sqrt(ratio) : ratio;
  const metres = metresPerPoint / convertLength(userUnit, "pt", "mm");
  return isPositive(metres) ? makeScale(1, "mm", Number(metres.toPrecision(10)), "m") : null;
}

interface Outline {
  readonly points: readonly Point[];
  readonly isArea: boolean;
}

/** What is measured, with points along its arcs. */
function outlineOf(markup: Annotation): Outline | null {
  if (markup.type === "circle")
    return { points: flattenPath(ellipseOrCloudPath(markup, false))[0] ?? [], isArea: true };
  const geometry = measureGeometryOf(markup);
  if (!geometry || geometry.kind === "ellipse") return null;
  if (geometry.kind === "distance") return { points: [geometry.start, geometry.end], isArea: false };
  if (geometry.kind === "arc") {
    return { points: arcPoints([geometry.start, geometry.through, geometry.end]), isArea: false };
  }
  const { points, bulges } = geometry;
  const isArea = geometry.kind === "area";
  if (!bulges || points.length > MAX_POINTS) return { points, isArea };
  const path = isArea ? bulgedPolygonPath(points, [...bulges]) : bulgedPolylinePath(points, [...bulges]);
  return { points: flattenPath(path)[0] ?? [], isArea };
}

/** A share of the points tells the scale as well. */
function thinned(points: readonly Point[]): readonly Point[] {
  const step = Math.ceil(points.length / MAX_POINTS);
  return step > 1 ? points.filter((_, index) => index % step === 0) : points;
}

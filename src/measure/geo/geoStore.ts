import { scaleAlong } from "@app/adapter/measuring/page-scales/groundMaps";
import { keptSetting } from "@app/model/keptSetting";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { bulgedPolygonPath, bulgedPolylinePath, bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { flattenPath } from "@quorvel/annotations/geometry/paths/path";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { cutoutRings } from "@quorvel/annotations/model/operations/takeoff";
import type { Point } from "@quorvel/core/geometry/geometry";
import { polygonArea, polylineLength } from "@quorvel/core/geometry/polygon";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { geodesicArea, geodesicLength } from "@quorvel/measure/geo/regions/geodesic";
import { type GeoPosition, type GeoRegion, regionAt } from "@quorvel/measure/geo/regions/geoRegion";
import { formatLatLon, formatLatLonDms } from "@quorvel/measure/geo/regions/positionText";
import { bulgedPolygonArea, bulgedRunLength } from "@quorvel/measure/geometry/arcs";
import { worldMetresPerPoint } from "@quorvel/measure/scales/scale";

interface GeoState {
  /** Which parts of the drawing in front are maps. */
  readonly regions: ReadonlyMap<PageIndex, readonly GeoRegion[]>;
  /** Positions are written in degrees, minutes and seconds instead of decimal degrees. */
  readonly dms: boolean;
}

const keptDms = keptSetting("quorvel-markup.positionsInDms", (stored) => stored === true);
const MAX_MEASURED_POINTS = 10_000;
/** By how much a scale that people measured may miss the map's own. */
const SAME_SCALE = 0.02;

/** The places on earth that the drawing in front shows. */
export const geoStore = new Store<GeoState>({
  regions: new Map(),
  dms: keptDms.get(),
});

/** Whether some page has areas with coordinates. */
export function useHasGeoAreas(): boolean {
  return useStore(geoStore, ({ regions }) => regions.size > 0);
}

export function toggleDms(): void {
  const dms = !geoStore.get().dms;
  geoStore.set({ dms });
  keptDms.set(dms);
}

export function formatPosition({ lat, lon }: Pick<GeoPosition, "lat" | "lon">, dms = geoStore.get().dms): string {
  return (dms ? formatLatLonDms : formatLatLon)(lat, lon);
}

/** Null where the page is no map. */
export function readingAt(page: PageIndex, x: number, y: number): GeoPosition | null {
  return mapAt(page, { x, y })?.at(x, y) ?? null;
}

/** The map that a point lies on. A part with another scale than the map round it is a detail, which shows another place. */
function mapAt(page: PageIndex, point: Point): GeoRegion | null {
  const region = regionAt(geoStore.get().regions.get(page) ?? [], point.x, point.y);
  const part = region && engineInFront().currentTakeoff()?.viewports.at(page, point);
  if (!part) return region;
  const beside = { x: point.x + 1, y: point.y };
  const userUnit = engineInFront().readerSpace(page + 1)?.userUnit ?? 1;
  const ground = scaleAlong(region, { points: [point, beside], isArea: false }, userUnit);
  const ratio = ground ? worldMetresPerPoint(part.scale) / worldMetresPerPoint(ground) : Number.NaN;
  return Math.abs(ratio - 1) < SAME_SCALE ? region : null;
}

export interface GroundMeasure {
  /** In metres: along the points, and back to the first one when they are closed. */
  readonly length: number;
  /** In square metres; null for an open line. */
  readonly area: number | null;
}

/** The true size on the ground; null unless one map holds all points. */
export function geoMeasure(page: PageIndex, points: readonly Point[], closed: boolean): GroundMeasure | null {
  if (points.length === 0 || points.length > MAX_MEASURED_POINTS) return null;
  const region = mapAt(page, points[0]!);
  if (!region) return null;
  const path: [number, number][] = [];
  for (const { x, y } of points) {
    const position = region.contains(x, y) ? region.at(x, y) : null;
    if (!position) return null;
    path.push([position.lat, position.lon]);
  }
  const length = geodesicLength(path, closed, region.groundEllipsoid);
  return length === null ? null : { length, area: closed ? geodesicArea(path, region.groundEllipsoid) : null };
}

/**
 * The true size of a line or shape: with its arcs, and without what is cut out of it, as its label has it. Null off the map.
 */
export function groundSizeOf(markup: Annotation): GroundMeasure | null {
  const { page } = markup;
  if (markup.type === "line") return geoMeasure(page, [markup.start, markup.end], false);
  if (markup.type !== "polyline" && markup.type !== "polygon") return null;
  const { points } = markup;
  const isClosed = markup.type === "polygon";
  const bulges = bulgesOf(markup) ?? undefined;
  const path = (isClosed ? bulgedPolygonPath : bulgedPolylinePath)(points, bulges ?? null);
  const drawn = flattenPath(path)[0] ?? []; // its arcs are made of straight pieces
  const size = geoMeasure(page, drawn, isClosed);
  if (!size) return null;
  const length = bulgedRunLength(isClosed ? [...points, points[0]!] : points, bulges);
  const holes = cutoutRings(markup).reduce((sum, ring) => sum + polygonArea(ring), 0);
  const area = bulgedPolygonArea(points, bulges) - holes;
  return {
    length: size.length * shareOf(length, polylineLength(drawn)),
    area: size.area === null ? null : size.area * shareOf(area, polygonArea(drawn)),
  };
}

const shareOf = (part: number, whole: number) => (whole > 0 ? part / whole : 1);

import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { pointInPolygon } from "@quorvel/core/geometry/polygon";
import { rectContainsPoint, rectFromArray, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { METRE, OSGB36_TO_WGS84, WGS_84 } from "../coordinate-systems/constants";
import type { CoordinateSystem, Ellipsoid, MapLengthUnit } from "../coordinate-systems/coordinateSystem";
import { fromWgs84LatLon, isWgs84Based, toWgs84LatLon } from "../coordinate-systems/datum";
import { crsFromGeoSpec } from "../coordinate-systems/geoSpec";
import { areBounded, foldLongitude } from "../coordinate-systems/numberChecks";
import { gridToLatLon, projectLatLon } from "../coordinate-systems/projection";
import type { GeoMeasure } from "./geoMeasure";
import { type MapPlacement, type Pair, type PcsmGap, placeOnGround } from "./mapPlacement";
import { hasGrid, isParametric, shiftOf, unitOf } from "./systemTraits";

const MAX_NAME = 120;
const MAX_PAIRS = 64;
const MAX_PCSM_NUMBERS = 16;

const UNIT_SQUARE: readonly Pair[] = [
  [0, 0],
  [0, 1],
  [1, 1],
  [1, 0],
];

export interface GeoPosition {
  /** WGS 84 where the system can be shifted to it, else on the system's own datum. */
  readonly lat: number;
  readonly lon: number;
  /** Grid metres, or null for a position without a grid. */
  readonly east: number | null;
  readonly north: number | null;
  /** The system that the grid values belong to, and the unit in which it states them. */
  readonly crs: string;
  readonly unit: MapLengthUnit;
  readonly projected: "yes" | "geographic" | "unsupported";
}

/** An area of a page that is tied to positions on the earth. */
export class GeoRegion {
  readonly pcsmUsed: boolean;
  readonly pcsmGap: PcsmGap | null;

  private constructor(
    readonly name: string,
    readonly crs: CoordinateSystem,
    /** The system that positions are shown in. */
    readonly display: CoordinateSystem,
    /** The file's own page-to-grid numbers, used or not. */
    readonly pcsm: readonly number[] | null,
    readonly box: Rect,
    private readonly ring: readonly Point[],
    private readonly placement: MapPlacement,
  ) {
    this.pcsmUsed = placement.pcsmUsed;
    this.pcsmGap = placement.pcsmGap;
  }

  /** Null when the measure ties the page to nothing. */
  static from(measure: GeoMeasure): GeoRegion | null {
    const { bbox } = measure;
    if (bbox?.length !== 4 || !areBounded(...bbox)) return null;
    const box = rectFromArray(bbox);
    if (rectWidth(box) <= 0 || rectHeight(box) <= 0) return null;
    // Fractions count from the box's first corner as stored, which need not be its lower left.
    const [x0, y0, x2, y2] = bbox;
    const onPage = ([u, v]: Pair): Point => ({ x: x0 + u * (x2 - x0), y: y0 + v * (y2 - y0) });

    const bounds = readPairs(measure.bounds) ?? UNIT_SQUARE;
    const ground = readPairs(measure.gpts);
    const fractions = readPairs(measure.lpts) ?? (ground?.length === bounds.length ? bounds : null);
    const isPaired = ground !== null && ground.length === fractions?.length;
    const controls = isPaired ? ground.map((pair, i) => ({ page: onPage(fractions[i]), ground: pair })) : null;

    const crs = crsFromGeoSpec(measure.gcs);
    const placement = placeOnGround(crs, controls, measure.pcsm, box);
    if (!placement) return null;
    const pcsm = isNumberList(measure.pcsm) ? [...measure.pcsm] : null;
    const name = (measure.name ?? "").slice(0, MAX_NAME);
    return new GeoRegion(name, crs, displaySystem(measure, crs), pcsm, box, bounds.map(onPage), placement);
  }

  /** The ellipsoid that lengths and areas on the ground are measured on. */
  get groundEllipsoid(): Ellipsoid {
    if (this.crs.kind === "geographic") return this.crs.ellipsoid;
    return isParametric(this.crs) && !this.crs.toWgs84 ? this.crs.ellipsoid : WGS_84;
  }

  get needsOstn15(): boolean {
    return [this.crs, this.display].some((system) => shiftOf(system) === OSGB36_TO_WGS84);
  }

  contains(x: number, y: number): boolean {
    return areBounded(x, y) && rectContainsPoint(this.box, { x, y }) && pointInPolygon({ x, y }, this.ring);
  }

  /** The position of a page point, also of one outside the region; null when it cannot be computed. */
  at(x: number, y: number): GeoPosition | null {
    if (!areBounded(x, y)) return null;
    const reached = transformPoint(this.placement.transform, { x, y });
    const position = this.placement.mode === "projected" ? this.gridPosition(reached) : this.plainPosition(reached);
    return position && this.display !== this.crs ? this.shown(position) : position;
  }

  private gridPosition({ x: east, y: north }: Point): GeoPosition | null {
    const own = gridToLatLon(this.crs, east, north);
    const shift = shiftOf(this.crs);
    const position = own && shift ? toWgs84LatLon(shift, ...own) : own;
    if (!position) return null;
    const [lat, lon] = position;
    return { lat, lon, east, north, crs: this.crs.name, unit: unitOf(this.crs), projected: "yes" };
  }

  private plainPosition({ x: longitude, y: latitude }: Point): GeoPosition | null {
    if (!areBounded(latitude, longitude) || Math.abs(latitude) > 90) return null;
    const projected = this.placement.mode === "geographic" ? "geographic" : "unsupported";
    const lon = foldLongitude(longitude);
    return { lat: latitude, lon, east: null, north: null, crs: this.crs.name, unit: METRE, projected };
  }

  /** The position with the display system's grid values, when it reaches that far. */
  private shown(position: GeoPosition): GeoPosition {
    const shift = shiftOf(this.display);
    const { lat, lon } = position;
    const own = shift ? fromWgs84LatLon(shift, lat, lon) : ([lat, lon] as const);
    const grid = own && projectLatLon(this.display, ...own);
    if (!grid) return position;
    const [east, north] = grid;
    return { ...position, east, north, crs: this.display.name, unit: unitOf(this.display), projected: "yes" };
  }
}

/** The last region of the list that holds the point: later ones lie on top. */
export function regionAt(regions: readonly GeoRegion[], x: number, y: number): GeoRegion | null {
  return regions.findLast((region) => region.contains(x, y)) ?? null;
}

function readPairs(numbers: readonly number[] | null | undefined): Pair[] | null {
  if (!numbers || numbers.length < 2 || numbers.length % 2 !== 0) return null;
  const read = numbers.slice(0, 2 * MAX_PAIRS);
  if (!areBounded(...read)) return null;
  return Array.from({ length: read.length / 2 }, (_, i) => [read[2 * i], read[2 * i + 1]]);
}

function isNumberList(numbers: readonly number[] | null | undefined): numbers is readonly number[] {
  return Array.isArray(numbers) && numbers.length <= MAX_PCSM_NUMBERS && numbers.every(Number.isFinite);
}

/** The display system the file asks for, where ground positions can be brought onto its datum. */
function displaySystem({ dcs }: GeoMeasure, ground: CoordinateSystem): CoordinateSystem {
  if (!dcs) return ground;
  const display = crsFromGeoSpec(dcs);
  return hasGrid(display) && (!shiftOf(display) || isWgs84Based(ground)) ? display : ground;
}

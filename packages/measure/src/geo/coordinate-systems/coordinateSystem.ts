/**
 * Angles are degrees with the latitude first, lengths are metres.
 * A position that cannot be computed is null; nothing in this folder throws.
 */

export type LatLon = readonly [latitude: number, longitude: number];
export type EastNorth = readonly [east: number, north: number];

export interface Ellipsoid {
  readonly name: string;
  /** The semi-major axis in metres. */
  readonly a: number;
  /** The flattening. */
  readonly f: number;
}

/** Seven parameters that move a position from one datum to another, by the position vector convention. */
export interface HelmertShift {
  /** Translations in metres. */
  readonly tx: number;
  readonly ty: number;
  readonly tz: number;
  /** Rotations in seconds of arc. */
  readonly rx: number;
  readonly ry: number;
  readonly rz: number;
  /** Scale difference in parts per million. */
  readonly sppm: number;
  readonly from: Ellipsoid;
  readonly to: Ellipsoid;
}

export interface MapLengthUnit {
  readonly name: string;
  readonly toMetre: number;
}

interface ProjectedSystem {
  readonly name: string;
  readonly ellipsoid: Ellipsoid;
  readonly centralMeridian: number;
  readonly latitudeOfOrigin: number;
  readonly scale: number;
  readonly falseEasting: number;
  readonly falseNorthing: number;
  /** The unit in which the source states grid values; absent for metres. Values held here are metres all the same. */
  readonly unit?: MapLengthUnit;
  readonly toWgs84?: HelmertShift;
}

export interface TransverseMercatorSystem extends ProjectedSystem {
  readonly kind: "tm";
}

export interface LambertConicSystem extends ProjectedSystem {
  readonly kind: "lcc";
  /** One latitude for the one-parallel form (the latitude of origin), two for the other. */
  readonly parallels: readonly [number] | readonly [number, number];
}

export interface GeographicSystem {
  readonly kind: "geographic";
  readonly name: string;
  readonly ellipsoid: Ellipsoid;
}

export type CoordinateSystem =
  | TransverseMercatorSystem
  | LambertConicSystem
  | { readonly kind: "webmerc"; readonly name: string }
  | GeographicSystem
  /** The name says what the system is called, or why it cannot be used. */
  | { readonly kind: "unsupported"; readonly name: string };

/** What a PDF says about a coordinate system. */
export interface GeoSpec {
  readonly type: string | null;
  readonly epsg: number | null;
  readonly wkt: string | null;
}

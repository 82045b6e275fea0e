import type { GeoSpec } from "../coordinate-systems/coordinateSystem";

/** One geospatial viewport of a page, with its number lists as the file states them. */
export interface GeoMeasure {
  readonly bbox: readonly number[];
  /** Control points on the ground: latitude and longitude in turn. */
  readonly gpts: readonly number[];
  /** The same points as fractions of the box. */
  readonly lpts: readonly number[] | null;
  /** The ring that the measure holds in, as fractions of the box. */
  readonly bounds: readonly number[] | null;
  readonly gcs: GeoSpec | null;
  /** The system that positions are shown in. */
  readonly dcs: GeoSpec | null;
  /** The matrix from the page to the projected grid. */
  readonly pcsm: readonly number[] | null;
  readonly name: string;
}

/** The scales, viewports and places on earth that a PDF gives its pages. */
export type { GeoMeasure } from "@quorvel/measure/geo/regions";
export * from "./page-measures/currentGeoMeasures";
export * from "./page-measures/geoMeasures";
export * from "./page-measures/pageScales";
export * from "./page-measures/rectilinear";

export { geodesicArea, geodesicLength } from "./geodesic";
export type { GeoMeasure } from "./geoMeasure";
export { type GeoPosition, GeoRegion, regionAt } from "./geoRegion";
export { OstnGrid, ostnGridPath, readOstnGrid, setOstnGrid } from "./ostnGrid";
export type { PcsmGap } from "./placement";
export { formatLatLon, formatLatLonDms } from "./positionText";

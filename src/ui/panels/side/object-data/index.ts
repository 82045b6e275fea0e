export { GeoReadout } from "./GeoReadout";
export { ObjectDataPanel } from "./ObjectDataPanel";

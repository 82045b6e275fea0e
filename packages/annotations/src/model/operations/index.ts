export { hatchExtrasFor } from "../data-records/hatch";
export { TAKEOFF_KEYS } from "../dataKeys";
export { commonArea } from "./commonArea";
export * from "./cutouts";
export * from "./records";
export * from "./slope";
export * from "./takeoff";

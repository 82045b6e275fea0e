export { hatchExtrasFor } from "../data-records/hatch";
export * from "./cutouts";
export * from "./records";
export * from "./slope";
export * from "./takeoff";

export { BULGE_KEY, RISE_KEY } from "../../model/dataKeys";
export * from "./arcs";
export * from "./bulges";
export * from "./clouds";
export * from "./dashes";
export * from "./hatch";
export * from "./lineEndings";
export * from "./path";
export * from "./types";

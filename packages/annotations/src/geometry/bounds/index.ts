// Turning, moving and handles stand in edits.ts, which is imported by that path: they make new records, and records
// need the bounds from here.
export { boxCorners } from "../paths";
export * from "./boxes";
export * from "./fringe";
export * from "./leaders";
export * from "./markupBounds";
export * from "./measured";
export * from "./outline";

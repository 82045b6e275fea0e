export * from "./annotationStore";
export * from "./changeTracker";
export * from "./markupScales";
export * from "./types";

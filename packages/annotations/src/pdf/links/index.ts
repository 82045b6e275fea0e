export * from "./checkUri";
export * from "./fieldAction";
export * from "./linkAnnotation";

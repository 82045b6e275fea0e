export * from "./checkUri";
export * from "./currentLink";
export * from "./fieldAction";
export * from "./linkAnnotation";

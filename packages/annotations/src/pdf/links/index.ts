export * from "./currentLink";
export * from "./gotoAction";
export * from "./linkAnnotation";

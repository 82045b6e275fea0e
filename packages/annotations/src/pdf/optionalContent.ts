/** PDF layers: which annotations and content they show, on screen and in print. What can't be read is visible. */
export * from "./optional-content/contentVisibility";
export * from "./optional-content/limits";
export * from "./optional-content/membership";
export * from "./optional-content/printLayers";
export * from "./optional-content/readMembership";

// Drawing lists import captions: nothing here may import them back.
export * from "./captionAnchoring";
export * from "./captionPosition";
export * from "./endingClearance";
export * from "./labelGeometry";
export * from "./labelSizes";
export * from "./labelText";
export * from "./lineFrame";

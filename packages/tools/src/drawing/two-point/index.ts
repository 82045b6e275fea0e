export * from "./areaTools";
export * from "./boxTools";
export * from "./lineTools";
export * from "./twoPointTool";
export * from "./wallOpeningTool";

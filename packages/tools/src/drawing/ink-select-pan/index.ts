export * from "./inkTool";
export * from "./panTool";
export * from "./selectTool";

export { findClosedOutline } from "./closedOutline";
export { DynamicFillTool } from "./dynamicFillTool";
export { type FillProblem, smallestRingAround } from "./rings";

export { withUserUnit as measureSettingsForPage } from "@quorvel/measure/scales";
export * from "./drawStyle";
export * from "./pagePoints";
export * from "./toolOptions";

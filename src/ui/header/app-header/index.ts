export { AppHeader } from "./AppHeader";
export { BrandMark } from "./BrandMark";
export * from "./pageLayout";

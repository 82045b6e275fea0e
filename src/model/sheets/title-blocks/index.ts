export * from "./references";
export { foldPosition, regionLabel, type SheetPosition, type TitleBlockRegion } from "./regions";
export * from "./titleBlock";

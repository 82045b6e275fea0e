export * from "./dialogFocus";
export * from "./findPatterns";
export * from "./followOnFrames";
export * from "./limitFilePick";
export * from "./pageChoices";
export * from "./resizeBoxByHandle";
export { installRovingTabIndex } from "./rovingTabIndex";
export * from "./texts";
export { carryPageSnapshots, snapshotPages } from "./viewCover";

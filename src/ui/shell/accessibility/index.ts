import "./accessibility.css";

export { installKeyboardDrawing } from "./keyboardDrawing";
export { announceLive, installLiveRegion } from "./liveRegion";
export { installPageGroupLabels } from "./pageGroupLabels";
export { installRovingTabIndex } from "./rovingTabIndex";
export { focusDrawing, installSkipLink } from "./skipLink";

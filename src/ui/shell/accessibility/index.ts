import "./accessibility.css";

export { installFocusKeeper } from "./focusKeeper";
export { installKeyboardDrawing } from "./keyboardDrawing";
export { announceLive, installLiveRegion } from "./liveRegion";
export { installPageGroupLabels } from "./pageGroupLabels";
export { focusDrawing, installSkipLink } from "./skipLink";

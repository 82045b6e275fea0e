export { NoScaleNote, SCALE_POPUP, ScaleControl } from "./ScaleControl";

export { LeftSidePanel } from "./LeftSidePanel";

export { verticalOverlap } from "../popup";
export { applyBarStyle } from "./applyBarStyle";
export { BarButton, type BarButtonProps } from "./BarButton";
export { floatingBarPosition, type WindowPoint } from "./floatingBar";
export { Toolbar } from "./Toolbar";
export { type ToolGroupButtonProps, ToolGroupRow } from "./ToolGroupRow";
export * from "./textChoices";

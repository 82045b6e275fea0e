export { applyBarStyle } from "./applyBarStyle";
export { BarButton, type BarButtonProps } from "./BarButton";
export { Toolbar } from "./Toolbar";
export { type ToolGroupButtonProps, ToolGroupRow } from "./ToolGroupRow";
export * from "./textChoices";

export { ToolChestPanel } from "./ToolChestPanel";

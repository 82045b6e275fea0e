export { ToolsRow } from "./ToolsRow";

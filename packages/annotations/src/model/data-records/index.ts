export { DYNAMIC_STAMP_KEY, LEGEND_TABLE_KEY, REDACT_KEYS } from "../dataKeys";
export * from "./countStyle";
export * from "./dynamicStamp";
export * from "./hatch";
export * from "./legendLayout";
export * from "./legendTable";
export * from "./redaction";

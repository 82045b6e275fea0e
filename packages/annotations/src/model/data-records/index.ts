export * from "./dynamicStamp";
export * from "./hatch";
export * from "./legendLayout";
export * from "./legendTable";
export * from "./redaction";
export * from "./redactionXfdf";

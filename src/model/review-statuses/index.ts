export * from "./chooseStatus";
export * from "./statusPills";
export * from "./statusRecords";
export * from "./statusSets";
export * from "./statusTone";

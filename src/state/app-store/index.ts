// The hook stands in ./useAppStore, which brings in the component framework.
export * from "./appState";
export { type AppPatch, appStore } from "./appStore";
export * from "./documentBytes";
export * from "./engineNotReady";
export * from "./fileReading";
export * from "./names";
export * from "./pageLabels";
export * from "./toasts";

// The hook stands in ./useViewerStore, which brings in the component framework.
export * from "./compareState";
export * from "./tabList";
export * from "./viewerSettings";
export * from "./viewerState";
export { viewerStore } from "./viewerStore";

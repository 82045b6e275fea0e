// The hook stands in ./useAccessibilityPrefs, which brings in the component framework.
export * from "./interfaceOptions";

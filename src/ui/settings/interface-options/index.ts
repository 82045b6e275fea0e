export * from "@app/state/interface-options";
export { useAccessibilityPrefs } from "@app/state/interface-options/useAccessibilityPrefs";
export { InterfaceOptions } from "./InterfaceOptions";

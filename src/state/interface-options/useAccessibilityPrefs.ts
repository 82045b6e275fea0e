/*
 * Gives a component the current accessibility choices and renders it again when they change.
 */
import { useSyncExternalStore } from "react";
import { type AccessibilityPrefs, currentAccessibilityPrefs, subscribeAccessibility } from "./interfaceOptions";

export function useAccessibilityPrefs(): AccessibilityPrefs {
  return useSyncExternalStore(subscribeAccessibility, currentAccessibilityPrefs);
}

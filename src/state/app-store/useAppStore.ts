/*
 * Gives a component the part of `appStore` that its selector picks.
 */
import { useStore } from "../useStore";
import type { AppState } from "./appState";
import { appStore } from "./appStore";

export function useAppStore<Value>(selector: (state: AppState) => Value): Value {
  return useStore(appStore, selector);
}

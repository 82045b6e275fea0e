import { useStore } from "../useStore";
import { type ThemeSnapshot, themeStore } from "./themeStore";

/** What is on screen; draws the component again after every change of it. */
export function useTheme(): ThemeSnapshot {
  return useStore(themeStore, (snapshot) => snapshot);
}

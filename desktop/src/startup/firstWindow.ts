import type { FirstWindow } from "../platform/launch";
import { canReadDisplays } from "../platform/system/displays";
import { readTheme } from "../window/preferences/windowLook";
import { lastWindowPlace } from "../window/preferences/windowPlace";

/** What the browser is told of its window when it starts. The shell corrects what has changed since the last run. */
export function firstWindow(userData: string): FirstWindow {
  const { bounds } = lastWindowPlace(userData, canReadDisplays());
  const { mode } = readTheme(userData);
  return { bounds, isDark: mode === "dark" || mode === "grey" };
}

/*
 * Answers two messages of the page: one stores the theme in the settings file, the other colours
 * the window. The background follows the kept `shell.theme`, not the mode sent along, which sets
 * just the host's colour scheme.
 */
import { join } from "node:path";
import { isPlainObject } from "@quorvel/core/plainObject";
import { effectiveTheme, parseThemePrefs } from "@quorvel/core/theme/prefs";
import type { Shell } from "../../startup/shell";
import { writeJsonSync } from "./jsonFiles";
import { APP_BAR_HEIGHT, loadingColour, parseBarColours, usesOverlayFrame } from "./windowLook";

/** Keeps the appearance that the person chose in the page, and gives the window the same. */
export function answerPreferences(shell: Shell): void {
  const { host, page } = shell;
  page.on("desktop:save-settings", (patch) => {
    if (!isPlainObject(patch)) return;
    // Set before the file is written, so a failed write can't undo it.
    if ("theme" in patch) shell.theme = parseThemePrefs(patch.theme);
    try {
      writeJsonSync(join(host.userData, "settings.json"), { theme: shell.theme });
    } catch {
      // The choice holds for this run all the same.
    }
  });
  page.on("desktop:set-theme", (mode, colours) => void setTheme(shell, mode, colours));
}

async function setTheme({ host, window, theme }: Shell, mode: unknown, colours: unknown): Promise<void> {
  if (!window.current) return;
  if (mode === "light" || mode === "dark" || mode === "system") host.colourScheme.set(mode);
  // The host is told light, dark or system; grey counts as dark there.
  if (mode === "grey") host.colourScheme.set("dark");
  const bar = parseBarColours(colours);
  if (bar && usesOverlayFrame(host.platform)) window.current.setTitleBar({ ...bar, height: APP_BAR_HEIGHT });
  const shown = effectiveTheme(theme.mode, await host.colourScheme.isSystemDark());
  // The window may have closed during the await, so it is looked up again.
  window.current?.setBackgroundColour(loadingColour(shown));
}

import { join } from "node:path";
import type { BarColours } from "@quorvel/core/bridge/shell";
import { isPlainObject } from "@quorvel/core/plainObject";
import { BASE_TOKENS, normaliseHex, type ThemeName } from "@quorvel/core/theme/colours";
import { coloursOnScreen, parseThemePrefs, type ThemePrefs } from "@quorvel/core/theme/prefs";
import { readJsonSync } from "./jsonFiles";

/** The height of the page's application bar in CSS pixels; the window buttons are as high. */
export const APP_BAR_HEIGHT = 36;

/** Whether the page's application bar is the title bar, with the system's window buttons drawn over its end. */
export function usesOverlayFrame(platform: NodeJS.Platform): boolean {
  return platform === "win32" || platform === "linux";
}

export function readTheme(userData: string): ThemePrefs {
  const settings = readJsonSync(join(userData, "settings.json"));
  return parseThemePrefs(isPlainObject(settings) ? settings.theme : null);
}

/** The colours of the window buttons, which stand on the page's panel colour. */
export function barColours(theme: ThemeName, prefs: ThemePrefs): BarColours {
  const { panels, "ink-2": symbolColor } = BASE_TOKENS[theme];
  return { color: coloursOnScreen(prefs)[theme].panels ?? panels, symbolColor };
}

/** Colours that the page sent; null unless both are whole. */
export function parseBarColours(value: unknown): BarColours | null {
  if (!isPlainObject(value)) return null;
  const color = normaliseHex(value.color);
  const symbolColor = normaliseHex(value.symbolColor);
  return color && symbolColor ? { color, symbolColor } : null;
}

/** What the window shows while the page loads, so that a dark theme never flashes white. */
export function loadingColour(theme: ThemeName): string {
  return BASE_TOKENS[theme].ground;
}

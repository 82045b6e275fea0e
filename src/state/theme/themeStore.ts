/*
 * Keeps a person's theme choice and puts it on the page. A change goes through setThemePrefs,
 * which may store it, and then through applyTheme, which marks the root element, writes the colour
 * rules, tells the desktop window and publishes the snapshot. applyTheme reads the module
 * variables prefs and systemIsDark, so they have to be set before it runs; startTheme fills them
 * from storage and from the system.
 */
import { keptSetting, keptText } from "@app/model/keptSetting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { normaliseHex, schemeOf, type ThemeName } from "@quorvel/core/theme/colours";
import {
  coloursOnScreen,
  DEFAULT_THEME_PREFS,
  effectiveTheme,
  parseThemePrefs,
  type ThemeMode,
  type ThemePrefs,
} from "@quorvel/core/theme/prefs";
import { subscribeAccessibility } from "../interface-options/interfaceOptions";
import { Store } from "../store";
import { themeCss } from "./derivedColours";

/** What is on screen. */
export interface ThemeSnapshot {
  readonly prefs: ThemePrefs;
  /** The scheme of the colour set. */
  readonly theme: "light" | "dark";
  /** The colour set. */
  readonly name: ThemeName;
}

/** Older versions kept only "light" or "dark". */
const keptMode = keptText("quorvel-markup.theme", (text) =>
  text === "light" || text === "dark" ? text : DEFAULT_THEME_PREFS.mode,
);
/**
 * If what is stored is no plain object, the defaults apply with the mode kept under the older key.
 */
const kept = keptSetting("quorvel-markup.appearance", (stored) =>
  isPlainObject(stored) ? parseThemePrefs(stored) : { ...DEFAULT_THEME_PREFS, mode: keptMode.get() },
);
const STYLE_ID = "quorvel-theme-colours";
const BAR_COLOURS = {
  light: { color: "#f5f7fa", symbolColor: "#3f4b5e" },
  dark: { color: "#111827", symbolColor: "#c3cad6" },
} as const;

export const themeStore = new Store<ThemeSnapshot>({ prefs: DEFAULT_THEME_PREFS, theme: "light", name: "light" });
let prefs = DEFAULT_THEME_PREFS;
let systemIsDark = false;
let isStarted = false;

/** Puts the stored theme on screen and follows the system's dark setting. Runs once, before anything is drawn. */
export function startTheme(): void {
  // A second run would add the listeners again.
  if (isStarted) return;
  isStarted = true;
  prefs = readStoredThemePrefs();
  const darkSetting = window.matchMedia("(prefers-color-scheme: dark)");
  systemIsDark = darkSetting.matches;
  darkSetting.addEventListener("change", () => {
    systemIsDark = darkSetting.matches;
    applyTheme();
  });
  // What was set elsewhere is stored already, so here it is only shown.
  kept.onSetElsewhere((stored) => setThemePrefs(stored, false));
  applyTheme();
  // High contrast changes the bar that the window buttons stand on.
  subscribeAccessibility(colourWindowButtons);
}

export function readStoredThemePrefs(): ThemePrefs {
  const settings = window.quorvelDesktop?.settings;
  if (settings) return parseThemePrefs(settings.theme);
  return kept.get();
}

function storeThemePrefs(stored: ThemePrefs): void {
  const desktop = window.quorvelDesktop;
  // Where the desktop window can save settings, the kept setting is left alone.
  if (desktop?.saveSettings) {
    desktop.saveSettings({ theme: stored });
    return;
  }
  kept.set(stored);
}

function applyTheme(): void {
  const name = effectiveTheme(prefs.mode, systemIsDark);
  const theme = schemeOf(name);
  const { dataset } = document.documentElement;
  dataset.theme = theme;
  dataset.themeMode = prefs.mode;
  // The rules for dark and grey differ by this mark alone, so it has to go when grey is left.
  if (name === "grey") dataset.palette = "grey";
  else delete dataset.palette;
  // Written before the window buttons are coloured, because those read the computed colours of the
  // page. The store comes last, so its listeners find the page already changed.
  writeStyle(themeCss(coloursOnScreen(prefs)));
  const snapshot = { prefs, theme, name };
  colourWindowButtons(snapshot);
  themeStore.set(snapshot);
}

/** Without `store` the change is only shown, as while a colour is being chosen. */
export function setThemePrefs(next: ThemePrefs, store = true): void {
  prefs = next;
  if (store) storeThemePrefs(next);
  applyTheme();
}

export function currentThemeMode(): ThemeMode {
  return themeStore.get().prefs.mode;
}

export const subscribeTheme = themeStore.subscribe;

function writeStyle(text: string): void {
  let style = document.getElementById(STYLE_ID);
  // With no rules to write, no element is made; one that exists is emptied below, which takes its
  // old rules away.
  if (!style && text === "") return;
  if (!style) {
    style = document.createElement("style");
    style.id = STYLE_ID;
    document.head.append(style);
  }
  style.textContent = text;
}

/** The desktop window draws its buttons on the page's bar. */
function colourWindowButtons({ prefs: { mode }, theme }: ThemeSnapshot = themeStore.get()): void {
  const desktop = window.quorvelDesktop;
  if (!desktop?.setTheme) return;
  const computed = getComputedStyle(document.documentElement);
  const color = normaliseHex(computed.getPropertyValue("--panel"));
  const symbolColor = normaliseHex(computed.getPropertyValue("--ink-2"));
  // Both colours have to be usable as hex; if one is not, the fixed pair is used whole, so that
  // bar and symbols match.
  desktop.setTheme(mode, color && symbolColor ? { color, symbolColor } : BAR_COLOURS[theme]);
}

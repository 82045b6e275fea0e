/*
 * Puts theme and accessibility changes through the app's state in a browser with the real style
 * sheets loaded, then reads back what came of them. Results are checked on the document root, in
 * the preferences or in the calls that a mocked desktop bridge received. The state starts once and
 * is shared by the tests, so the set-up before each one puts it back to known values.
 */
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { DEFAULT_THEME_PREFS } from "@quorvel/core/theme/prefs";
import "./index";
import {
  setAccessibilityPrefs,
  setContrastMode,
  setInterfaceScale,
  startAccessibility,
} from "@app/state/interface-options/interfaceOptions";
import {
  applySavedThemeByName,
  exportThemeFile,
  importThemeFile,
  rememberRecentColour,
  renameSavedTheme,
  saveAsTheme,
  setThemeColour,
  setThemeMode,
} from "@app/state/theme/themeChanges";
import { readStoredThemePrefs, setThemePrefs, startTheme, themeStore } from "@app/state/theme/themeStore";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

const prefs = () => themeStore.get().prefs;
/**
 * Custom properties come back as written, not turned into rgb(), so hex strings can be compared
 * directly.
 */
const shown = (variable: string) => getComputedStyle(document.documentElement).getPropertyValue(variable);

startTheme();
startAccessibility();
beforeEach(() => {
  localStorage.clear();
  setThemePrefs({ ...DEFAULT_THEME_PREFS, mode: "light" });
  setAccessibilityPrefs({ scale: 100, contrast: "off", palette: "standard" });
});
// A bridge left behind would change where the next test's preferences are read from.
afterEach(() => {
  delete window.quorvelDesktop;
});

test("a colour shows at once, lasts when it was chosen, and gives way to high contrast", () => {
  setThemeColour("light", "accent", "#7546C8");
  // The last argument shows the colour without storing it: the page turns red while storage keeps
  // #7546c8, in lower case.
  setThemeColour("light", "accent", "#ff0000", false);
  expect(shown("--accent")).toBe("#ff0000");
  expect(readStoredThemePrefs().colours.light).toEqual({ accent: "#7546c8" });
  // A colour name is refused, so the colour shown before stays.
  setThemeColour("light", "accent", "red");
  expect(shown("--accent")).toBe("#ff0000");
  setContrastMode("on");
  expect(shown("--accent")).toBe("#00339a");
  setThemeMode("grey");
  expect([shown("--panel"), document.documentElement.dataset.palette]).toEqual(["#000000", "grey"]);
  setContrastMode("off");
  expect(shown("--panel")).toBe("#1f1f21");
});

test("changes of a set move into the theme that is saved from it", () => {
  setThemeColour("light", "text", "#222222");
  expect(saveAsTheme("  ")).toBe("Type a name for your theme first.");
  expect(saveAsTheme("Site office")).toBeNull();
  // Saving moves the set's own changes into the new theme and leaves the set empty.
  expect(prefs().colours.light).toEqual({});
  const { id } = prefs().saved[0]!;
  setThemeColour("light", "accent", "#aa0000");
  setThemeColour("dark", "accent", "#00ff00");
  // Names match whatever their case, so this updates the same entry: it keeps its id, takes the
  // new spelling and adds the accent to the text colour. The dark set's change stays where it was.
  expect(saveAsTheme("SITE OFFICE")).toBeNull();
  expect(prefs().saved).toEqual([
    { id, name: "SITE OFFICE", base: "light", colours: { text: "#222222", accent: "#aa0000" } },
  ]);
  expect(prefs().colours.dark).toEqual({ accent: "#00ff00" });
  setThemeMode("light");
  expect(shown("--ink")).toBe("#101828");
  // Applying wants the exact spelling, so the old name fails. The second call succeeds and leaves
  // its theme on for the next check.
  expect([applySavedThemeByName("Site office"), applySavedThemeByName("SITE OFFICE")]).toEqual([false, true]);
  expect(shown("--ink")).toBe("#222222");
});

test("a theme file comes back under a name of its own", () => {
  setThemeMode("grey");
  const file = exportThemeFile();
  expect(file.fileName).toBe("Dark (grey).quorvel-theme.json");
  const names = [1, 2, 3].map(() => importThemeFile(file.text));
  expect(names).toEqual([{ name: "Dark (grey)" }, { name: "Dark (grey) 2" }, { name: "Dark (grey) 3" }]);
  expect(renameSavedTheme(prefs().saved[0]!.id, "dark (grey) 2")).toBe(
    'You already have a theme called "dark (grey) 2".',
  );
  // Three themes are there already; counts 3 to 29 add 27 more, which reaches the limit of 30.
  for (let count = 3; count < 30; count++) importThemeFile(file.text);
  expect(importThemeFile(file.text)).toEqual({ error: "You can keep up to 30 themes. Delete one first." });
  expect(saveAsTheme("One more")).toBe("You can keep up to 30 themes. Delete one first.");
});

test("the recent colours are ten, the last one first, each once", () => {
  // Twelve colours go in, 10 to 21, and the two oldest drop out. Repeating 15 then moves it to the
  // front instead of adding it again.
  for (let count = 10; count < 22; count++) rememberRecentColour(`#0000${count}`);
  rememberRecentColour("#000015");
  expect(prefs().recent).toEqual(["15", "21", "20", "19", "18", "17", "16", "14", "13", "12"].map((n) => `#0000${n}`));
});

test("an older page's theme is taken over; the desktop application keeps its own", () => {
  // The set-up sets preferences after its own clear, so storage is emptied again before the old
  // key goes in.
  localStorage.clear();
  localStorage.setItem("quorvel-markup.theme", "dark");
  expect(readStoredThemePrefs()).toEqual({ ...DEFAULT_THEME_PREFS, mode: "dark" });
  const desktop = { settings: { theme: null }, saveSettings: vi.fn(), setTheme: vi.fn() };
  window.quorvelDesktop = desktop as unknown as QuorvelDesktop;
  // Local storage still says dark, but with a bridge whose theme is null the defaults count.
  expect(readStoredThemePrefs()).toEqual(DEFAULT_THEME_PREFS);
  setThemeMode("light");
  expect(desktop.saveSettings).toHaveBeenCalledWith({ theme: prefs() });
  expect(desktop.setTheme).toHaveBeenLastCalledWith("light", { color: "#f5f7fa", symbolColor: "#3f4b5e" });
  setContrastMode("on");
  expect(desktop.setTheme).toHaveBeenLastCalledWith("light", { color: "#ffffff", symbolColor: "#141414" });
});

test("a larger interface leaves dialogs inside the window", () => {
  setInterfaceScale(150);
  expect(document.documentElement.dataset.uiScale).toBe("150");
  // Style pixels grow with the scale, so the limit is divided by it: a window 616 high gives (616
  // - 16) / 1.5 = 400.
  expect(Number.parseFloat(shown("--ui-max-h"))).toBeCloseTo((window.innerHeight - 16) / 1.5);
});

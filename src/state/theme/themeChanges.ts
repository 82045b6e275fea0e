import { type ColourMap, normaliseHex, THEME_LABELS, type ThemeName, type TokenKey } from "@quorvel/core/theme/colours";
import {
  activeSaved,
  coloursOnScreen,
  MAX_RECENT,
  MAX_SAVED_THEMES,
  type SavedTheme,
  type ThemeMode,
  type ThemePrefs,
} from "@quorvel/core/theme/prefs";
import { parseThemeFile, themeFileText } from "@quorvel/core/theme/themeFile";
import { cleanThemeName } from "@quorvel/core/theme/themeName";
import { setThemePrefs, themeStore } from "./themeStore";

/** What a person can change. An answer that is a sentence says why nothing was. */

const TOO_MANY = `You can keep up to ${MAX_SAVED_THEMES} themes. Delete one first.`;
/** Leaves room for the number that tells themes of one name apart. */
const NAME_BEFORE_NUMBER = 55;

const currentPrefs = (): ThemePrefs => themeStore.get().prefs;

export function setThemeMode(mode: ThemeMode): void {
  setThemePrefs({ ...currentPrefs(), mode, active: null });
}

/** Null gives the shipped colour back. Without `store` the colour is only shown. */
export function setThemeColour(set: ThemeName, key: TokenKey, colour: string | null, store = true): void {
  const clean = colour === null ? null : normaliseHex(colour);
  if (colour !== null && !clean) return;
  const { [key]: _, ...others } = themeColoursFor(currentPrefs(), set);
  setThemePrefs(withColours(currentPrefs(), set, clean ? { ...others, [key]: clean } : others), store);
}

export function resetThemeColours(set: ThemeName): void {
  setThemePrefs(withColours(currentPrefs(), set, {}));
}

/** A person's changes to a set, as they are on screen. */
export function themeColoursFor(prefs: ThemePrefs, set: ThemeName): ColourMap {
  return coloursOnScreen(prefs)[set];
}

/** Changes of a set belong to the saved theme on screen when that is based on it. */
function withColours(prefs: ThemePrefs, set: ThemeName, colours: ColourMap): ThemePrefs {
  const active = activeSaved(prefs);
  if (active?.base !== set) return { ...prefs, colours: { ...prefs.colours, [set]: colours } };
  return { ...prefs, saved: withTheme(prefs.saved, { ...active, colours }) };
}

function withTheme(saved: readonly SavedTheme[], theme: SavedTheme): SavedTheme[] {
  return saved.map((other) => (other.id === theme.id ? theme : other));
}

export function rememberRecentColour(colour: string): void {
  const clean = normaliseHex(colour);
  const prefs = currentPrefs();
  if (!clean || prefs.recent[0] === clean) return;
  setThemePrefs({ ...prefs, recent: [...new Set([clean, ...prefs.recent])].slice(0, MAX_RECENT) });
}

/** Null when saved. A theme of the same name is replaced. */
export function saveAsTheme(typedName: string): string | null {
  const name = cleanThemeName(typedName);
  if (!name) return "Type a name for your theme first.";
  const { prefs, name: base } = themeStore.get();
  const colours = { ...themeColoursFor(prefs, base) };
  const known = themeCalled(prefs.saved, name);
  if (!known && prefs.saved.length >= MAX_SAVED_THEMES) return TOO_MANY;
  const theme = { id: known?.id ?? newThemeId(), name, base, colours };
  setThemePrefs({
    ...prefs,
    mode: base,
    active: theme.id,
    saved: known ? withTheme(prefs.saved, theme) : [...prefs.saved, theme],
    // The set's own changes now live in the theme.
    colours: activeSaved(prefs) ? prefs.colours : { ...prefs.colours, [base]: {} },
  });
  return null;
}

export function applySavedTheme(id: string): void {
  const prefs = currentPrefs();
  const theme = prefs.saved.find((saved) => saved.id === id);
  if (theme) setThemePrefs({ ...prefs, mode: theme.base, active: id });
}

/** Null when renamed. */
export function renameSavedTheme(id: string, typedName: string): string | null {
  const name = cleanThemeName(typedName);
  if (!name) return "Type a name for the theme.";
  const prefs = currentPrefs();
  const namesake = themeCalled(prefs.saved, name);
  if (namesake && namesake.id !== id) return `You already have a theme called "${name}".`;
  const theme = prefs.saved.find((saved) => saved.id === id);
  if (theme) setThemePrefs({ ...prefs, saved: withTheme(prefs.saved, { ...theme, name }) });
  return null;
}

export function deleteSavedTheme(id: string): void {
  const prefs = currentPrefs();
  const saved = prefs.saved.filter((theme) => theme.id !== id);
  setThemePrefs({ ...prefs, saved, active: prefs.active === id ? null : prefs.active });
}

/** The theme on screen as a file for others. */
export function exportThemeFile(): { readonly fileName: string; readonly text: string } {
  const { prefs, name: base } = themeStore.get();
  const name = activeSavedName() ?? THEME_LABELS[base];
  const plainName = name
    .replace(/[^A-Za-z0-9 ()_-]/g, "")
    .replace(/\s+/g, " ")
    .trim();
  return {
    fileName: `${plainName || "theme"}.quorvel-theme.json`,
    text: themeFileText(name, base, themeColoursFor(prefs, base)),
  };
}

/** Adds the theme of a file and puts it on screen. */
export function importThemeFile(text: string): { readonly name: string } | { readonly error: string } {
  const file = parseThemeFile(text);
  if ("error" in file) return file;
  const prefs = currentPrefs();
  if (prefs.saved.length >= MAX_SAVED_THEMES) return { error: TOO_MANY };
  const name = freeName(prefs.saved, file.name);
  const theme = { id: newThemeId(), name, base: file.base, colours: file.colours };
  setThemePrefs({ ...prefs, mode: theme.base, active: theme.id, saved: [...prefs.saved, theme] });
  return { name };
}

export function activeSavedName(): string | null {
  return activeSaved(currentPrefs())?.name ?? null;
}

/** Whether there is a saved theme of exactly this name, which then is on screen. */
export function applySavedThemeByName(name: string): boolean {
  const prefs = currentPrefs();
  const theme = prefs.saved.find((saved) => saved.name === name);
  if (!theme) return false;
  if (prefs.active !== theme.id || prefs.mode !== theme.base) applySavedTheme(theme.id);
  return true;
}

function themeCalled(saved: readonly SavedTheme[], name: string): SavedTheme | undefined {
  return saved.find((theme) => theme.name.toLowerCase() === name.toLowerCase());
}

function freeName(saved: readonly SavedTheme[], wanted: string): string {
  const start = [...wanted].slice(0, NAME_BEFORE_NUMBER).join("").trimEnd();
  let name = wanted;
  for (let number = 2; themeCalled(saved, name); number++) name = `${start} ${number}`;
  return name;
}

let idsMade = 0;

function newThemeId(): string {
  return `t${Date.now().toString(36)}${(idsMade++).toString(36)}`;
}

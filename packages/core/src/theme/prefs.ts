import { isSameName } from "../isSameName";
import { isPlainObject } from "../plainObject";
import { type ColourMap, isThemeName, normaliseHex, parseColours, type ThemeName } from "./colours";
import { cleanThemeName } from "./themeName";

export const MAX_SAVED_THEMES = 30;
export const MAX_RECENT = 10;

/** What a person chose: a colour set, or `system` to follow the computer's dark setting. */
export type ThemeMode = ThemeName | "system";

/** A theme saved by name: the colours that differ from its base set. */
export interface SavedTheme {
  id: string;
  name: string;
  base: ThemeName;
  colours: ColourMap;
}

/** The appearance record. The desktop shell keeps it in its settings, the page in browser storage. */
export interface ThemePrefs {
  /** The choice on screen while no saved theme is active. */
  mode: ThemeMode;
  /** The person's changes to each shipped colour set. */
  colours: Record<ThemeName, ColourMap>;
  saved: SavedTheme[];
  /** The id of the saved theme on screen. */
  active: string | null;
  /** The colour picker's recent colours, most recent first. */
  recent: string[];
}

export const DEFAULT_THEME_PREFS: ThemePrefs = parseThemePrefs(null);

/** A clean appearance record from any value: what is missing or malformed falls back to its default. */
export function parseThemePrefs(value: unknown): ThemePrefs {
  const stored = isPlainObject(value) ? value : {};
  const colours = isPlainObject(stored.colours) ? stored.colours : {};
  const saved = parseSaved(stored.saved);
  return {
    mode: parseMode(stored.mode),
    colours: {
      light: parseColours(colours.light),
      dark: parseColours(colours.dark),
      grey: parseColours(colours.grey),
    },
    saved,
    active: saved.find((theme) => theme.id === stored.active)?.id ?? null,
    recent: parseRecentColours(stored.recent),
  };
}

/** The saved themes of any value: those that are whole, with names and ids of their own, up to the limit. */
function parseSaved(value: unknown): SavedTheme[] {
  const kept: SavedTheme[] = [];
  if (!Array.isArray(value)) return kept;
  for (const entry of value) {
    if (kept.length === MAX_SAVED_THEMES) break;
    const theme = parseSavedTheme(entry, kept.length);
    if (theme && !kept.some((other) => other.id === theme.id || isSameName(other.name, theme.name))) kept.push(theme);
  }
  return kept;
}

/** The colour set on screen. */
export function effectiveTheme(mode: ThemeMode, systemIsDark: boolean): ThemeName {
  if (mode !== "system") return mode;
  return systemIsDark ? "dark" : "light";
}

/** The saved theme on screen, if one is. */
export function activeSaved(prefs: ThemePrefs): SavedTheme | null {
  return prefs.saved.find((theme) => theme.id === prefs.active) ?? null;
}

/** The changed colours of each set as drawn: an active saved theme's stand in for its base set's. */
export function coloursOnScreen(prefs: ThemePrefs): Record<ThemeName, ColourMap> {
  const active = activeSaved(prefs);
  return active ? { ...prefs.colours, [active.base]: active.colours } : prefs.colours;
}

function parseMode(value: unknown): ThemeMode {
  if (value === "dark-grey") return "grey"; // how older versions stored it
  return isThemeName(value) ? value : "system";
}

function parseRecentColours(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const colours = value.map(normaliseHex).filter((colour) => colour !== null);
  return [...new Set(colours)].slice(0, MAX_RECENT);
}

function parseSavedTheme(entry: unknown, place: number): SavedTheme | null {
  if (!isPlainObject(entry)) return null;
  const name = cleanThemeName(entry.name);
  if (!name) return null;
  if (isOlderForm(entry)) return { name, ...readOlderForm(entry, place) };
  const { id, base } = entry;
  if (typeof id !== "string" || !/^[a-z0-9-]{1,40}$/i.test(id) || !isThemeName(base)) return null;
  return { id, name, base, colours: parseColours(entry.colours) };
}

/** Older versions kept a mode and the colours of both schemes, without an id. */
interface OlderTheme {
  mode: string;
  colours: Record<string, unknown>;
}

function isOlderForm(entry: Record<string, unknown>): entry is Record<string, unknown> & OlderTheme {
  const hasNewMembers = entry.id !== undefined || entry.base !== undefined;
  return !hasNewMembers && typeof entry.mode === "string" && isPlainObject(entry.colours);
}

function readOlderForm({ mode, colours }: OlderTheme, place: number): Omit<SavedTheme, "name"> {
  const base = mode === "light" ? "light" : mode === "dark-grey" ? "grey" : "dark";
  return { id: `m${place}`, base, colours: parseColours(base === "light" ? colours.light : colours.dark) };
}

/*
 * Turns a theme into the text of a file and such a text back into a theme. Writing cleans its
 * input and leaves out colours that don't hold, while reading stops at the first fault and answers
 * with a sentence for the person. The reading checks run from the outside in: size, JSON, format,
 * version, base, name, then each colour.
 */
import { parseJson } from "../parseJson";
import { isPlainObject } from "../plainObject";
import {
  type ColourMap,
  isThemeName,
  isTokenKey,
  parseColours,
  parseHexInput,
  THEME_LABELS,
  type ThemeName,
} from "./colours";
import { cleanThemeName } from "./themeName";

const THEME_FILE_FORMAT = "quorvel-theme";
export const MAX_THEME_FILE_BYTES = 16384;

/** A colour theme that a person shares as a file. */
export interface ThemeFile {
  format: typeof THEME_FILE_FORMAT;
  version: 1;
  name: string;
  base: ThemeName;
  colours: ColourMap;
}

/**
 * What is left once a file is accepted; it has no id, so whoever saves it must supply one.
 */
export type SharedTheme = Pick<ThemeFile, "name" | "base" | "colours">;

const NOT_A_THEME = "This is not a Quorvel theme file.";

export function themeFileText(name: string, base: ThemeName, colours: ColourMap): string {
  const file: ThemeFile = {
    format: THEME_FILE_FORMAT,
    version: 1,
    name: cleanThemeName(name) ?? THEME_LABELS[base],
    base,
    colours: parseColours(colours),
  };
  return `${JSON.stringify(file, null, 2)}\n`;
}

/** Reads a theme file: the theme, or the sentence that says why the whole file is refused. */
export function parseThemeFile(text: unknown): SharedTheme | { error: string } {
  if (typeof text !== "string") return { error: NOT_A_THEME };
  // Counts UTF-8 bytes, not characters, and comes before the JSON is parsed: 16384 bytes pass,
  // 16385 don't.
  if (new TextEncoder().encode(text).length > MAX_THEME_FILE_BYTES) {
    return { error: "This theme file is too big (a theme file is at most 16 KB)." };
  }
  const file = parseJson(text);
  if (!isPlainObject(file) || file.format !== THEME_FILE_FORMAT) return { error: NOT_A_THEME };
  // Compares strictly, so the string "1" is refused too.
  if (file.version !== 1) return { error: "This theme file was made by a newer Quorvel PDF." };
  if (!isThemeName(file.base)) return { error: "The theme file does not say whether it is a light or dark theme." };
  const name = cleanThemeName(file.name);
  if (!name) return { error: "The theme file has no name." };
  if (!isPlainObject(file.colours)) return { error: "The theme file has no colours." };
  const colours = readColours(file.colours);
  return "error" in colours ? colours : { name, base: file.base, colours: colours.read };
}

/**
 * Unlike `parseColours`, one unknown key or bad value refuses the whole list. An empty list is
 * accepted.
 */
function readColours(listed: Record<string, unknown>): { read: ColourMap } | { error: string } {
  const read: ColourMap = {};
  for (const [key, value] of Object.entries(listed)) {
    if (!isTokenKey(key)) {
      // The key comes from the file and may be long, so the sentence quotes at most 40 units of
      // it.
      return { error: `The theme file has a colour this app does not know ("${key.slice(0, 40)}").` };
    }
    const colour = parseHexInput(value);
    if (!colour) return { error: `The theme file's ${key} is not a colour code like #4991f3.` };
    read[key] = colour;
  }
  return { read };
}

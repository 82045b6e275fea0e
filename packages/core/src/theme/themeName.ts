/** Counted in code points. */
export const MAX_THEME_NAME = 60;

/** Control characters, and the invisible marks that change how text beside them runs. */
const INVISIBLE = /[\p{Cc}\u200B-\u200F\u202A-\u202E\u2066-\u2069]/gu;

/** The form a theme's name is stored in, or null when nothing is left of it. */
export function cleanThemeName(value: unknown): string | null {
  if (typeof value !== "string") return null;
  const name = value.replace(INVISIBLE, " ").replace(/\s+/g, " ").trim();
  return [...name].slice(0, MAX_THEME_NAME).join("").trim() || null;
}

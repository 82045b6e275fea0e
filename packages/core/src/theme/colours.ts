/*
 * Holds the shipped colour sets and turns colours from outside into one form, "#" with six
 * lower-case digits. The lists of names come first, and the types are derived from them, so the
 * tables, the guards and the parser follow the same keys. Single values go through `normaliseHex`,
 * or through `parseHexInput` where three digits are allowed as well; `parseColours` applies the
 * stricter one to a whole object and drops what doesn't pass.
 */
import { isPlainObject } from "../plainObject";

/** The three shipped colour sets. */
export const THEME_NAMES = ["light", "dark", "grey"] as const;
/**
 * Derived from the list, so a name added there has to get a label, a full set of tokens and its
 * main colours before the code compiles.
 */
export type ThemeName = (typeof THEME_NAMES)[number];

/**
 * What a person reads; the keys are the names that `isThemeName` accepts.
 */
export const THEME_LABELS: Readonly<Record<ThemeName, string>> = { light: "Light", dark: "Dark", grey: "Dark (grey)" };

/** The main colours, which a person picks for a colour set. `surround` lies around and between the sheets. */
const COLOUR_KEYS = ["accent", "surround", "panels", "text"] as const;

/** The further interface colours. */
const MORE_KEYS = [
  "ground",
  "panel-2",
  "raised",
  "ink-2",
  "ink-3",
  "rule",
  "rule-strong",
  "scrollbar",
  "accent-hover",
  "accent-press",
  "accent-soft",
  "accent-pressed-ink",
  "accent-ink",
  "focus",
  "brand",
  "brand-dot",
  "danger",
  "danger-soft",
  "ok",
  "ok-soft",
  "warn",
  "warn-soft",
  "status-open",
  "status-accepted",
  "status-rejected",
  "status-completed",
  "hit",
  "hit-current",
  "shadow",
] as const;

/** Every interface colour, in the order that lists of colours are written in. */
export const TOKEN_KEYS = [...COLOUR_KEYS, ...MORE_KEYS] as const;
/**
 * The main colours alone; each of them is a `TokenKey`, too.
 */
export type ColourKey = (typeof COLOUR_KEYS)[number];
/**
 * A key added to either list becomes required in each shipped set, and `parseColours` accepts it
 * without further change.
 */
export type TokenKey = (typeof TOKEN_KEYS)[number];

/** A colour is "#" and six lower-case hexadecimal digits. */
export type ColourMap = Partial<Record<TokenKey, string>>;

/** Every interface colour as shipped. The stylesheet holds the same values. */
export const BASE_TOKENS: Readonly<Record<ThemeName, Readonly<Record<TokenKey, string>>>> = {
  light: {
    accent: "#0f67e0",
    surround: "#d3dae4",
    panels: "#f5f7fa",
    text: "#101828",
    ground: "#e9eef4",
    "panel-2": "#edf1f6",
    raised: "#fbfcfe",
    "ink-2": "#3f4b5e",
    "ink-3": "#546074",
    rule: "#c9d3e0",
    "rule-strong": "#7c899b",
    scrollbar: "#7c899b",
    "accent-hover": "#1a50ae",
    "accent-press": "#1e458f",
    "accent-soft": "#dce8fb",
    "accent-pressed-ink": "#1a50ae",
    "accent-ink": "#fbfcfe",
    focus: "#0f67e0",
    brand: "#0f67e0",
    "brand-dot": "#a83b2c",
    danger: "#a83b2c",
    "danger-soft": "#f6e3e0",
    ok: "#1e784b",
    "ok-soft": "#dcefe4",
    warn: "#8a5a00",
    "warn-soft": "#f7ecd5",
    "status-open": "#5d6a7e",
    "status-accepted": "#1e784b",
    "status-rejected": "#a83b2c",
    "status-completed": "#0f66de",
    hit: "#f5b800",
    "hit-current": "#e87800",
    shadow: "#101828",
  },
  dark: {
    accent: "#4991f3",
    surround: "#060a14",
    panels: "#111827",
    text: "#f2f4f7",
    ground: "#0a0f1c",
    "panel-2": "#172033",
    raised: "#1b2538",
    "ink-2": "#c3cad6",
    "ink-3": "#98a3b5",
    rule: "#263148",
    "rule-strong": "#636f88",
    scrollbar: "#636f88",
    "accent-hover": "#82a7ea",
    "accent-press": "#9eb9eb",
    "accent-soft": "#15284a",
    "accent-pressed-ink": "#4991f3",
    "accent-ink": "#0a0f1c",
    focus: "#82a7ea",
    brand: "#0f67e0",
    "brand-dot": "#a83b2c",
    danger: "#e0806f",
    "danger-soft": "#3a1d1a",
    ok: "#5fc792",
    "ok-soft": "#12301f",
    warn: "#e8b85a",
    "warn-soft": "#33270f",
    "status-open": "#98a3b5",
    "status-accepted": "#5fc792",
    "status-rejected": "#e0806f",
    "status-completed": "#6aa6f5",
    hit: "#f5b800",
    "hit-current": "#e87800",
    shadow: "#000000",
  },
  grey: {
    accent: "#4991f3",
    surround: "#161618",
    panels: "#1f1f21",
    text: "#cecfd2",
    ground: "#1f1f21",
    "panel-2": "#2b2c2f",
    raised: "#242528",
    "ink-2": "#a9abaf",
    "ink-3": "#96999e",
    rule: "#37373a",
    "rule-strong": "#7a7b80",
    scrollbar: "#7a7b80",
    "accent-hover": "#82a7ea",
    "accent-press": "#9eb9eb",
    "accent-soft": "#1c2b42",
    "accent-pressed-ink": "#6aa6f5",
    "accent-ink": "#0a0f1c",
    focus: "#82a7ea",
    brand: "#0f67e0",
    "brand-dot": "#a83b2c",
    danger: "#e0806f",
    "danger-soft": "#3a1d1a",
    ok: "#5fc792",
    "ok-soft": "#12301f",
    warn: "#e8b85a",
    "warn-soft": "#33270f",
    "status-open": "#96999e",
    "status-accepted": "#5fc792",
    "status-rejected": "#e0806f",
    "status-completed": "#6aa6f5",
    hit: "#f5b800",
    "hit-current": "#e87800",
    shadow: "#070708",
  },
};

/**
 * Picks the main colours out of a full set, so that they are written down only once. The return
 * type demands each `ColourKey`: a fifth main colour has to be added here as well.
 */
function mainColours({
  accent,
  surround,
  panels,
  text,
}: Readonly<Record<TokenKey, string>>): Record<ColourKey, string> {
  return { accent, surround, panels, text };
}

/** The main colours as shipped. */
export const BASE_COLOURS: Readonly<Record<ThemeName, Readonly<Record<ColourKey, string>>>> = {
  light: mainColours(BASE_TOKENS.light),
  dark: mainColours(BASE_TOKENS.dark),
  grey: mainColours(BASE_TOKENS.grey),
};

/**
 * Both "dark" and "grey" count as dark, and so would any set added later unless it is named here.
 */
export function schemeOf(theme: ThemeName): "light" | "dark" {
  return theme === "light" ? "light" : "dark";
}

/**
 * Narrows a value of any type, such as a key from stored data. The list is widened for the test
 * because `includes` would otherwise accept only values already known to be keys.
 */
export function isTokenKey(value: unknown): value is TokenKey {
  return (TOKEN_KEYS as readonly unknown[]).includes(value);
}

/**
 * Case and spaces count: "Dark" is not a theme name.
 */
export function isThemeName(value: unknown): value is ThemeName {
  return (THEME_NAMES as readonly unknown[]).includes(value);
}

/** The colour that six hexadecimal digits name, with or without "#"; null for anything else. */
export function normaliseHex(value: unknown): string | null {
  // Spaces around the digits are ignored. A number is refused even if its digits would fit, as
  // only strings are looked at.
  const digits = typeof value === "string" ? /^#?([0-9a-f]{6})$/i.exec(value.trim()) : null;
  // Lower case gives each colour one spelling, so equal colours are equal strings: " 0F67E0 "
  // becomes "#0f67e0".
  return digits ? `#${digits[1]!.toLowerCase()}` : null;
}

/** A colour as a person types it: like `normaliseHex`, and three digits stand for their doubles. */
export function parseHexInput(value: unknown): string | null {
  // The pattern covers the whole text, so six digits never match as three.
  const short = typeof value === "string" ? /^#?([0-9a-f])([0-9a-f])([0-9a-f])$/i.exec(value.trim()) : null;
  // Six digits, and everything that is no colour, are left to `normaliseHex`, which gives null for
  // the latter.
  if (!short) return normaliseHex(value);
  // The first item of the match is the whole text and is cut off; "#0F6" leaves 0, F and 6, which
  // become "#00ff66".
  return `#${short
    .slice(1)
    .map((digit) => digit + digit)
    .join("")
    .toLowerCase()}`;
}

/** The valid colours among the members of any value. */
export function parseColours(value: unknown): ColourMap {
  // A new object each time, so a caller may change the result.
  const colours: ColourMap = {};
  // A list, null or a plain text gives an empty map, not an error.
  if (!isPlainObject(value)) return colours;
  // Going through the known keys, not those of the value, leaves unknown members out and puts the
  // result in the order of `TOKEN_KEYS`.
  for (const key of TOKEN_KEYS) {
    // Only the value's own members count, not inherited ones. Three digits are not accepted here.
    const colour = Object.hasOwn(value, key) ? normaliseHex(value[key]) : null;
    // A bad colour leaves its key out entirely, so spreading the result over a shipped set keeps
    // the shipped colour there.
    if (colour) colours[key] = colour;
  }
  return colours;
}

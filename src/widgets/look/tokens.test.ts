/*
 * Checks that tokens.css and BASE_TOKENS hold the same colours, since both spell them out. The
 * sheet is read as text, the block of each set is cut out by its selector, and the keys whose
 * values differ are collected so that a failure names them.
 */
import { readFileSync } from "node:fs";
import { hexToRgb } from "@app/state/theme/colourMixing";
import { styleVariable } from "@app/state/theme/derivedColours";
import { BASE_TOKENS, THEME_NAMES, type ThemeName, TOKEN_KEYS } from "@quorvel/core/theme/colours";
import { expect, test } from "vitest";

const css = readFileSync(new URL("./tokens.css", import.meta.url), "utf8");
const SELECTORS: Readonly<Record<ThemeName, string>> = {
  light: ":where(:root) {",
  dark: ':where(:root[data-theme="dark"]) {',
  grey: ':where(:root[data-theme="dark"][data-palette="grey"]) {',
};

/** The variables of the first block with a selector. */
function variables(selector: string): Map<string, string> {
  // The selector must match the sheet to the character, and the block ends at the first closing
  // brace, so it can't hold nested rules.
  const start = css.indexOf(selector);
  const block = css.slice(start, css.indexOf("}", start));
  return new Map([...block.matchAll(/(--[\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name!, value!]));
}

test.each(THEME_NAMES)("the style sheet ships the colours of the %s set", (set) => {
  const shipped = variables(SELECTORS[set]);
  const different = TOKEN_KEYS.filter((key) => {
    const colour = BASE_TOKENS[set][key];
    // A variable that the sheet lacks becomes an empty text, which contains no colour, so its key
    // is reported.
    const value = shipped.get(styleVariable(key)) ?? "";
    // Hits and shadows let the sheet shine through.
    const written = value.includes("rgb(") ? `rgb(${hexToRgb(colour).join(" ")} /` : colour;
    return !(value === "var(--rule-strong)" ? BASE_TOKENS[set]["rule-strong"] : value).includes(written);
  });
  expect(different).toEqual([]);
});

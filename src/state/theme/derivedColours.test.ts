/*
 * Checks the colour arithmetic and what is built on it without needing a page: change maps go in,
 * and colours, warnings or style rules come out as plain values. Exact strings pin the rounding
 * and the rules written, while readability is checked by measuring the derived colours again with
 * contrastRatio.
 */
import { BASE_TOKENS, type ColourMap } from "@quorvel/core/theme/colours";
import { expect, test } from "vitest";
import { contrastRatio, contrastText, mixColours, rgbToHex } from "./colourMixing";
import { contrastWarnings, derivedTokens, themeCss } from "./derivedColours";

test("colours mix and compare", () => {
  // Out-of-range ends are clamped, and 127.5 rounds up to 128, which is 80 in hex.
  expect(rgbToHex(-3, 127.5, 300)).toBe("#0080ff");
  expect(mixColours("#000000", "#ffffff", 0.5)).toBe("#808080");
  expect(contrastRatio("#000000", "#ffffff")).toBeCloseTo(21);
  expect([4.47, 3, 4.5].map(contrastText)).toEqual(["4.4:1", "3:1", "4.5:1"]);
});

const variablesOf = (css: string) => [...css.matchAll(/(--[\w-]+):/g)].map(([, name]) => name);
const css = (light: ColourMap) => themeCss({ light, dark: {}, grey: {} });

test("a changed main colour takes along what follows it, and nothing that the person chose", () => {
  expect(css({})).toBe("");
  expect(variablesOf(css({ "ink-3": "#333333" }))).toEqual(["--ink-3"]);
  // The scrollbar colour follows a panel change too, but is missing here because it is never
  // written as a variable.
  expect(variablesOf(css({ panels: "#ffffff" })).sort()).toEqual(
    [
      ...["--panel", "--ground", "--panel-2", "--raised", "--rule", "--rule-strong", "--ink-2", "--ink-3"],
      ...["--accent-hover", "--accent-press", "--accent-soft", "--accent-pressed-ink", "--accent-ink"],
      ...["--focus", "--brand", "--status-completed"],
    ].sort(),
  );
  // The accent pulls brand along unless brand has a change of its own, so the chosen white stays
  // and does not count as followed.
  const { values, followed } = derivedTokens("dark", { accent: "#22c55e", brand: "#ffffff" });
  expect(values).toMatchObject({ "status-completed": "#22c55e", brand: "#ffffff", ok: BASE_TOKENS.dark.ok });
  expect([followed.has("focus"), followed.has("brand")]).toEqual([true, false]);
  expect(css({ scrollbar: "#123456", hit: "#ff0000" })).toBe(
    ':root[data-theme="light"] { --hit: rgba(255, 0, 0, 0.42); }\n' +
      ':root[data-theme="light"]:not([data-contrast="on"]), :root[data-theme="light"]:not([data-contrast="on"]) * ' +
      "{ scrollbar-color: #123456 transparent; }",
  );
});

test("following texts stay readable", () => {
  for (const panels of ["#ffffff", "#e8d9c0", "#203040"]) {
    // The text has to reach 7:1 by itself, because fadeUntilContrast falls back on it unfaded when
    // no step is readable.
    const text = contrastRatio(panels, "#000000") > 10 ? "#000000" : "#ffffff";
    const { values } = derivedTokens("light", { panels, text });
    expect(contrastRatio(values["ink-2"], panels)).toBeGreaterThanOrEqual(7);
    expect(contrastRatio(values["ink-3"], panels)).toBeGreaterThanOrEqual(4.5);
    expect(contrastRatio(values["accent-pressed-ink"], values["accent-soft"])).toBeGreaterThanOrEqual(4.5);
  }
});

test.each([
  [{}, []],
  [{ text: "#999999" }, ["Text on the panels is hard to read: contrast 2.6:1, needs at least 4.5:1."]],
  [{ "ink-3": "#999999" }, ["Quiet text on the panels is hard to read: contrast 2.6:1, needs at least 4.5:1."]],
  [{ surround: "#ffffff" }, ["White sheets will not stand out from this surround. Pick a darker or tinted colour."]],
] satisfies [ColourMap, string[]][])("%o warns of what is hard to see", (changes, messages) => {
  // A text of #999999 leaves ink-2 and ink-3 just as faint, yet one message is expected: the quiet
  // inks warn only when they were changed themselves.
  expect(contrastWarnings("light", changes).map(({ message }) => message)).toEqual(messages);
});

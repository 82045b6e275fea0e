/*
 * Pins down how stored choices are cleaned and when high contrast applies, including that an
 * explicit "off" wins over the system.
 */
import { expect, test } from "vitest";
import { cleanAccessibilityPrefs, contrastIsOn, DEFAULT_ACCESSIBILITY_PREFS } from "./interfaceOptions";

test("what is stored is taken member by member", () => {
  const safe = { scale: 150, contrast: "system", palette: "safe" };
  expect(cleanAccessibilityPrefs(safe)).toEqual(safe);
  // None of the three values is known, so each falls back separately: 110 is not among the scales,
  // and `true` is not "safe".
  expect(cleanAccessibilityPrefs({ scale: 110, contrast: "high", palette: true })).toEqual(DEFAULT_ACCESSIBILITY_PREFS);
  expect(cleanAccessibilityPrefs("150")).toEqual(DEFAULT_ACCESSIBILITY_PREFS);
});

test.each([
  ["system", false, false, false],
  ["system", true, false, true],
  ["system", false, true, true],
  ["off", true, true, false],
  ["on", false, false, true],
] as const)("contrast %s, system wants it %s or forces colours %s: %s", (mode, wantsContrast, forcesColours, isOn) => {
  expect(contrastIsOn(mode, { wantsContrast, forcesColours })).toBe(isOn);
});

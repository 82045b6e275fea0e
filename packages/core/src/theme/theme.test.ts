/*
 * Runs raw values and theme file text through the parsers and compares the whole results, so a
 * default or a message that changes shows up here. The first tests feed `parseThemePrefs`, which
 * drops what is malformed and keeps the rest. Later ones take a theme through `themeFileText` and
 * `parseThemeFile`, which refuses a whole file for one bad member. The last test checks the
 * shipped colours themselves against the stored form.
 */
import { expect, test } from "vitest";
import { BASE_TOKENS } from "./colours";
import { coloursOnScreen, DEFAULT_THEME_PREFS, effectiveTheme, parseThemePrefs, type ThemePrefs } from "./prefs";
import { MAX_THEME_FILE_BYTES, parseThemeFile, themeFileText } from "./themeFile";
import { cleanThemeName } from "./themeName";

/**
 * A saved theme in the newer form, with an id and a base. The name defaults to the id, so themes
 * with different ids don't clash by name.
 */
const theme = (id: string, name = id) => ({ id, name, base: "dark", colours: {} });
const idsOf = (prefs: ThemePrefs) => prefs.saved.map((saved) => saved.id);

test("a value that is no record gives fresh defaults", () => {
  for (const value of [null, 7, []]) expect(parseThemePrefs(value)).toEqual(DEFAULT_THEME_PREFS);
  // Each call has to build new colour maps: were one shared, a change to one record would show up
  // in another.
  expect(parseThemePrefs(null).colours.light).not.toBe(parseThemePrefs(null).colours.light);
});

test("the appearance record is cleaned field by field", () => {
  const prefs = parseThemePrefs({
    mode: "dark-grey",
    colours: { light: { accent: "#49F", text: " ABCDEF ", unknown: "#000000" }, dark: 3 },
    saved: [theme("a", "Night"), theme("b", "NIGHT"), theme("with_underscore"), "x", theme("c")],
    active: "b",
    recent: ["#ABCDEF", "abcdef", "#abc"],
  });
  // "#ABCDEF" and "abcdef" become the same colour and are kept once, while the short "#abc" is
  // dropped. `active` is null because theme "b" does not survive the cleaning.
  expect(prefs).toMatchObject({ mode: "grey", active: null, recent: ["#abcdef"] });
  // The short "#49F" is not taken here, though a theme file may use that form. " ABCDEF " is
  // trimmed, lowercased and given its "#".
  expect(prefs.colours).toEqual({ light: { text: "#abcdef" }, dark: {}, grey: {} });
  // "b" goes because "NIGHT" equals "Night" but for case, "with_underscore" because an id takes
  // only letters, digits and hyphens, and "x" because it is no object.
  expect(idsOf(prefs)).toEqual(["a", "c"]);
  expect(parseThemePrefs({ mode: "sepia" }).mode).toBe("system");
});

test("at most 30 saved themes are kept, and themes of the older form are read", () => {
  const many = Array.from({ length: 31 }, (_, index) => theme(`t${index}`));
  expect(idsOf(parseThemePrefs({ saved: many }))).toHaveLength(30);
  // Having neither `id` nor `base` is what marks the older form. "dark-grey" gives the base "grey"
  // but takes its colours from the `dark` set, and the id "m0" comes from the number of themes
  // kept before it.
  const older = { name: "Site", mode: "dark-grey", colours: { light: { text: "#111111" }, dark: { text: "#222222" } } };
  expect(parseThemePrefs({ saved: [older] }).saved).toEqual([
    { id: "m0", name: "Site", base: "grey", colours: { text: "#222222" } },
  ]);
});

test("an active saved theme stands in for the changes of its base set", () => {
  const saved = [{ ...theme("a"), colours: { panels: "#123456" } }];
  const prefs = parseThemePrefs({
    saved,
    active: "a",
    colours: { light: { text: "#000001" }, dark: { text: "#000002" } },
  });
  // The base of "a" is "dark", so its colours replace the dark changes as a whole: `text` is gone,
  // not merged with `panels`.
  expect(coloursOnScreen(prefs)).toEqual({ light: { text: "#000001" }, dark: { panels: "#123456" }, grey: {} });
  expect(effectiveTheme("system", true)).toBe("dark");
  expect(effectiveTheme("grey", false)).toBe("grey");
});

test("names lose invisible characters and what is over 60 code points", () => {
  // The direction mark, the line break and the tab each become a space, and the run of three then
  // shrinks to one.
  expect(cleanThemeName(" Night\u202e\n\tshift ")).toBe("Night shift");
  // Each of these characters takes two UTF-16 units. Spreading the string counts code points, so
  // none is cut in half.
  expect([...cleanThemeName("😀".repeat(70))!]).toHaveLength(60);
  expect(cleanThemeName(" \u200f\u2066 ")).toBeNull();
});

test("a theme file is written and read again", () => {
  // A name of nothing but an invisible mark cleans to null, so the label of the base set is
  // written instead. The short "#49f" is left out on writing.
  const text = themeFileText("\u200b", "grey", { text: "#ffffff", accent: "#49f" });
  expect(text.endsWith("}\n")).toBe(true);
  expect(parseThemeFile(text)).toEqual({ name: "Dark (grey)", base: "grey", colours: { text: "#ffffff" } });
  // Trailing spaces are valid JSON and one byte each, so this text is exactly at the limit; one
  // more space takes it over.
  const filled = text.trimEnd().padEnd(MAX_THEME_FILE_BYTES);
  expect(parseThemeFile(filled)).toHaveProperty("name");
  expect(parseThemeFile(`${filled} `)).toHaveProperty("error", expect.stringContaining("too big"));
});

// Each row changes one member of a valid file. The first is accepted, with "49F" widened to
// "#4499ff"; the others each meet a different refusal.
test.each([
  [{ colours: { accent: "49F" } }, { name: "Night", base: "dark", colours: { accent: "#4499ff" } }],
  [{ format: "other" }, { error: "This is not a Quorvel theme file." }],
  [{ version: "1" }, { error: "This theme file was made by a newer Quorvel PDF." }],
  [{ base: "system" }, { error: "The theme file does not say whether it is a light or dark theme." }],
  [{ name: " " }, { error: "The theme file has no name." }],
  [{ colours: [] }, { error: "The theme file has no colours." }],
  [{ colours: { Accent: "#000000" } }, { error: 'The theme file has a colour this app does not know ("Accent").' }],
  [{ colours: { text: "black" } }, { error: "The theme file's text is not a colour code like #4991f3." }],
])("a theme file with %j", (change, answer) => {
  const file = { format: "quorvel-theme", version: 1, name: "Night", base: "dark", colours: {}, ...change };
  expect(parseThemeFile(JSON.stringify(file))).toEqual(answer);
});

test("every colour set ships all colours in the stored form", () => {
  for (const tokens of Object.values(BASE_TOKENS)) {
    for (const colour of Object.values(tokens)) expect(colour).toMatch(/^#[0-9a-f]{6}$/);
  }
});

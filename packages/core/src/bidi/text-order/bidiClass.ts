/** The class names of the Unicode Bidirectional Algorithm. */
export type BidiClass =
  | "L"
  | "R"
  | "AL"
  | "EN"
  | "ES"
  | "ET"
  | "AN"
  | "CS"
  | "NSM"
  | "BN"
  | "B"
  | "S"
  | "WS"
  | "ON"
  | "LRE"
  | "LRO"
  | "RLE"
  | "RLO"
  | "PDF"
  | "LRI"
  | "RLI"
  | "FSI"
  | "PDI";

/**
 * Each name is spliced into a `\p{Script=...}` escape, and under the `u` flag an unknown name
 * makes `RegExp` throw, so a misspelling fails when the module loads.
 */
const RIGHT_TO_LEFT_SCRIPTS = [
  "Hebrew",
  "Samaritan",
  "Mandaic",
  "Nko",
  "Adlam",
  "Mende_Kikakui",
  "Old_Hungarian",
  "Phoenician",
  "Imperial_Aramaic",
  "Kharoshthi",
  "Avestan",
  "Hanifi_Rohingya",
  "Yezidi",
  "Old_South_Arabian",
  "Old_North_Arabian",
  "Nabataean",
  "Palmyrene",
  "Hatran",
  "Lydian",
  "Cypriot",
  "Old_Turkic",
  "Manichaean",
  "Psalter_Pahlavi",
  "Inscriptional_Pahlavi",
  "Inscriptional_Parthian",
  "Meroitic_Cursive",
  "Meroitic_Hieroglyphs",
  "Old_Sogdian",
  "Sogdian",
  "Elymaic",
  "Chorasmian",
];
/**
 * These scripts get "AL" rather than "R" because European digits after an "AL" later become "AN".
 * Their combining marks never reach this rule, since the "NSM" rule stands earlier.
 */
const ARABIC_SCRIPTS = ["Arabic", "Syriac", "Thaana"];

/**
 * The set of characters, as inside a regular expression's brackets, that each rule gives its class to.
 * The first rule that holds a character decides; what no rule holds is a neutral ("ON").
 */
const CLASS_RULES: readonly (readonly [BidiClass, string])[] = [
  ["EN", "0-9"],
  ["L", "A-Za-z"],
  ["WS", " \f"],
  ["S", "\t\v\x1f"],
  ["B", "\n\r\x1c-\x1e\x85\u2029"],
  ["BN", String.raw`\p{Cc}\xad\u200b-\u200d\u2060-\u2065\ufeff`],
  ["ES", String.raw`+\-`],
  ["CS", ",./:\xa0"],
  ["LRE", "\u202a"],
  ["RLE", "\u202b"],
  ["PDF", "\u202c"],
  ["LRO", "\u202d"],
  ["RLO", "\u202e"],
  ["LRI", "\u2066"],
  ["RLI", "\u2067"],
  ["FSI", "\u2068"],
  ["PDI", "\u2069"],
  ["L", "\u200e"],
  ["R", "\u200f"],
  ["AL", "\u061c\u0640"],
  ["AN", "\u0660-\u0669\u066b\u066c"],
  ["EN", "\u06f0-\u06f9\xb2\xb3\xb9\u2070-\u2079\u2080-\u2089\uff10-\uff19"],
  ["ET", "#$%\xb0\xb1\xa2-\xa5\u2030\u2031\u20a0-\u20cf\u066a"],
  ["NSM", String.raw`\p{Mn}\p{Me}`],
  ["R", scripts(RIGHT_TO_LEFT_SCRIPTS)],
  ["AL", scripts(ARABIC_SCRIPTS)],
  ["R", String.raw`\ufb1d-\ufb4f\u{10800}-\u{10fff}\u{1e800}-\u{1edff}`],
  ["AL", String.raw`\ufb50-\ufdff\ufe70-\ufeff\u{1ee00}-\u{1eeff}`],
  ["L", String.raw`\p{L}\p{Nl}\p{Mc}\p{Nd}`],
  ["WS", String.raw`\p{Zs}\u2028`],
];

function scripts(names: readonly string[]): string {
  // The escapes are joined without a separator because they end up inside one pair of brackets,
  // where anything between them would count as a member of the set.
  return names.map((name) => `\\p{Script=${name}}`).join("");
}

const TESTS = CLASS_RULES.map(([name, characters]) => [name, new RegExp(`[${characters}]`, "u")] as const);
/**
 * Holds one entry for each distinct code point asked for, "ON" results included, and is never
 * emptied.
 */
const known = new Map<number, BidiClass>();

export function bidiClassOf(codePoint: number): BidiClass {
  const seen = known.get(codePoint);
  if (seen) return seen;
  const char = String.fromCodePoint(codePoint);
  // Order matters where sets overlap: a tab is also in `\p{Cc}`, but the "S" rule comes before
  // "BN", so it is a separator.
  const found = TESTS.find(([, characters]) => characters.test(char))?.[0] ?? "ON";
  known.set(codePoint, found);
  return found;
}

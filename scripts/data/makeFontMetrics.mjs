// Writes the width tables and kerning pairs by which text is measured without a browser.
// Helvetica and Times follow the published metrics of the standard 14 fonts, the others the faces that the page serves.
// Run it from anywhere: node scripts/data/makeFontMetrics.mjs
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import * as harfbuzz from "harfbuzzjs";

const require = createRequire(import.meta.url);
const { Encodings, Font: StandardFont } = require("@pdf-lib/standard-fonts");
const TARGET = new URL("../../packages/fonts/src/measuring/metrics/", import.meta.url);

const range = (first, last) => Array.from({ length: last - first + 1 }, (_, index) => first + index);
const NO_BREAK_SPACE = 0xa0;
const SOFT_HYPHEN = 0xad;
/** Every character that has a width, in the order of the tables. */
const CODES = [...range(32, 126), ...range(160, 255)];
const KERNED_CODES = CODES.filter((code) => code !== SOFT_HYPHEN);

const STANDARD_FACES = [
  ["HELVETICA", "helvetica", "Helvetica"],
  ["HELVETICA_BOLD", "helvetica-bold", "Helvetica-Bold"],
  ["TIMES", "times", "Times-Roman"],
  ["TIMES_BOLD", "times-bold", "Times-Bold"],
  ["TIMES_ITALIC", "times-italic", "Times-Italic"],
  ["TIMES_BOLD_ITALIC", "times-bolditalic", "Times-BoldItalic"],
];
const INTER_STYLES = { 300: "Light", 500: "Medium", 600: "SemiBold", 800: "ExtraBold" };
const FAMILIES = {
  roboto: "Roboto",
  "open-sans": "OpenSans",
  "roboto-mono": "RobotoMono",
  carlito: "Carlito",
  caladea: "Caladea",
};
/** Name in the width tables, end of the kerning face's key, style of the font file. */
const FAMILY_STYLES = [
  ["regular", "", "400Regular"],
  ["bold", "-bold", "700Bold"],
  ["italic", "-italic", "400Regular_Italic"],
  ["boldItalic", "-bolditalic", "700Bold_Italic"],
];

function groupBy(items, keyOf) {
  const groups = new Map();
  for (const item of items) {
    const key = keyOf(item);
    if (groups.has(key)) groups.get(key).push(item);
    else groups.set(key, [item]);
  }
  return groups;
}

function standardFace(name) {
  const font = StandardFont.load(name);
  const glyphName = (code) => {
    if (code === NO_BREAK_SPACE) return "space";
    if (code === SOFT_HYPHEN) return "hyphen";
    return Encodings.WinAnsi.encodeUnicodeCodePoint(code).name;
  };
  const kerned = groupBy(KERNED_CODES, glyphName);
  const pairs = font.KernPairs.flatMap(([first, second, adjustment]) =>
    (kerned.get(first) ?? []).flatMap((a) => (kerned.get(second) ?? []).map((b) => [a, b, adjustment])),
  );
  return { widths: CODES.map((code) => font.getWidthOfGlyph(glyphName(code))), pairs };
}

const turnedOff = (tags) => tags.map((tag) => new harfbuzz.Feature(tag, 0));
/** Substitutions would draw two characters as other glyphs than their own. */
const KERNED = turnedOff(["liga", "clig", "calt", "ccmp", "rlig", "locl", "rclt"]);
const UNKERNED = [...KERNED, ...turnedOff(["kern"])];

function fontFile(family, name, style) {
  const face = new harfbuzz.Face(
    new harfbuzz.Blob(readFileSync(require.resolve(`@expo-google-fonts/${family}/${style}/${name}_${style}.ttf`))),
  );
  const font = new harfbuzz.Font(face);
  const perMille = (units) => Math.round((units * 1000) / face.upem);
  // The no-break space is measured and kerned as the space, whatever the font says of it.
  const glyphCode = (code) => (code === NO_BREAK_SPACE ? 32 : code);
  const advance = (code) => font.glyphHAdvance(font.glyph(glyphCode(code)));
  const buffer = new harfbuzz.Buffer();
  const firstAdvance = (first, second, features) => {
    buffer.clearContents();
    buffer.addCodePoints([glyphCode(first), glyphCode(second)]);
    buffer.setDirection(harfbuzz.Direction.LTR);
    buffer.setScript("Latn");
    harfbuzz.shape(font, buffer, features);
    return buffer.getGlyphPositions()[0].xAdvance;
  };
  // Shaped twice, since a shaper also takes the advance from what a font calls a mark, which is no kerning.
  const kerning = (first, second) =>
    perMille(firstAdvance(first, second, KERNED) - firstAdvance(first, second, UNKERNED));
  return {
    widths: CODES.map((code) => (code === SOFT_HYPHEN ? 0 : perMille(advance(code)))),
    pairs: () =>
      KERNED_CODES.flatMap((a) => KERNED_CODES.map((b) => [a, b, kerning(a, b)])).filter(([, , value]) => value),
  };
}

/** The pairs by their adjustment: two characters a pair, with nothing between the pairs. */
function packPairs(pairs) {
  const byAdjustment = groupBy(
    pairs.toSorted(([a, b], [c, d]) => a - c || b - d),
    ([, , adjustment]) => adjustment,
  );
  return [...byAdjustment]
    .sort(([a], [b]) => a - b)
    .map(([adjustment, group]) => [adjustment, group.map(([a, b]) => String.fromCharCode(a, b)).join("")]);
}

const widths = [];
const kerning = [];
for (const [constant, key, name] of STANDARD_FACES) {
  const face = standardFace(name);
  widths.push(`export const ${constant}: WidthTable = ${JSON.stringify(face.widths)};`);
  kerning.push([key, packPairs(face.pairs)]);
}
for (const [constant, key, style] of [
  ["INTER", "inter", "400Regular"],
  ["INTER_BOLD", "inter-bold", "700Bold"],
]) {
  const face = fontFile("inter", "Inter", style);
  widths.push(`export const ${constant}: WidthTable = ${JSON.stringify(face.widths)};`);
  kerning.push([key, packPairs(face.pairs())]);
}
const interWidths = Object.entries(INTER_STYLES).map(
  ([weight, style]) => `  ${weight}: ${JSON.stringify(fontFile("inter", "Inter", weight + style).widths)},`,
);
const familyWidths = Object.entries(FAMILIES).map(([family, name]) => {
  const tables = FAMILY_STYLES.map(([table, suffix, style]) => {
    const face = fontFile(family, name, style);
    const pairs = packPairs(face.pairs());
    if (pairs.length) kerning.push([family + suffix, pairs]);
    return `    ${table}: ${JSON.stringify(face.widths)},`;
  });
  return `  "${family}": {\n${tables.join("\n")}\n  },`;
});

const HEADER = "// Made by scripts/data/makeFontMetrics.mjs.\n";
writeFileSync(
  new URL("widths.generated.ts", TARGET),
  `${HEADER}import type { FamilyTables, WidthTable } from "./types";

${widths.join("\n")}
export const INTER_WIDTHS: Readonly<Record<"${Object.keys(INTER_STYLES).join('" | "')}", WidthTable>> = {
${interWidths.join("\n")}
};
export const FAMILY_WIDTHS: Readonly<Record<"${Object.keys(FAMILIES).join('" | "')}", FamilyTables>> = {
${familyWidths.join("\n")}
};
`,
);
const faces = kerning.map(
  ([key, groups]) => `  "${key}": [\n${groups.map((group) => `    ${JSON.stringify(group)},\n`).join("")}  ],\n`,
);
writeFileSync(
  new URL("kerning.generated.ts", TARGET),
  `${HEADER}import type { KerningGroup } from "./types";

export const KERNING: Readonly<Record<string, readonly KerningGroup[]>> = {\n${faces.join("")}};\n`,
);
for (const [key, groups] of kerning) {
  console.log(
    key,
    groups.reduce((sum, [, text]) => sum + text.length / 2, 0),
    "pairs",
  );
}

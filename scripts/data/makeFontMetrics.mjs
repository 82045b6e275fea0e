// Writes the width tables and kerning pairs by which text is measured without a browser.
// Helvetica and Times follow the published metrics of the standard 14 fonts and, beyond Latin-1, the Liberation faces, which
// were drawn to the same widths; the others follow the faces that the page serves.
// Needs Debian's fonts-liberation. Run it from anywhere: node scripts/data/makeFontMetrics.mjs
import { readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import * as harfbuzz from "harfbuzzjs";

const require = createRequire(import.meta.url);
const { Encodings, Font: StandardFont } = require("@pdf-lib/standard-fonts");
const TARGET = new URL("../../packages/fonts/src/measuring/metrics/", import.meta.url);

const range = (first, last) => Array.from({ length: last - first + 1 }, (_, index) => first + index);
const codeOf = (text) => text.codePointAt(0);
const NO_BREAK_SPACE = 0xa0;
const SOFT_HYPHEN = 0xad;
const LATIN_1 = [...range(32, 126), ...range(160, 255)];
/** What else is typed on drawings: the letters of Europe, Hebrew, punctuation, fractions and signs. */
const FURTHER = [
  ...[...range(0x100, 0x17f), ...range(0x386, 0x3ce), ...range(0x400, 0x45f), ...range(0x5d0, 0x5ea)],
  ...Array.from("\u2002\u2003\u2009\u202fƒȘșȚțˆ˜Ґґ‐‑‒–—―‘’‚“”„†‡•…‰′″‹›⁄€№™⁰⁴⁵⁶⁷⁸⁹₀₁₂₃₄₅₆₇₈₉⅓⅔⅛⅜⅝⅞", codeOf),
  ...Array.from("←↑→↓↔↕⇒⇔∂∅∆∏∑−√∞∠∥⊥∩∫≈≠≡≤≥⌀■□▲△▼▽◆◇○●①②③④⑤⑥⑦⑧⑨⑩✓✔✗", codeOf),
].filter((code) => /\p{Assigned}/u.test(String.fromCodePoint(code)));
const KERNED_CODES = [...LATIN_1, ...FURTHER].filter((code) => code !== SOFT_HYPHEN);
/** The letter without its accents. */
const plainLetter = (code) => codeOf(String.fromCodePoint(code).normalize("NFD"));

const STANDARD_FACES = [
  ["HELVETICA", "helvetica", "Helvetica", "Sans-Regular"],
  ["HELVETICA_BOLD", "helvetica-bold", "Helvetica-Bold", "Sans-Bold"],
  ["TIMES", "times", "Times-Roman", "Serif-Regular"],
  ["TIMES_BOLD", "times-bold", "Times-Bold", "Serif-Bold"],
  ["TIMES_ITALIC", "times-italic", "Times-Italic", "Serif-Italic"],
  ["TIMES_BOLD_ITALIC", "times-bolditalic", "Times-BoldItalic", "Serif-BoldItalic"],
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

const fontPath = (family, name, style) => require.resolve(`@expo-google-fonts/${family}/${style}/${name}_${style}.ttf`);
const liberationPath = (style) => `/usr/share/fonts/truetype/liberation/Liberation${style}.ttf`;

/** The no-break space is measured and kerned as the space, whatever a font says of it. */
const drawnCode = (code) => (code === NO_BREAK_SPACE ? 32 : code);
/** Shapers make these from the font's other blanks where it has none of its own. */
const isBlank = (code) => /\s/.test(String.fromCodePoint(code));

function openFont(path) {
  const face = new harfbuzz.Face(new harfbuzz.Blob(readFileSync(path)));
  const font = new harfbuzz.Font(face);
  const perMille = (units) => Math.round((units * 1000) / face.upem);
  const glyph = (code) => font.glyph(drawnCode(code));
  const madeAdvance = (blank) => {
    const buffer = new harfbuzz.Buffer();
    buffer.addCodePoints([blank]);
    buffer.setDirection(harfbuzz.Direction.LTR);
    harfbuzz.shape(font, buffer);
    return buffer.getGlyphPositions()[0].xAdvance;
  };
  return {
    font,
    perMille,
    has: (code) => glyph(code) > 0 || isBlank(code),
    advance: (code) => perMille(glyph(code) > 0 ? font.glyphHAdvance(glyph(code)) : madeAdvance(code)),
  };
}

/** The fonts that draw what a face lacks, in this order. */
function standIns(style) {
  const [bold, italic] = ["Bold", "Italic"].map((word) => (style.includes(word) ? word : ""));
  const wide = bold ? ["DejaVuSans-Bold", "DejaVuSans"] : ["DejaVuSans"];
  return [
    liberationPath(`Sans-${bold + italic || "Regular"}`),
    ...wide.map((name) => require.resolve(`dejavu-fonts-ttf/ttf/${name}.ttf`)),
  ].map(openFont);
}

const furtherWidths = (fonts) => FURTHER.map((code) => fonts.find(({ has }) => has(code)).advance(code));

function standardFace(name, liberationStyle) {
  const font = StandardFont.load(name);
  const glyphName = (code) => {
    if (code === NO_BREAK_SPACE) return "space";
    if (code === SOFT_HYPHEN) return "hyphen";
    const drawn = code > 255 ? plainLetter(code) : code;
    return Encodings.WinAnsi.canEncodeUnicodeCodePoint(drawn) && Encodings.WinAnsi.encodeUnicodeCodePoint(drawn).name;
  };
  const kerned = groupBy(KERNED_CODES, glyphName);
  const pairs = font.KernPairs.flatMap(([first, second, adjustment]) =>
    (kerned.get(first) ?? []).flatMap((a) => (kerned.get(second) ?? []).map((b) => [a, b, adjustment])),
  );
  const liberation = openFont(liberationPath(liberationStyle));
  return {
    widths: [
      ...LATIN_1.map((code) => font.getWidthOfGlyph(glyphName(code))),
      ...furtherWidths([liberation, ...standIns(liberationStyle)]),
    ],
    pairs: [...pairs, ...kerningPairs(liberation, (code) => !glyphName(code))],
  };
}

const turnedOff = (tags) => tags.map((tag) => new harfbuzz.Feature(tag, 0));
/** Substitutions would draw two characters as other glyphs than their own. */
const KERNED = turnedOff(["liga", "clig", "calt", "ccmp", "rlig", "locl", "rclt"]);
const UNKERNED = [...KERNED, ...turnedOff(["kern"])];
/** Letters of two scripts are never kerned; all else is kerned with either. */
const SCRIPTS = { Latn: /\p{Script=Latin}/u, Grek: /\p{Script=Greek}/u, Cyrl: /\p{Script=Cyrillic}/u };
const scriptOf = (code) => Object.keys(SCRIPTS).find((script) => SCRIPTS[script].test(String.fromCodePoint(code)));

function kerningPairs({ font, perMille, has }, isWanted = () => true) {
  const codes = KERNED_CODES.filter((code) => has(code) && isWanted(code));
  const buffer = new harfbuzz.Buffer();
  const firstAdvances = (first, seconds, script, features) => {
    buffer.clearContents();
    buffer.addCodePoints(seconds.flatMap((second) => [first, second].map(drawnCode)));
    buffer.setDirection(harfbuzz.Direction.LTR);
    buffer.setScript(script);
    harfbuzz.shape(font, buffer, features);
    return buffer.getGlyphPositions().flatMap(({ xAdvance }, index) => (index % 2 === 0 ? [xAdvance] : []));
  };
  return codes.flatMap((first) =>
    Object.keys(SCRIPTS).flatMap((script) => {
      const own = scriptOf(first);
      if (own && own !== script) return [];
      const seconds = codes.filter((code) => (scriptOf(code) ?? own ?? "Latn") === script);
      // Shaped twice, since a shaper also takes the advance from what a font calls a mark, which is no kerning.
      const unkerned = firstAdvances(first, seconds, script, UNKERNED);
      return firstAdvances(first, seconds, script, KERNED)
        .map((advance, index) => [first, seconds[index], perMille(advance - unkerned[index])])
        .filter(([, , adjustment]) => adjustment);
    }),
  );
}

function fontFace(family, name, style) {
  const font = openFont(fontPath(family, name, style));
  const widths = LATIN_1.map((code) => (code === SOFT_HYPHEN ? 0 : font.advance(code)));
  const [liberation, ...others] = standIns(style);
  return {
    widths: [...widths, ...furtherWidths([font, liberation, ...others])],
    pairs: () => [...kerningPairs(font), ...kerningPairs(liberation, (code) => !font.has(code))],
  };
}

/** The characters that kern alike on one side of a pair (0 or 1), in groups. */
function kernedAlike(pairs, side) {
  const byCharacter = groupBy(pairs, (pair) => pair[side]);
  const others = (code) => byCharacter.get(code).map((pair) => `${pair[1 - side]} ${pair[2]}`);
  return [
    ...groupBy(
      [...byCharacter.keys()].sort((a, b) => a - b),
      (code) => others(code).sort().join(),
    ).values(),
  ];
}

/** Of characters that kern alike the first stands for all. Pairs of one adjustment follow one another, two characters each. */
function packPairs(pairs) {
  const [firsts, seconds] = [0, 1].map((side) => kernedAlike(pairs, side));
  const kept = [firsts, seconds].map((groups) => new Set(groups.map(([code]) => code)));
  const byAdjustment = groupBy(
    pairs.filter(([a, b]) => kept[0].has(a) && kept[1].has(b)).toSorted(([a, b], [c, d]) => a - c || b - d),
    ([, , adjustment]) => adjustment,
  );
  const texts = (groups) => groups.filter(({ length }) => length > 1).map((codes) => String.fromCodePoint(...codes));
  return {
    firsts: texts(firsts),
    seconds: texts(seconds),
    groups: [...byAdjustment]
      .sort(([a], [b]) => a - b)
      .map(([adjustment, group]) => [adjustment, group.map(([a, b]) => String.fromCharCode(a, b)).join("")]),
  };
}

const kerning = [];
const standard = STANDARD_FACES.map(([constant, key, name, liberationStyle]) => {
  const face = standardFace(name, liberationStyle);
  kerning.push([key, packPairs(face.pairs)]);
  return [constant, face.widths];
});
const inter = ["400Regular", "700Bold"].map((style) => fontFace("inter", "Inter", style));
kerning.push(["inter", packPairs(inter[0].pairs())], ["inter-bold", packPairs(inter[1].pairs())]);
const interWeights = Object.entries(INTER_STYLES).map(([weight, style]) => [
  weight,
  fontFace("inter", "Inter", weight + style).widths,
]);
const families = Object.entries(FAMILIES).map(([family, name]) => [
  family,
  FAMILY_STYLES.map(([table, suffix, style]) => {
    const face = fontFace(family, name, style);
    const pairs = face.pairs();
    if (pairs.length) kerning.push([family + suffix, packPairs(pairs)]);
    return [table, face.widths];
  }),
]);

const single = [...standard, ["INTER", inter[0].widths], ["INTER_BOLD", inter[1].widths]];
const allWidths = [...single, ...interWeights, ...families.flatMap(([, tables]) => tables)].map(([, widths]) => widths);
const indexOf = new Map([...LATIN_1, ...FURTHER].map((code, index) => [code, index]));
/** Its width in every face, as one text. */
const widthsOf = (code) => allWidths.map((widths) => widths[indexOf.get(code)]).join();
/** Accented letters have an entry only where they are wider or narrower than the plain letter. */
const columns = [
  ...groupBy(
    FURTHER.filter((code) => plainLetter(code) === code || widthsOf(plainLetter(code)) !== widthsOf(code)),
    widthsOf,
  ).values(),
];
const row = (widths) =>
  JSON.stringify([...widths.slice(0, LATIN_1.length), ...columns.map(([code]) => widths[indexOf.get(code)])]);

const HEADER = "// Made by scripts/data/makeFontMetrics.mjs.\n";
writeFileSync(
  new URL("widths.generated.ts", TARGET),
  `${HEADER}import type { FamilyTables, WidthTable } from "./widthsAndKerning";

/** What the tables hold after Latin-1; the characters of one text are equally wide in every face. */
export const FURTHER_CHARACTERS: readonly string[] = ${JSON.stringify(columns.map((codes) => String.fromCodePoint(...codes)))};

${single.map(([constant, widths]) => `export const ${constant}: WidthTable = ${row(widths)};`).join("\n")}
export const INTER_WIDTHS: Readonly<Record<"${Object.keys(INTER_STYLES).join('" | "')}", WidthTable>> = {
${interWeights.map(([weight, widths]) => `  ${weight}: ${row(widths)},`).join("\n")}
};
export const FAMILY_WIDTHS: Readonly<Record<"${Object.keys(FAMILIES).join('" | "')}", FamilyTables>> = {
${families
  .map(([family, tables]) => {
    const rows = tables.map(([table, widths]) => `    ${table}: ${row(widths)},\n`);
    return `  "${family}": {\n${rows.join("")}  },`;
  })
  .join("\n")}
};
`,
);
const faces = kerning.map(([key, { firsts, seconds, groups }]) => {
  const pairs = groups.map((group) => `      ${JSON.stringify(group)},\n`).join("");
  return `  "${key}": {
    firsts: ${JSON.stringify(firsts)},
    seconds: ${JSON.stringify(seconds)},
    groups: [\n${pairs}    ],\n  },\n`;
});
writeFileSync(
  new URL("kerning.generated.ts", TARGET),
  `${HEADER}import type { FaceKerning } from "./widthsAndKerning";

export const KERNING: Readonly<Record<string, FaceKerning>> = {\n${faces.join("")}};\n`,
);

import { beforeAll, expect, test } from "vitest";
import { cssFont } from "./cssFont";
import { standardTextWidth } from "./standardWidth";

/** They draw the characters that a family lacks, the first of them that can. */
const STAND_INS = ["Liberation Sans", "Noto Sans Arabic", "DejaVu Sans", "Noto Sans JP"];
const TEXTS = [
  "Ground floor office, scale 1:50",
  "Surface 1\u202f234,56\u2009m²",
  "Area 1,234.56 m² / 12.5 × 98 mm, Ø 25 ± 0.5",
  "3′ 6 ½″ – 12′ 4 ⅜″ ≤ 30° ≥ 2⁵⁄₃₂",
  "“As built” – don’t scale… • Rev. C™ €1,200 → see A‑101",
  'AVENUE Type LT. "Wall" To Yes, P.O. Box 7',
  "(a+b)*c = {d} [e] <f> & ~g @h #1 $2 %3 ^4 _5 |6| \\7 `8`",
  "„Brüstungshöhe“ – Maßstab 1:50, Größe prüfen",
  "« Façade Œuvre d’art » – échelle 1:100, côté à vérifier",
  "Ściana żelbetowa gr. 25 cm, łącznik, RZUT PIĘTRA",
  "Döşeme kalınlığı 15 cm, İç görünüş, ÇATI EĞİMİ",
  "Κάτοψη ισογείου, κλίμακα 1:50, ΤΟΜΗ Α-Α",
  "План первого этажа, масштаб 1:100, ГОСТ 21.501",
  "مسقط أفقي للطابق الأرضي 1:100",
  "תוכנית קומת קרקע, קנה מידה 1:50",
  "1階平面図　縮尺1/100、壁厚200mm（仕上げ）",
  "Room 12 – Büro / бюро / γραφείο / غرفة / 事務室 ≥ 20 m²",
];

/**
 * Resolves only after the face is loaded and registered; measuring earlier would let the canvas
 * fall back to another face.
 */
async function loadFace(family: string, file: string, weight: string, isItalic = false): Promise<void> {
  const face = new FontFace(family, `url(${file})`, { weight, style: isItalic ? "italic" : "normal" });
  document.fonts.add(await face.load());
}

// A weight of "400 700" is a range: one file serves both regular and bold text.
beforeAll(() =>
  Promise.all([
    loadFace("Liberation Sans", "/standard_fonts/LiberationSans-Regular.ttf", "400"),
    loadFace("Liberation Sans", "/standard_fonts/LiberationSans-Bold.ttf", "700"),
    loadFace("Liberation Sans", "/standard_fonts/LiberationSans-Italic.ttf", "400", true),
    loadFace("Liberation Sans", "/standard_fonts/LiberationSans-BoldItalic.ttf", "700", true),
    loadFace("Noto Sans Arabic", "/fonts/NotoSansArabic.woff2", "400 700"),
    loadFace("DejaVu Sans", "/fonts/pdf/DejaVuSans-extra.ttf", "400"),
    loadFace("DejaVu Sans", "/fonts/pdf/DejaVuSans-Bold-extra.ttf", "700"),
    loadFace("Noto Sans JP", "/fonts/pdf/NotoSansJP-400.ttf", "400 700"),
  ]),
);

// The flag tells whether italic files are loaded. Inter goes without, and its italic is still
// expected to match, as `table` gives it upright widths.
test.each([
  ["Inter", false],
  ["Roboto", true],
  ["Open Sans", true],
  ["Roboto Mono", true],
  ["Carlito", true],
  ["Caladea", true],
])("measures %s as the browser does", async (family, hasItalics) => {
  const context = document.createElement("canvas").getContext("2d")!;
  context.letterSpacing = "0.001px"; // any spacing turns ligatures off, and the text of our files has none
  // The tested family must come first: `metricsFamily` looks at the first name alone, while the
  // browser goes down the list for lacking characters. Since the list holds commas, `cssFont`
  // passes it on unchanged.
  const families = [family, ...STAND_INS].map((name) => `"${name}"`).join();
  const wrong: unknown[] = [];
  for (const [bold, italic] of [
    [false, false],
    [true, false],
    [false, true],
    [true, true],
  ]) {
    const weight = bold ? "700" : "400";
    // For example, bold italic Open Sans gives "/fonts/pdf/OpenSans-700i.ttf".
    const file = `/fonts/pdf/${family.replace(" ", "")}-${weight}${italic ? "i" : ""}.ttf`;
    if (!italic || hasItalics) await loadFace(family, file, weight, italic);
    const font = { family: families, size: 100, bold, italic };
    context.font = cssFont(font);
    for (const kern of [true, false]) {
      context.fontKerning = kern ? "normal" : "none";
      for (const text of TEXTS) {
        // A relative deviation: 1004 against 1000 gives 0.004 and passes, 1005 or more does not.
        const difference = standardTextWidth(text, font, { kern }) / context.measureText(text).width - 1;
        // Negated so that NaN, which fails every comparison, is also recorded as wrong.
        if (!(Math.abs(difference) < 0.005)) wrong.push({ text, bold, italic, kern, difference });
      }
    }
  }
  expect(wrong).toEqual([]);
});

import { expect, test } from "vitest";
import { cssFont, standardTextWidth } from ".";

const UPRIGHT = ["400", "700"];
const ALL_STYLES = [...UPRIGHT, "400i", "700i"];
const TEXTS = [
  "Ground floor office, scale 1:50",
  "Area 1,234.56 m² / 12.5 × 98 mm",
  'AVENUE Type LT. "Wall" To Yes, P.O. Box 7',
  "Größe café naïve Überprüfung señor",
  "(a+b)*c = {d} [e] <f> & ~g @h #1 $2 %3 ^4 _5 |6| \\7 `8`",
];

test.each([
  ["Inter", UPRIGHT],
  ["Roboto", ALL_STYLES],
  ["Open Sans", ALL_STYLES],
  ["Roboto Mono", ALL_STYLES],
  ["Carlito", ALL_STYLES],
  ["Caladea", ALL_STYLES],
])("measures %s as the browser does", async (family, styles) => {
  const context = document.createElement("canvas").getContext("2d")!;
  context.fontKerning = "normal";
  context.letterSpacing = "0.001px"; // any spacing turns ligatures off, and the text of our files has none
  for (const name of styles) {
    const [bold, italic] = [name.startsWith("700"), name.endsWith("i")];
    const source = `url(/fonts/pdf/${family.replace(" ", "")}-${name}.ttf)`;
    const face = new FontFace(family, source, { weight: name.slice(0, 3), style: italic ? "italic" : "normal" });
    document.fonts.add(await face.load());
    const font = { family, size: 100, bold, italic };
    context.font = cssFont(font);
    for (const text of TEXTS) {
      const ratio = standardTextWidth(text, font) / context.measureText(text).width;
      expect(Math.abs(ratio - 1), `${name}: ${text}`).toBeLessThan(0.005);
    }
  }
});

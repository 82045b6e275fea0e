import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import * as harfbuzz from "harfbuzzjs";
import subsetFont from "subset-font";

const require = createRequire(import.meta.url);

/** Every character that the drawings may hold. */
const CHARACTERS = String.fromCharCode(...Array.from({ length: 95 }, (_, index) => 32 + index), 0xa0).concat(
  "°±²³·×Øéü–—’“”•…→≥",
);
const CAPITAL_HEIGHT = "H".codePointAt(0);
/** One glyph a character, so that text can be selected and searched. */
const FEATURES = ["liga", "clig", "calt", "ccmp", "dlig"].map((tag) => new harfbuzz.Feature(tag, 0));

/** A font cut down to the characters of the drawings, with the glyphs and widths of its texts. */
export async function openFace(style, tag) {
  const file = readFileSync(require.resolve(`@expo-google-fonts/inter/${style}/Inter_${style}.ttf`));
  const bytes = await subsetFont(file, CHARACTERS, { targetFormat: "sfnt", noHinting: true, keepFeatures: ["kern"] });
  const face = new harfbuzz.Face(new harfbuzz.Blob(bytes));
  const font = new harfbuzz.Font(face);
  const perMille = 1000 / face.upem;
  const buffer = new harfbuzz.Buffer();

  /** Glyphs with their own widths and the distances to the next, in thousandths of the text size. */
  function shape(text) {
    buffer.clearContents();
    buffer.addText(text);
    buffer.setDirection(harfbuzz.Direction.LTR);
    buffer.setScript("Latn");
    harfbuzz.shape(font, buffer, FEATURES);
    const positions = buffer.getGlyphPositions();
    return buffer.getGlyphInfos().map(({ codepoint: glyph }, index) => {
      if (!glyph) throw new Error(`The font lacks a character of "${text}".`);
      return {
        glyph,
        width: font.glyphHAdvance(glyph) * perMille,
        advance: positions[index].xAdvance * perMille,
      };
    });
  }

  const { ascender, descender } = font.hExtents();
  return {
    name: `${tag}+Inter-${style.replace(/^\d+/, "")}`,
    bytes,
    ascent: ascender * perMille,
    descent: descender * perMille,
    capitalHeight: font.glyphExtents(font.glyph(CAPITAL_HEIGHT)).yBearing * perMille,
    shape,
    /** The width of a text in thousandths of its size. */
    widthOf: (text) => shape(text).reduce((sum, { advance }) => sum + advance, 0),
    /** Every glyph with its character. */
    glyphs: () => [...CHARACTERS].map((character) => ({ character, ...shape(character)[0] })),
  };
}

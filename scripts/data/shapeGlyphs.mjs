// Tells what a font's own shaping makes of Arabic texts; makeArabicData.py asks it.
// Standard input: {"font": path, "texts": [text]}. Standard output: for each text its glyphs from left to right.
import { readFileSync } from "node:fs";
import { Blob, Buffer, BufferFlag, Direction, Face, Font, shape } from "harfbuzzjs";

const { font: path, texts } = JSON.parse(readFileSync(0, "utf8"));
const font = new Font(new Face(new Blob(readFileSync(path))));

function shaped(text) {
  const buffer = new Buffer();
  buffer.addText(text);
  buffer.setDirection(Direction.RTL);
  buffer.setScript("Arab");
  buffer.setFlags(BufferFlag.REMOVE_DEFAULT_IGNORABLES);
  shape(font, buffer);
  const positions = buffer.getGlyphPositions();
  return buffer.getGlyphInfos().map(({ codepoint }, index) => {
    const { xAdvance, xOffset, yOffset } = positions[index];
    return { glyph: codepoint, advance: xAdvance, x: xOffset, y: yOffset };
  });
}

process.stdout.write(JSON.stringify(texts.map(shaped)));

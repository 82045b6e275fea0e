/** Small pictures of lettering for tests. */
import { drawStrokeLetter } from "./letters/strokeLetters";
import type { CoverageMask, PixelBox, ScanPixels, ScanWord } from "./scanPixels";

/** A picture of text signs: `#` is ink and everything else paper, each sign so many pixels wide and high. */
export function pictureOf(rows: readonly string[], scale = 1, { paper = 255, ink = 0 } = {}): ScanPixels {
  // The longest row sets the width. In a shorter row the missing signs read as undefined, which
  // isn't `#`, so they become paper. With a scale of 3, a row of 4 signs is 12 pixels wide.
  const [width, height] = [Math.max(...rows.map((row) => row.length)) * scale, rows.length * scale];
  return paintedPicture(width, height, (x, y) =>
    rows[Math.floor(y / scale)]![Math.floor(x / scale)] === "#" ? ink : paper,
  );
}

export function paintedPicture(width: number, height: number, greyAt: (x: number, y: number) => number): ScanPixels {
  const data = new Uint8ClampedArray(4 * width * height);
  for (let pixel = 0; pixel < width * height; pixel++) {
    // The end of the fill is exclusive, so the fourth byte of each pixel stays 0. The clamped
    // array rounds what `greyAt` gives and holds it within 0 to 255.
    data.fill(greyAt(pixel % width, Math.floor(pixel / width)), 4 * pixel, 4 * pixel + 3);
  }
  return { width, height, data };
}

export function wholeBox({ width, height }: ScanPixels): PixelBox {
  return { x1: 0, y1: 0, x2: width, y2: height };
}

export function wholeWord(text: string, pixels: ScanPixels): ScanWord {
  return { text, box: wholeBox(pixels) };
}

/** Words in single strokes, side by side on white paper, and where their ink is. */
export function writtenWords(
  texts: readonly string[],
  { height = 40, stroke = 4, gap = 8, slant = 0 } = {},
): { pixels: ScanPixels; words: ScanWord[] } {
  const margin = 20;
  const placed: { mask: CoverageMask; x: number }[] = [];
  const words: ScanWord[] = [];
  let x = margin;
  for (const text of texts) {
    const start = x;
    for (const character of text) {
      const mask = drawStrokeLetter(character, height, stroke);
      if (!mask) throw new Error(`no shape for ${character}`);
      placed.push({ mask, x });
      x += mask.width + gap;
    }
    // By now `x` is one gap past the last letter, so that gap is taken off again. The box is that
    // of upright letters, whatever the slant.
    words.push({ text, box: { x1: start, y1: margin, x2: x - gap, y2: margin + height } });
    // With the gap already added, words stand 4 gaps apart: 32 pixels by default, against 8
    // between letters.
    x += 3 * gap;
  }
  const pixels = paintedPicture(x + margin, height + 2 * margin, (column, row) => {
    // Rows above the middle of the letters move right and those below move left. At a slant of 0.2
    // and the default height, the top row 20 moves by 0.2 * (40 - 20) = 4 pixels.
    const lean = Math.round(slant * (margin + height / 2 - row));
    const covered = placed.map(({ mask, x: left }) => {
      const [letterX, letterY] = [column - left - lean, row - margin];
      const isInside = letterX >= 0 && letterX < mask.width && letterY >= 0 && letterY < mask.height;
      return isInside ? mask.coverage[letterY * mask.width + letterX]! : 0;
    });
    // Where masks overlap the strongest coverage counts. The 0 keeps the paper white when nothing
    // was placed.
    return 255 * (1 - Math.max(0, ...covered));
  });
  return { pixels, words };
}

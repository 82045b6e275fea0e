import type { TextRun } from "@quorvel/viewer/document/textRun";

export const CHARACTER_WIDTH = 6;

/** A run for tests, of size 10 and with characters all 6 wide, that begins at (x, y) on the page. */
export function testRun(text: string, x: number, y: number, changes: Partial<TextRun> = {}): TextRun {
  const count = [...text].length;
  return {
    text,
    matrix: [10, 0, 0, 10, x, y],
    width: count * CHARACTER_WIDTH,
    height: 10,
    fontName: "F1",
    direction: "ltr",
    endOfLine: false,
    advances: Array.from({ length: count }, () => CHARACTER_WIDTH),
    ...changes,
  };
}

/** Runs below each other, 12 apart, one for each line of the text. */
export function testLines(text: string, x = 0, top = 700): TextRun[] {
  return text.split("\n").map((line, index) => testRun(line, x, top - index * 12));
}

import type { RecordedLine } from "../pageRecord";
import { recordedLineText } from "../paragraphsAndTables/cells";
import type { RuledCell, RuledTable } from "./ruledTables";

export interface CellText {
  readonly text: string;
  /** The first of the lines that it took on the page, with the pieces of all of them. */
  readonly line: RecordedLine;
}

/** The width of a blank, as a share of the text's size. */
const BLANK = 0.25;
const FIGURE = /^[+\-–(]?[\d.,]/;

/** The texts of a cell. A line goes on with the one above it when its first word had no room there; figures stand for themselves. */
export function cellTexts({ lefts }: RuledTable, { column, columns, lines }: RuledCell): CellText[] {
  const [left, right] = [lefts[column], lefts[column + columns]];
  const padding = Math.max(0, Math.min(...lines.flatMap((line) => [line.x - left, right - rightOf(line)])));
  const room = right - left - 2 * padding;
  const texts: { text: string; line: RecordedLine }[] = [];
  for (const [at, line] of lines.entries()) {
    const text = recordedLineText(line);
    const above = lines[at - 1];
    const [word] = text.split(" ");
    const wordWidth = (word.length / Math.max(1, text.length)) * (rightOf(line) - line.x);
    const areFigures = above && FIGURE.test(text) && FIGURE.test(recordedLineText(above));
    const isWrapped = above && !areFigures && rightOf(above) - above.x + BLANK * line.size + wordWidth > room;
    const last = texts.at(-1);
    if (last && isWrapped) {
      last.text += ` ${text}`;
      const [bold, italic] = [last.line.bold && line.bold, last.line.italic && line.italic];
      last.line = { ...last.line, bold, italic, items: [...last.line.items, ...line.items] };
    } else texts.push({ text, line });
  }
  return texts;
}

function rightOf({ items }: RecordedLine): number {
  return Math.max(...items.map(({ x, w }) => x + w));
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { rectsOverlap, rectUnionAll, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { BlockEdit, TextBlock } from "../text-blocks/textBlock";
import { isOnlyMarks } from "../text-blocks/textFrames";
import { measureText } from "../textFaces/faceUse";
import { textMatrix, textSize } from "../textWriter/layoutText";
import { blockDirection, hasRightToLeftChars } from "./editDirection";
import { withoutArabicForms } from "./logicalText";
import { layoutRightToLeft, layoutRtlLine } from "./rtlLayout";
import { reversibleReorder } from "./visualLine";

export interface ChangedRtlLine {
  /** The line as a text of its own, with those below it that move, too. */
  readonly line: TextBlock;
  readonly text: string;
  /** Of the whole text with the changed line. */
  readonly bounds: Rect;
}

/** What a line may be longer than the others, as a share of the size. Only spread lines tell where exactly the column ends. */
const EDGE_ROOM = { ragged: 1.5, spread: 0.1 };

/**
 * The only line that an edit changes of several that run from right to left: the others stay as another program has set them.
 * Null where the text has to be laid out anew.
 */
export function changedRtlLine(document: PDFDocument, block: TextBlock, edit: BlockEdit): ChangedRtlLine | null {
  const { text, width, style } = edit;
  const isOnlyText = text !== undefined && width === undefined && Object.keys(style ?? {}).length === 0;
  if (!isOnlyText || block.lines.length < 2 || !hasRightToLeftChars(block.text)) return null;
  const lines = block.lines.map((line) => reversibleReorder(line, blockDirection(block)));
  if (lines.includes(null)) return null;
  const read = lines.map((line) => withoutArabicForms(line!));
  for (const index of read.keys()) {
    const before = read.slice(0, index).map((line) => `${line} `);
    const after = read.slice(index + 1).map((line) => ` ${line}`);
    const [start, end] = [before.join(""), after.join("")];
    const isElsewhere = !text.startsWith(start) || !text.endsWith(end) || text.length <= start.length + end.length;
    if (isElsewhere) continue;
    const changed = text.slice(start.length, text.length - end.length);
    return (
      withRoom(document, block, index, changed) ??
      overNextLines(document, block, index, [changed, ...read.slice(index + 1)])
    );
  }
  return null;
}

function withRoom(document: PDFDocument, block: TextBlock, index: number, text: string): ChangedRtlLine | null {
  const line = linesAlone(block, index, index + 1);
  const layout = line && text.trim() !== "" ? layoutRtlLine(document, line, text, block.style) : null;
  if (!line || !layout) return null;
  const size = textSize(block.style);
  const matrix = textMatrix(block.origin, block.angle);
  const box = transformRect(invertMatrix(matrix), block.bounds);
  const excess = Math.max(0, measureText(layout.use, layout.line.drawn, size) - rectWidth(box));
  const { justify, ...ragged } = block.style;
  if (excess > EDGE_ROOM[justify ? "spread" : "ragged"] * size) return null;
  const isLast = index === block.lines.length - 1;
  return {
    line: isLast ? { ...line, style: ragged } : line,
    text,
    bounds: transformRect(matrix, { ...box, x1: box.x1 - excess }),
  };
}

/** A ragged line that is too long now, with as many of the lines below as it takes until all are as many as before. */
function overNextLines(
  document: PDFDocument,
  block: TextBlock,
  index: number,
  read: readonly string[],
): ChangedRtlLine | null {
  if (block.style.justify) return null;
  for (let count = 2; count <= read.length; count++) {
    const text = read.slice(0, count).join(" ");
    const lines = linesAlone(block, index, index + count);
    const layout = lines && layoutRightToLeft(document, lines, text, block.style);
    if (!layout) return null;
    if (layout.count > count) continue;
    const matrix = textMatrix(block.origin, block.angle);
    const [rows, column] = [lines, block].map(({ bounds }) => transformRect(invertMatrix(matrix), bounds));
    const bounds = transformRect(matrix, { ...rows!, x1: column!.x1, x2: column!.x2 });
    return { line: { ...lines, bounds }, text, bounds: block.bounds };
  }
  return null;
}

const lettersIn = (text: string) => text.replace(/\s+/g, "").length;

/** Null where nobody can tell which texts a line is drawn with. */
function linesAlone(block: TextBlock, from: number, to: number): TextBlock | null {
  const others = [...block.runs];
  const runsOf = block.lines.map((line) => {
    let left = lettersIn(line);
    let count = 0;
    while (count < others.length && (left > 0 || lettersIn(others[count].text) === 0)) {
      left -= lettersIn(others[count++].text);
    }
    return left === 0 ? others.splice(0, count) : null;
  });
  const runs = runsOf.slice(from, to).flatMap((ofLine) => ofLine ?? []);
  const first = runs.find((run) => !isOnlyMarks(run.text));
  if (!first || runsOf.includes(null) || others.length > 0) return null;
  const bounds = rectUnionAll(runs.map((run) => run.bounds));
  const decorations = block.decorations.filter((decoration) => rectsOverlap(decoration, bounds));
  const lines = block.lines.slice(from, to);
  return { ...block, runs, lines, text: lines.join(" "), bounds, origin: first.origin, decorations };
}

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
import { layoutRtlLine } from "./rtlLayout";
import { reversibleReorder } from "./visualLine";

export interface ChangedRtlLine {
  /** The line as a text of its own. */
  readonly line: TextBlock;
  readonly text: string;
  /** Of the whole text with the changed line. */
  readonly bounds: Rect;
}

/** What a line may be longer than the others, as a share of the size: nobody knows where exactly the column ends. */
const EDGE_ROOM = 1.5;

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
    if (!isElsewhere) return withRoom(document, block, index, text.slice(start.length, text.length - end.length));
  }
  return null;
}

function withRoom(document: PDFDocument, block: TextBlock, index: number, text: string): ChangedRtlLine | null {
  const line = lineAlone(block, index);
  const layout = line && text.trim() !== "" ? layoutRtlLine(document, line, text, block.style) : null;
  if (!line || !layout) return null;
  const size = textSize(block.style);
  const matrix = textMatrix(block.origin, block.angle);
  const box = transformRect(invertMatrix(matrix), block.bounds);
  const excess = Math.max(0, measureText(layout.use, layout.line.drawn, size) - rectWidth(box));
  if (excess > EDGE_ROOM * size) return null;
  return { line, text, bounds: transformRect(matrix, { ...box, x1: box.x1 - excess }) };
}

const lettersIn = (text: string) => text.replace(/\s+/g, "").length;

/** Null where nobody can tell which texts a line is drawn with. */
function lineAlone(block: TextBlock, index: number): TextBlock | null {
  const others = [...block.runs];
  const runsOf = block.lines.map((line) => {
    let left = lettersIn(line);
    let count = 0;
    while (count < others.length && (left > 0 || lettersIn(others[count].text) === 0)) {
      left -= lettersIn(others[count++].text);
    }
    return left === 0 ? others.splice(0, count) : null;
  });
  const runs = runsOf[index];
  const first = runs?.find((run) => !isOnlyMarks(run.text));
  if (!runs || !first || runsOf.includes(null) || others.length > 0) return null;
  const bounds = rectUnionAll(runs.map((run) => run.bounds));
  const decorations = block.decorations.filter((decoration) => rectsOverlap(decoration, bounds));
  const line = block.lines[index];
  return { ...block, runs, lines: [line], text: line, bounds, origin: first.origin, decorations };
}

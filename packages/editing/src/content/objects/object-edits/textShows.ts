/** Texts share a text object, where each begins where the one before it ended: an edit must keep the others in place. */
import type { Colour, Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { invertIfRegular } from "../../geometry/pathCutting";
import { linesBefore, withoutGlyphs } from "../../redaction/page-redaction/textRewriting";
import { exactOperation, matrixOperation } from "../../stream/exactOperations";
import { FIRST_CLIPPING_MODE, type PlacedText } from "../../stream/interpreter";
import { type ContentOp, nameOperand, stringOperand } from "../../stream/operations/contentOp";
import { pageMove, RESTORE, SAVE } from "./objectEdit";
import { colourOperation } from "./pathEdits";

interface TextShowChange {
  readonly move?: Point;
  readonly font?: { readonly name: string; readonly size: number };
  readonly colour?: Colour;
  /** What shows the text in place of the operation itself. */
  readonly show?: ContentOp;
}

const BEGIN: ContentOp = { op: "BT", args: [] };
const END: ContentOp = { op: "ET", args: [] };
const SMALLEST_MOVE = 1e-6;

/** What a deleted text leaves behind. */
export function keepTextAdvance(operation: ContentOp, item: PlacedText): ContentOp[] {
  return withoutGlyphs(operation, item, new Set(item.glyphs.keys()));
}

/** Draws a text in a text object of its own, so that what changes about it reaches nothing else. */
export function isolateTextShow(operation: ContentOp, item: PlacedText, change: TextShowChange): ContentOp[] {
  const { move, font, colour, show = plainShow(operation) } = change;
  refuseClippingText(item);
  return [
    ...linesBefore(operation),
    END,
    SAVE,
    ...(move ? [pageMove(item.ctm, move)] : []),
    BEGIN,
    ...(font ? [fontOperation(font.name, font.size)] : []),
    ...(colour ? [colourOperation("rg", colour)] : []),
    matrixOperation("Tm", item.tm),
    show,
    END,
    RESTORE,
    BEGIN,
    ...restoreTextPosition(item),
  ];
}

/** All texts of a text object clip together, so none can be drawn apart from the others. */
export function refuseClippingText({ state }: PlacedText): void {
  if (state.render >= FIRST_CLIPPING_MODE) throw new Error("text that also clips can only be deleted");
}

function fontOperation(name: string, size: number): ContentOp {
  return exactOperation("Tf", nameOperand(name), size);
}

/** Shows the text without going to the next line first. */
export function plainShow(operation: ContentOp): ContentOp {
  const { op, args } = operation;
  if (op !== "'" && op !== '"') return operation;
  return { op: "Tj", args: [args[op === "'" ? 0 : 2] ?? stringOperand(new Uint8Array())] };
}

/** In a new text object: the line of before, and the place on it where the text ended. */
function restoreTextPosition({ tlm, tmAfter, state }: PlacedText): ContentOp[] {
  const { font, size, scale } = state;
  const inverse = invertIfRegular(tlm);
  const unit = font.vertical ? size : size * scale;
  if (!inverse) return [matrixOperation("Tm", tlm)];
  if (unit === 0) return [matrixOperation("Tm", tmAfter)];
  const end = transformPoint(inverse, { x: tmAfter[4], y: tmAfter[5] });
  const move = ((font.vertical ? end.y : end.x) * -1000) / unit;
  const line = matrixOperation("Tm", tlm);
  return Math.abs(move) > SMALLEST_MOVE ? [line, { op: "TJ", args: [[roundTo(move, 3)]] }] : [line];
}

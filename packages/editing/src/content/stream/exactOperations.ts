import type { Matrix } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { contentBytes } from "../../pages/content/streams/streamTokens";
import { type ContentOp, isArrayOperand, type Operand } from "./operations/contentOp";
import { parseContentStream } from "./operations/parseContentStream";
import { formatOperand, formatPdfNumber } from "./operations/serializeContent";

const DIGITS = 10;
/** What is smaller comes from rounding alone. */
const MAX_DECIMALS = 12;

/**
 * An operation that keeps its numbers as exact as they are. `serializeContent` would round a factor of 0.01417323 so far that
 * a large sheet is half a point off.
 */
export function exactOperation(op: string, ...args: readonly Operand[]): ContentOp {
  const [operation] = parseContentStream(contentBytes([...args.map(exactText), op].join(" ")));
  return operation;
}

export function matrixOperation(op: "cm" | "Tm", matrix: Matrix): ContentOp {
  return exactOperation(op, ...matrix);
}

function exactText(value: Operand): string {
  if (isArrayOperand(value)) return `[${value.map(exactText).join(" ")}]`;
  if (typeof value !== "number" || !Number.isFinite(value) || Number.isInteger(value)) return formatOperand(value);
  const wholeDigits = Math.ceil(Math.log10(Math.abs(value)));
  const text = value.toFixed(clamp(DIGITS - wholeDigits, 0, MAX_DECIMALS));
  const short = text.includes(".") ? text.replace(/\.?0+$/, "") : text;
  return short === "-0" ? formatPdfNumber(0) : short;
}

/*
 * Keeps the records around vertical texts in step with a page whose content has changed: one
 * function drops records that no longer hold any shown text, the other shifts the origin stored in
 * them. Both take the page's operations, work out a new list and write it back only if something
 * changed.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, pointsEqual } from "@quorvel/core/geometry/point";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { takePageState, writePageState } from "@quorvel/editing/content/objects/page-objects/pageState";
import {
  type ContentOp,
  isArrayOperand,
  isDictOperand,
  isStringOperand,
  type Operand,
} from "@quorvel/editing/content/stream/operations/contentOp";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isVerticalRecord, originIn, ownProperties } from "./verticalRecord";

const TEXT_OPERATORS: readonly string[] = ["Tj", "TJ", "'", '"'];
/**
 * Lets an origin match in spite of small differences between fractions.
 */
const SAME_PLACE = 0.01;

function showsText({ op, args }: ContentOp): boolean {
  // TJ keeps its strings in an array between numbers, so arrays are opened first: one with only
  // numbers shows nothing.
  const parts = args.flatMap((value): readonly Operand[] => (isArrayOperand(value) ? value : [value]));
  return TEXT_OPERATORS.includes(op) && parts.some(isStringOperand);
}

/** Removes the records of vertical texts that show nothing any more. */
export function removeVerticalText(document: PDFDocument, index: PageIndex): void {
  const state = takePageState(document, index);
  // The marked content that is open at this point, innermost last.
  const open: { start: number; isVertical: boolean; shows: boolean }[] = [];
  const empty: { readonly start: number; readonly end: number }[] = [];
  state.ops.forEach((operation, place) => {
    const { op } = operation;
    if (op === "BDC" || op === "BMC") {
      open.push({ start: place, isVertical: isVerticalRecord(operation), shows: false });
    } else if (op === "EMC") {
      const closed = open.pop();
      const parent = open.at(-1);
      // Text inside a nested span counts for the record around it, too. For a record, a span, Tj
      // and two EMCs, Tj marks the span, the first EMC passes that on and the second finds the
      // record in use.
      if (closed?.shows && parent) parent.shows = true;
      // A record without its EMC doesn't get here and so stays, and a stray EMC finds nothing to
      // close.
      if (closed?.isVertical && !closed.shows) empty.push({ start: closed.start, end: place });
    } else if (showsText(operation)) {
      const innermost = open.at(-1);
      if (innermost) innermost.shows = true;
    }
  });
  if (empty.length === 0) return;
  // Both marks belong to the range, and so does everything between them, such as colours and the
  // span.
  const isEmpty = (place: number) => empty.some(({ start, end }) => place >= start && place <= end);
  writePageState(
    state,
    state.ops.filter((_, place) => !isEmpty(place)),
  );
}

/** Moves the place that is stored with a vertical text. */
export function moveVerticalText(document: PDFDocument, index: PageIndex, origin: Point, by: Point): void {
  // Only the stored origin changes here, not the drawn content. The record is found by its former
  // origin, and others stored at that same place move along.
  const state = takePageState(document, index);
  let isMoved = false;
  const ops = state.ops.map((operation): ContentOp => {
    const entries = isVerticalRecord(operation) ? ownProperties(operation) : null;
    const place = entries && originIn(entries);
    const [tag, properties] = operation.args;
    if (!place || !isDictOperand(properties) || !pointsEqual(place, origin, SAME_PLACE)) return operation;
    isMoved = true;
    const { x, y } = addPoints(place, by);
    // Works on a copy of the entries, so the operation that was read stays as it was. An origin of
    // 100, 700 moved by 5, -10 is stored as 105, 690.
    const moved = { ...properties, entries: new Map(properties.entries).set("O", [x, y]) };
    return { ...operation, args: [tag, moved] };
  });
  if (isMoved) writePageState(state, ops);
}

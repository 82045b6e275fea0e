/*
 * Writes colours, paths and stroke settings as PDF content stream operators. Everything goes
 * through `operator`, which rounds numbers but takes strings as they are, so a string operand must
 * already be in PDF form. The functions keep no state and only return text.
 */
import type { Colour } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import type { PathOp } from "../../geometry/paths/pathOp";
import { colourOperands, numberText } from "../../model/numberTexts";
import type { StrokeStyle } from "../drawing-lists/drawingList";

/** Rounded to a ten-thousandth, far below what any printer shows. */
export function pdfNumber(value: number): string {
  return numberText(roundTo(value, 4));
}

/** A content stream operator after its operands. */
export function operator(name: string, ...operands: readonly (number | string)[]): string {
  return [...operands.map((value) => (typeof value === "number" ? pdfNumber(value) : value)), name].join(" ");
}

export function fillColour(colour: Colour): string {
  return operator("rg", colourOperands(colour));
}

export function strokeColour(colour: Colour): string {
  return operator("RG", colourOperands(colour));
}

function pathStep(step: PathOp): string {
  switch (step.op) {
    case "M":
      return operator("m", step.x, step.y);
    case "L":
      return operator("l", step.x, step.y);
    case "C":
      // PDF reads the two control points before the end point.
      return operator("c", step.x1, step.y1, step.x2, step.y2, step.x, step.y);
    case "Z":
      return "h";
  }
}

/** One step a line. */
export function pathOperators(path: readonly PathOp[]): string {
  return path.map(pathStep).join("\n");
}

const CAPS = { butt: 0, round: 1, square: 2 } as const;
const JOINS = { miter: 0, round: 1, bevel: 2 } as const;

/** The operators, on one line, that set up a stroke. */
export function strokeState({ colour, width, dashes, cap, join }: StrokeStyle): string {
  // Without dashes the array is empty, which PDF reads as a solid line, so a dash pattern set
  // earlier ends here. The array is built as a string because `operator` adds no brackets.
  return [
    strokeColour(colour),
    operator("w", width),
    operator("J", CAPS[cap]),
    operator("j", JOINS[join]),
    operator("d", `[${(dashes ?? []).map(pdfNumber).join(" ")}]`, 0),
  ].join(" ");
}

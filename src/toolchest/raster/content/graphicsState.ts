import { BLACK } from "@quorvel/core/geometry/colour";
import type { Colour, Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, isMatrix } from "@quorvel/core/geometry/matrix";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { entryNumbers, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { RasterContext, StreamObject } from "./context";
import type { Painting, Shader } from "./rasterCanvas";
import type { InkColour } from "./readParts";

export interface PaintState {
  /** To the picture's pixels. */
  readonly matrix: Matrix;
  readonly stroke: Colour;
  readonly fill: Colour;
  /** What the numbers of the present colour spaces stand for, where they are no plain colours. */
  readonly strokeInk: InkColour | null;
  readonly fillInk: InkColour | null;
  /** Fills in place of the colour. */
  readonly shader: Shader | null;
  readonly fillsPatterns: boolean;
  readonly lineWidth: number;
  readonly cap: number;
  readonly join: number;
  readonly strokeAlpha: number;
  readonly fillAlpha: number;
  /** In pixels. */
  readonly clip: Rect;
  readonly mask: Uint8Array | null;
}

export function initialState(matrix: Matrix, clip: Rect): PaintState {
  return {
    ...{ matrix, clip, stroke: BLACK, fill: BLACK, shader: null, fillsPatterns: false, mask: null },
    ...{ strokeInk: null, fillInk: null },
    ...{ lineWidth: 1, cap: 0, join: 0, strokeAlpha: 1, fillAlpha: 1 },
  };
}

export function fillPainting({ shader, fill, fillAlpha, clip, mask }: PaintState): Painting {
  return { paint: shader ?? fill, alpha: fillAlpha, clip, mask };
}

export function strokePainting({ stroke, strokeAlpha, clip, mask }: PaintState): Painting {
  return { paint: stroke, alpha: strokeAlpha, clip, mask };
}

/** Draws a form, whose space `matrix` maps to the canvas's pixels, within a box of them. */
export type DrawForm = (context: RasterContext, form: StreamObject, matrix: Matrix, clip: Rect, depth: number) => void;

/** Forms inside forms are drawn down to this depth. */
export const MAX_FORM_DEPTH = 4;

export function ownMatrix(dictionary: MarkupDictionary): Matrix {
  const numbers = entryNumbers(dictionary.get("Matrix"));
  return isMatrix(numbers) ? numbers : IDENTITY_MATRIX;
}

export function formBoxOf(dictionary: MarkupDictionary): Rect | null {
  const numbers = entryNumbers(dictionary.get("BBox"));
  return numbers?.length === 4 && numbers.every(Number.isFinite) ? rectFromArray(numbers) : null;
}

import type { Colour, Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices, translationMatrix } from "@quorvel/core/geometry/matrix";
import { invertIfRegular } from "../../geometry/pathCutting";
import { matrixOperation } from "../../stream/exactOperations";
import type { ContentOp } from "../../stream/operations/contentOp";

export interface PathColours {
  readonly stroke?: Colour;
  readonly fill?: Colour;
}

export type ObjectEdit =
  | { readonly kind: "delete" }
  /** Shifts on the page, whatever the object lies in. `sheet` is what is shown of the page. */
  | { readonly kind: "move"; readonly by: Point; readonly sheet: Rect }
  /** As "move", with any other change of its place and shape on the page. */
  | { readonly kind: "change"; readonly change: Matrix }
  | ({ readonly kind: "colour" } & PathColours);

/** By the place of an operation, what stands there instead. */
export type Replacements = Map<number, readonly ContentOp[]>;

export const SAVE: ContentOp = { op: "q", args: [] };
export const RESTORE: ContentOp = { op: "Q", args: [] };

export function withReplacements(ops: readonly ContentOp[], replacements: Replacements): ContentOp[] {
  const edited: ContentOp[] = [];
  for (const [index, op] of ops.entries()) {
    const instead = replacements.get(index);
    if (instead) for (const other of instead) edited.push(other);
    else edited.push(op);
  }
  return edited;
}

/** The `cm` that changes on the page what is drawn behind it, where the content has the matrix `ctm`. */
export function pageChange(ctm: Matrix, change: Matrix): ContentOp {
  const inverse = invertIfRegular(ctm);
  // What is flattened to nothing can't be seen, wherever it lies.
  const own = inverse ? multiplyMatrices(multiplyMatrices(ctm, change), inverse) : change;
  return matrixOperation("cm", own);
}

export function pageMove(ctm: Matrix, { x, y }: Point): ContentOp {
  return pageChange(ctm, translationMatrix(x, y));
}

import type { BtxChild } from "../file/btxToolSet";

/** Stands before the names of annotations in .btx files. */
export const BTX_TYPE_PREFIX = "Bluebeam.PDF.Annotations.";

/** What a tool's annotation becomes here; a count is a note with a place in its group. */
export type BtxMarkupKind =
  "square" | "circle" | "line" | "polyline" | "polygon" | "freetext" | "count" | "ink" | "stamp";

const KINDS: ReadonlyMap<string, BtxMarkupKind> = new Map([
  ["AnnotationSquare", "square"],
  ["AnnotationCircle", "circle"],
  ["AnnotationLine", "line"],
  ["AnnotationPolyline", "polyline"],
  ["AnnotationPolygon", "polygon"],
  ["AnnotationFreeText", "freetext"],
  ["AnnotationMeasureCount", "count"],
  ["AnnotationInk", "ink"],
  ["AnnotationMeasureArea", "polygon"],
  ["AnnotationMeasurePerimeter", "polyline"],
  ["AnnotationMeasurePolylength", "polyline"],
  ["AnnotationBBImage", "stamp"],
  ["AnnotationBRXStamp", "stamp"],
]);

/** Null for annotations that have no markup here. */
export function btxMarkupKind({ type }: Pick<BtxChild, "type">): BtxMarkupKind | null {
  return KINDS.get(type.startsWith(BTX_TYPE_PREFIX) ? type.slice(BTX_TYPE_PREFIX.length) : type) ?? null;
}

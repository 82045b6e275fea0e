import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import { pointInQuad, quadCentre, quadFromRect, rectFromQuad } from "@quorvel/core/geometry/quad";
import {
  inflateRect,
  rectArea,
  rectContainsPoint,
  rectContainsRect,
  rectFromArray,
  rectHeight,
  rectIntersection,
  rectsOverlap,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { PDFDict, type PDFDocument, PDFName, type PDFObject, type PDFPageLeaf } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolveArray, resolvedItems, resolvedNumbers } from "../../pages/frame/resolvedValues";
import { AnnotationDrawing } from "./annotationDrawing";

/** An annotation as far as it matters for whether it goes with a redaction. */
export interface JudgedAnnotation {
  readonly kind: "link" | "widget" | "textMarkup" | "note" | "redact" | "popup" | "other";
  readonly box: Rect;
  readonly quads?: readonly Quad[];
}

const KINDS: ReadonlyMap<string | null, JudgedAnnotation["kind"]> = new Map<string, JudgedAnnotation["kind"]>([
  ["Link", "link"],
  ["Widget", "widget"],
  ["Highlight", "textMarkup"],
  ["Underline", "textMarkup"],
  ["StrikeOut", "textMarkup"],
  ["Squiggly", "textMarkup"],
  ["Text", "note"],
  ["FileAttachment", "note"],
  ["Redact", "redact"],
  ["Popup", "popup"],
]);

const MAX_FIELD_DEPTH = 16;
const THINNEST = 1e-9;
const GROWTH = 0.001;
/** An area that leaves less of an annotation's edge free was drawn over it, and not inside it. */
const FREE_EDGE = 0.5;

const [ANNOTS, PARENT, FIELDS, KIDS] = ["Annots", "Parent", "Fields", "Kids"].map((key) => PDFName.of(key));

/** Whether an annotation goes with the areas of its page and the glyphs that were taken out there. */
export function annotationUnderRedaction(
  { kind, box, quads = [] }: JudgedAnnotation,
  areas: readonly Rect[],
  removedGlyphs: readonly Quad[] = [],
): boolean {
  if (areas.length === 0 || kind === "redact" || kind === "popup") return false;
  if (kind === "link" || kind === "widget") return areas.some((area) => rectsOverlap(box, area));
  if (kind === "textMarkup") {
    const marked = quads.length > 0 ? quads : [quadFromRect(box)];
    const centres = removedGlyphs.map(quadCentre);
    const holds = (quad: Quad) => {
      const bounds = rectFromQuad(quad);
      return centres.some((centre) => rectContainsPoint(bounds, centre) && pointInQuad(quad, centre));
    };
    if (marked.some(holds)) return true;
  }
  // A note is as large as its icon, whatever it says.
  const centre = { x: (box.x1 + box.x2) / 2, y: (box.y1 + box.y2) / 2 };
  if (kind === "note" && areas.some((area) => rectContainsPoint(area, centre))) return true;
  return isMostlyCovered(box, areas);
}

/** More than half, and not by an area that was drawn inside the annotation. */
function isMostlyCovered(box: Rect, areas: readonly Rect[]): boolean {
  if (areas.some((area) => rectContainsRect(inflateRect(box, -FREE_EDGE), area))) return false;
  const thick = inflateRect(box, rectWidth(box) <= THINNEST ? GROWTH : 0, rectHeight(box) <= THINNEST ? GROWTH : 0);
  return coveredArea(thick, areas) / rectArea(thick) > 0.5;
}

function coveredArea(box: Rect, areas: readonly Rect[]): number {
  const parts = areas.flatMap((area) => (rectsOverlap(box, area) ? (rectIntersection(box, area) ?? []) : []));
  const edges = (values: readonly number[]) => [...new Set(values)].sort((a, b) => a - b);
  const columns = edges(parts.flatMap(({ x1, x2 }) => [x1, x2]));
  const rows = edges(parts.flatMap(({ y1, y2 }) => [y1, y2]));
  let sum = 0;
  for (let column = 1; column < columns.length; column++) {
    for (let row = 1; row < rows.length; row++) {
      const cell: Rect = { x1: columns[column - 1], x2: columns[column], y1: rows[row - 1], y2: rows[row] };
      if (parts.some((part) => rectContainsRect(part, cell))) sum += rectArea(cell);
    }
  }
  return sum;
}

export interface RemovedAnnotations {
  /** How many the page's list lost. */
  readonly count: number;
  /** How many of them were places of form fields. */
  readonly fields: number;
  /** How many of them were attached files. */
  readonly files: number;
  /** They and the fields that went with them, as their lists held them. */
  readonly entries: readonly PDFObject[];
}

/** Takes the annotations off the page and out of the form's fields. The objects stay in the document. */
export function removeAnnotationsUnderAreas(
  document: PDFDocument,
  page: PDFPageLeaf,
  areas: readonly Rect[],
  removedGlyphs: readonly Quad[] = [],
): RemovedAnnotations {
  const entries = resolveArray(document, page.get(ANNOTS))?.asArray() ?? [];
  const removed = new Set<PDFObject>();
  let [fields, files] = [0, 0];
  const drawing = new AnnotationDrawing(document, page);
  const popups: { readonly entry: PDFObject; readonly parent: PDFObject | undefined }[] = [];
  for (const entry of entries) {
    const annotation = document.context.lookup(entry);
    if (!(annotation instanceof PDFDict)) continue;
    const judged = judgedAnnotation(document, annotation);
    if (judged?.kind === "popup") popups.push({ entry, parent: annotation.get(PARENT) });
    else if (!judged || judged.kind === "redact") continue;
    else if (annotationUnderRedaction(judged, areas, removedGlyphs) || drawing.isUnder(annotation, areas)) {
      removed.add(entry);
      if (judged.kind === "widget") fields++;
      if (nameEntry(annotation, "Subtype") === "FileAttachment") files++;
    }
  }
  for (const { entry, parent } of popups) if (parent && removed.has(parent)) removed.add(entry);
  const count = removed.size;
  if (count === 0) return { count, fields, files, entries: [] };
  page.set(ANNOTS, document.context.obj(entries.filter((entry) => !removed.has(entry))));
  const form = lookupEntry(document.catalog, "AcroForm");
  if (form instanceof PDFDict) removeFields(document, form, FIELDS, removed, 0);
  return { count, fields, files, entries: [...removed] };
}

function judgedAnnotation(document: PDFDocument, annotation: PDFDict): JudgedAnnotation | null {
  const kind = KINDS.get(nameEntry(annotation, "Subtype")) ?? "other";
  const rect = resolvedNumbers(document, lookupEntry(annotation, "Rect"));
  if (rect.length !== 4) return kind === "popup" ? { kind, box: rectFromArray([0, 0, 0, 0]) } : null;
  const points = kind === "textMarkup" ? resolvedNumbers(document, lookupEntry(annotation, "QuadPoints")) : [];
  return { kind, box: rectFromArray(rect), quads: ringsOf(points) };
}

/** Programs write the corners in different orders, so they are sorted around their middle. */
function ringsOf(numbers: readonly number[]): Quad[] {
  return Array.from({ length: Math.floor(numbers.length / 8) }, (_, group) => {
    const points = [0, 2, 4, 6].map((at) => ({ x: numbers[8 * group + at], y: numbers[8 * group + at + 1] }));
    const centre = quadCentre(points as unknown as Quad);
    const angle = ({ x, y }: { x: number; y: number }) => Math.atan2(y - centre.y, x - centre.x);
    return points.sort((a, b) => angle(a) - angle(b)) as unknown as Quad;
  });
}

/** A field that loses its last widget goes too, since its value holds what the widget showed. */
function removeFields(
  document: PDFDocument,
  parent: PDFDict,
  key: PDFName,
  removed: Set<PDFObject>,
  depth: number,
): void {
  const list = resolveArray(document, parent.get(key));
  if (!list || depth > MAX_FIELD_DEPTH) return;
  for (let index = list.size() - 1; index >= 0; index--) {
    const entry = list.get(index);
    const field = document.context.lookup(entry);
    if (!removed.has(entry) && field instanceof PDFDict) {
      const kids = resolvedItems(document, field.get(KIDS)).length;
      removeFields(document, field, KIDS, removed, depth + 1);
      if (kids > 0 && resolvedItems(document, field.get(KIDS)).length === 0) removed.add(entry);
    }
    if (removed.has(entry)) list.remove(index);
  }
}

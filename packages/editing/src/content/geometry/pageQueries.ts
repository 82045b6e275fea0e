/** What the tools ask of a page's content without changing it. */
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectContainsRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { streamBytesOrEmpty } from "../../pages/content/streams/streamBytes";
import type { PathObject } from "../objects/page-objects/pageObject";
import { glyphUnderAreas } from "../redaction/page-redaction/glyphsUnderAreas";
import { interpretContent, type PlacedForm, type PlacedText } from "../stream/interpreter";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { pageByIndex, pageContentBytes, pageResources } from "../stream/pageContents";
import { pathDistance, tileCopyAt } from "./pathHitTests";

const MAX_FORM_DEPTH = 12;
/** Forms that draw others many times over could keep a page from ever being read. */
const MAX_OPS = 5_000_000;
const MAX_FOUND_PATHS = 5000;

/** The boxes of all glyphs of a page, those in forms and invisible ones as well. */
export function pageGlyphQuads(document: PDFDocument, index: PageIndex): Quad[] {
  const quads: Quad[] = [];
  forEachText(document, index, ({ glyphs }) => {
    for (const { quad } of glyphs) quads.push(quad);
  });
  return quads;
}

/** Visits the texts of a page, those in forms as well. */
export function forEachText(document: PDFDocument, index: PageIndex, visit: (text: PlacedText) => void): void {
  const page = pageByIndex(document, index);
  let readOps = 0;
  const read = (content: Uint8Array, scope: ResourceScope, depth: number, form?: PlacedForm) => {
    const ops = parseContentStream(content);
    readOps += ops.length;
    for (const item of interpretContent(ops, scope, { ctm: form?.ctm, inherited: form?.state })) {
      if (item.kind === "text") visit(item);
      if (item.kind !== "form" || depth === MAX_FORM_DEPTH || readOps > MAX_OPS) continue;
      read(streamBytesOrEmpty(item.stream), scope.child(item.stream), depth + 1, item);
    }
  };
  read(pageContentBytes(page), new ResourceScope(document, pageResources(page)), 0);
}

/** The glyphs that a redaction of the areas would take. */
export function glyphsInRects(glyphs: readonly Quad[], areas: readonly Rect[]): Quad[] {
  const drawn = areas.filter(({ x1, y1, x2, y2 }) => x2 > x1 && y2 > y1);
  return drawn.length === 0 ? [] : glyphs.filter((glyph) => glyphUnderAreas(glyph, drawn));
}

/** The paths that lie wholly inside a rectangle. Those of patterns repeat, and belong to no single place. */
export function pathsInsideRect(paths: readonly PathObject[], area: Rect, limit = MAX_FOUND_PATHS): PathObject[] {
  const found: PathObject[] = [];
  for (const path of paths) {
    if (found.length >= limit) break;
    if (!path.tile && rectContainsRect(area, path.bounds)) found.push(path);
  }
  return found;
}

/** The path at a point that was drawn last; of a pattern's path the copy that lies there. */
export function topmostPathAt(paths: readonly PathObject[], point: Point, tolerance: number): PathObject | null {
  for (let index = paths.length - 1; index >= 0; index--) {
    const path = paths[index];
    if (!path.tile) {
      if (pathDistance(path, point, tolerance) <= tolerance) return path;
      continue;
    }
    const copy = tileCopyAt(path, point, tolerance);
    if (copy) return copy;
  }
  return null;
}

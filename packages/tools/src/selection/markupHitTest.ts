import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { distanceToSegment, pointInPolygon, segmentsIntersect } from "@quorvel/core/geometry/polygon";
import { rectContainsPoint, rectContainsRect, rectCorners, rectsIntersect } from "@quorvel/core/geometry/rect";
import { freeTextFrameQuad } from "./freeTextFrame";
import { type HitShapes, type HitStroke, type HitView, hitBounds, hitShapes } from "./hitShapes";
import { isSelectableMarkup } from "./markupSelection";

export interface HitOptions {
  /** Page units. */
  readonly tolerance?: number;
  /** Ids; selected markups are also hit inside. */
  readonly selected?: { has(id: string): boolean };
  /** Sizes what keeps its size on the screen. */
  readonly unitsPerPixel?: number;
  readonly viewRotation?: PageRotation;
}

export function markupHitTest(markup: Annotation, point: Point, options: HitOptions = {}): boolean {
  const { tolerance = 0, selected, unitsPerPixel, viewRotation } = options;
  const reach = Math.max(0, markup.strokeWidth) / 2 + Math.max(0, tolerance);
  // Pointer moves test every markup of a page, and most lie far away. Notes and the frames of texts are sized by the screen.
  const isOnPaper = markup.type !== "text" && markup.type !== "freetext";
  if ((isOnPaper && !rectContainsPoint(markup.rect, point, reach)) || !isSelectableMarkup(markup)) return false;
  const isSelected = selected?.has(markup.id) ?? false;
  if (isSelected && unitsPerPixel !== undefined && unitsPerPixel > 0) {
    const frame = freeTextFrameQuad(markup, 1 / unitsPerPixel);
    if (frame && pointInPolygon(point, frame)) return true;
  }

  const view = unitsPerPixel === undefined ? null : { unitsPerPixel, viewRotation };
  const { shapes, bounds } = shapesIn(view, markup);
  if (!rectContainsPoint(bounds, point, reach)) return false;
  const isInside = (ring: readonly Point[]) => pointInPolygon(point, ring);
  if (shapes.solid.some(isInside)) return true;

  const onStroke = () => shapes.strokes.some((stroke) => distanceToStroke(point, stroke) <= reach);
  if (isSelected) return isInside(selectedOutline(markup, bounds)) || onStroke();
  const isVisible = (colour: Annotation["colour"]) => !isTransparent(colour) && markup.opacity > 0;
  return (isVisible(markup.colour) && onStroke()) || (isVisible(markup.fillColour) && shapes.fillable.some(isInside));
}

/** The markups of the page under the point, the topmost first. */
export function hitMarkups(
  markups: readonly Annotation[],
  page: number,
  point: Point,
  options?: HitOptions,
): Annotation[] {
  return markups.filter((markup) => markup.page === page && markupHitTest(markup, point, options)).reverse();
}

/** A window takes what lies wholly inside it, a crossing rectangle all that it touches. The view sizes the icons of notes. */
export type AreaMode = "window" | "crossing";

export function markupsInArea(
  markups: readonly Annotation[],
  page: number,
  rect: Rect,
  mode: AreaMode,
  view: HitView | null = null,
): Annotation[] {
  return markups.filter((markup) => {
    if (markup.page !== page || !isSelectableMarkup(markup)) return false;
    const { shapes, bounds } = shapesIn(view, markup);
    if (mode === "window") return rectContainsRect(rect, bounds);
    return rectsIntersect(bounds, rect) && touches(shapes, rect);
  });
}

interface MeasuredShapes {
  readonly shapes: HitShapes;
  readonly bounds: Rect;
}

/** What doesn't depend on the view is worked out once for each record: pointer moves test every markup of a page. */
const stillShapes = new WeakMap<Annotation, MeasuredShapes>();

function shapesIn(view: HitView | null, markup: Annotation): MeasuredShapes {
  return view && markup.type === "text" ? measured(markup, hitShapes(markup, view)) : still(markup);
}

function still(markup: Annotation): MeasuredShapes {
  const known = stillShapes.get(markup);
  if (known) return known;
  const made = measured(markup, hitShapes(markup));
  stillShapes.set(markup, made);
  return made;
}

function measured(markup: Annotation, shapes: HitShapes): MeasuredShapes {
  return { shapes, bounds: hitBounds(markup, shapes) };
}

/** The ring inside which a selected markup is hit, so that it can be dragged by its middle; empty for text markups. */
function selectedOutline(markup: Annotation, bounds: Rect): readonly Point[] {
  switch (markup.type) {
    case "polygon":
      return markup.points;
    case "square":
    case "circle":
    case "stamp":
    case "caret":
      return boxCorners(markup.box, markup.rotation);
    case "freetext":
      return markup.callout ? rectCorners(bounds) : boxCorners(markup.box, markup.rotation);
    case "polyline":
    case "arc":
    case "ink":
      return rectCorners(bounds);
    default:
      return [];
  }
}

type Edge = readonly [Point, Point];

/** A single point counts as an edge without length. */
function edgesOf({ points, closed }: HitStroke): Edge[] {
  if (points.length === 1) return [[points[0], points[0]]];
  const edges = points.slice(1).map((end, index): Edge => [points[index], end]);
  return closed && points.length > 2 ? [...edges, [points[points.length - 1], points[0]]] : edges;
}

function distanceToStroke(point: Point, stroke: HitStroke): number {
  return edgesOf(stroke).reduce(
    (least, [a, b]) => Math.min(least, distanceToSegment(point, a, b)),
    Number.POSITIVE_INFINITY,
  );
}

function touches({ strokes, fillable, solid }: HitShapes, rect: Rect): boolean {
  const rings = [...fillable, ...solid];
  const corners = rectCorners(rect);
  const sides = edgesOf({ points: corners, closed: true });
  const crosses = ([a, b]: Edge) =>
    rectContainsPoint(rect, a) || rectContainsPoint(rect, b) || sides.some(([c, d]) => segmentsIntersect(a, b, c, d));
  return (
    [...strokes, ...rings.map((points) => ({ points, closed: true }))].some((line) => edgesOf(line).some(crosses)) ||
    rings.some((ring) => pointInPolygon(corners[0], ring))
  );
}

/*
 * Turns a markup into point lists that a pointer or a selection rectangle can be tested against.
 * `hitShapes` picks the geometry by the markup's type, and `hitBounds` puts a box round the result
 * for a quick rejection before the exact test. Colour, opacity, stroke width and selection play no
 * part here; the hit test weighs them afterwards. Only notes read the view, so what comes of any
 * other markup can be kept for as long as its record lives.
 */
import { ellipsePoints, isCloudy } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { annotationOutline } from "@quorvel/annotations/geometry/bounds/outline";
import { arcOfThreePoints, arcPoints } from "@quorvel/annotations/geometry/paths/arcPaths";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import type { Annotation, ArcMarkup, NoteMarkup } from "@quorvel/annotations/model/markupRecord";
import type { PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { addPoints, scalePoint } from "@quorvel/core/geometry/point";
import { rectCorners, rectFromPoints } from "@quorvel/core/geometry/rect";

type Ring = readonly Point[];

export interface HitStroke {
  readonly points: Ring;
  /**
   * Implies an edge from the last point back to the first; the hit test adds it from three points
   * on.
   */
  readonly closed: boolean;
}

/** What of a markup can be hit. */
export interface HitShapes {
  /** The lines it draws. */
  readonly strokes: readonly HitStroke[];
  /** Its area, which counts only when it is filled. */
  readonly fillable: readonly Ring[];
  /** Rings that are hit inside whether they are filled or not. */
  readonly solid: readonly Ring[];
}

/** Notes keep their size and stay upright on the screen, so their place on the page depends on the view. */
export interface HitView {
  /**
   * Page units for one screen pixel: at 0.5, a note of 20 pixels is 10 units wide.
   */
  readonly unitsPerPixel: number;
  readonly viewRotation?: PageRotation;
}

const NOTE_PIXELS = 20;
const ARC_SEGMENTS = 48;
const CIRCLE_POINTS = 64;

/** The screen's right and down as directions on the page. */
const SCREEN_DIRECTIONS: { readonly [rotation in PageRotation]: readonly [right: Point, down: Point] } = {
  0: [
    { x: 1, y: 0 },
    { x: 0, y: -1 },
  ],
  90: [
    { x: 0, y: 1 },
    { x: 1, y: 0 },
  ],
  180: [
    { x: -1, y: 0 },
    { x: 0, y: 1 },
  ],
  270: [
    { x: 0, y: -1 },
    { x: -1, y: 0 },
  ],
};

export function hitShapes(markup: Annotation, view?: HitView | null): HitShapes {
  switch (markup.type) {
    case "line":
    case "polyline":
    case "ink":
      return shapes({ strokes: open(annotationOutline(markup)) });
    case "arc":
      return shapes({ strokes: open([arcOutline(markup)]) });
    case "polygon": {
      const outline = closed(annotationOutline(markup));
      // Bulged sides move the edge of the area away from the straight lines between the corners,
      // so the outline has to be the area. A cloudy polygon is filled by its corner points even if
      // it has bulges.
      const bulged = bulgesOf(markup) && !isCloudy(markup);
      return shapes({ strokes: outline, fillable: bulged ? outline.map(({ points }) => points) : [markup.points] });
    }
    case "square":
      return shapes({
        strokes: closed(annotationOutline(markup)),
        fillable: [boxCorners(markup.box, markup.rotation)],
      });
    case "circle": {
      // One ring is both line and area, so the two can't drift apart.
      const ellipse = ellipsePoints(markup.box, CIRCLE_POINTS, markup.rotation);
      return shapes({ strokes: closed([ellipse]), fillable: [ellipse] });
    }
    case "freetext":
    case "stamp":
    case "caret": {
      const box = boxCorners(markup.box, markup.rotation);
      // Other types and texts without a callout get an empty leader. One with fewer than two
      // points draws no line and is left out.
      const leader = (markup.type === "freetext" && markup.callout?.points) || [];
      const strokes = [...closed([box]), ...(leader.length > 1 ? open([leader]) : [])];
      return shapes({ strokes, fillable: [box], solid: [box] });
    }
    case "text":
      // Without a view there is no pixel size to go by, so the stored rect stands in.
      return shapes({ solid: [view ? noteSquare(markup, view) : rectCorners(markup.rect)] });
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
    case "redact":
      // The whole quad is hit, not just the line that an underline or strikeout draws in it.
      return shapes({ solid: markup.quads });
    case "unknown":
      // With no points, `hitBounds` falls back to the markup's rect: a window can still enclose
      // that, but a crossing rectangle finds nothing to touch.
      return shapes({});
  }
}

/** The bounds of all that can be hit. */
export function hitBounds(markup: Annotation, { strokes, fillable, solid }: HitShapes): Rect {
  const points = [...strokes.map((stroke) => stroke.points), ...fillable, ...solid].flat();
  return points.length > 0 ? rectFromPoints(points) : markup.rect;
}

function shapes({ strokes = [], fillable = [], solid = [] }: Partial<HitShapes>): HitShapes {
  return { strokes, fillable, solid };
}

function open(lines: readonly Ring[]): HitStroke[] {
  return lines.map((points) => ({ points, closed: false }));
}

function closed(rings: readonly Ring[]): HitStroke[] {
  return rings.map((points) => ({ points, closed: true }));
}

function arcOutline({ points }: ArcMarkup): Ring {
  const arc = arcOfThreePoints(points);
  // The sweep may be negative, but the step must not be: half a circle gives 180 / 48 = 3.75
  // degrees either way. Three points that make no arc are joined by straight lines.
  return arc ? arcPoints(points, Math.abs(arc.sweep) / ARC_SEGMENTS) : points;
}

/** A note hangs from its position, a count marker is centred on it. */
export function noteSquare(
  { position, count }: NoteMarkup,
  { unitsPerPixel, viewRotation = 0 }: HitView,
  pixels = NOTE_PIXELS,
): Ring {
  const [right, down] = SCREEN_DIRECTIONS[viewRotation].map((side) => scalePoint(side, pixels * unitsPerPixel));
  const diagonal = addPoints(right, down);
  const corner = count ? addPoints(position, scalePoint(diagonal, -0.5)) : position;
  // The corners go round the square in order; with the last two swapped the ring would cross
  // itself. At 0.5 units per pixel a note at (50, 50) covers x 50 to 60 and y 40 to 50.
  return [corner, addPoints(corner, right), addPoints(corner, diagonal), addPoints(corner, down)];
}

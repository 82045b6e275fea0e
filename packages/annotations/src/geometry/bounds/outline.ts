/*
 * Turns each type of markup into lists of points that follow its drawn lines. Boxes, quads and
 * plain polygons become closed rings that repeat their first point; clouds, ellipses and bulged
 * segments are built as paths and then flattened. What lies open, such as ink or a plain polyline,
 * keeps its ends. Markups of type unknown give just the rectangle of their bounds.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectCorners } from "@quorvel/core/geometry/rect";
import type { Annotation } from "../../model/markupRecord";
import { arcPoints } from "../paths/arcPaths";
import { bulgedPolygonPath, bulgedPolylinePath, bulgesOf } from "../paths/bulges";
import { boxCorners, boxOutlinePath, ellipseOrCloudPath, polygonCloudPath } from "../paths/clouds";
import { flattenPath } from "../paths/path";
import { isCloudy, noteRect } from "./boxKinds";
import { lineLeaderGeometry } from "./leaders";

/** The lines that a person sees, as lists of points: for hitting, snapping and placing labels. */
export function annotationOutline(markup: Annotation): Point[][] {
  switch (markup.type) {
    case "line": {
      const { from, to, leaders } = lineLeaderGeometry(markup);
      // The line itself comes first, then its leaders as lists of their own.
      return [[from, to], ...leaders.map((leader) => [...leader])];
    }
    case "polyline": {
      const bulges = bulgesOf(markup);
      return bulges ? flattenPath(bulgedPolylinePath(markup.points, bulges)) : [[...markup.points]];
    }
    case "polygon": {
      // The cloud is tested before the bulges, so a cloudy polygon is outlined by its bumps and
      // its bulges don't count.
      if (isCloudy(markup)) return flattenPath(polygonCloudPath(markup));
      const bulges = bulgesOf(markup);
      return bulges ? flattenPath(bulgedPolygonPath(markup.points, bulges)) : [closedRing(markup.points)];
    }
    case "ink":
      return markup.strokes.map((stroke) => [...stroke]);
    case "arc":
      return [arcPoints(markup.points)];
    case "square":
    case "stamp":
    case "caret":
      return boxOutline(markup);
    case "freetext": {
      const points = markup.callout?.points ?? [];
      // The callout's line is a list of its own and isn't closed; with fewer than two points there
      // is no line to follow.
      return points.length >= 2 ? [...boxOutline(markup), [...points]] : boxOutline(markup);
    }
    case "circle":
      return flattenPath(ellipseOrCloudPath(markup, isCloudy(markup)));
    case "text":
      return [closedRing(rectCorners(noteRect(markup)))];
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
    case "redact":
      return markup.quads.map(closedRing);
    case "unknown":
      return [closedRing(rectCorners(markup.rect))];
  }
}

function boxOutline(markup: Annotation & { readonly box: Rect; readonly rotation: number }): Point[][] {
  if (isCloudy(markup)) return flattenPath(boxOutlinePath(markup, true));
  return [closedRing(boxCorners(markup.box, markup.rotation))];
}

/**
 * Copies the points and adds the first at the end: a quad gives five points, an empty list stays
 * empty.
 */
function closedRing(points: readonly Point[]): Point[] {
  return points.length === 0 ? [] : [...points, points[0]];
}

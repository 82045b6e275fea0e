import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { inflateRect, rectFromPoints, rectUnion, rectUnionAll } from "@quorvel/core/geometry/rect";
import type { Annotation, LineMarkup, PolylineMarkup } from "../../model/markupRecord";
import { arcBounds } from "../paths/arcPaths";
import { bulgedPolygonPath, bulgedPolylinePath, bulgesOf } from "../paths/bulges";
import { boxCorners, boxOutlinePath, ellipseCloudPath, polygonCloudPath } from "../paths/clouds";
import { lineEndingBounds } from "../paths/lineEndings";
import { pathBounds } from "../paths/path";
import { ellipseBounds, isCloudy, noteRect } from "./boxKinds";
import { lineLeaderGeometry } from "./leaders";

export const ZERO_RECT: Rect = Object.freeze({ x1: 0, y1: 0, x2: 0, y2: 0 });

function pointBounds(points: readonly Point[]): Rect | null {
  return points.length === 0 ? null : rectFromPoints(points);
}

function unionOf(...rects: readonly (Rect | null)[]): Rect | null {
  const present = rects.filter((rect) => rect !== null);
  return present.length === 0 ? null : rectUnionAll(present);
}

/** The bounds of each of a text markup's quads. */
export function quadRects({ quads }: { readonly quads: readonly Quad[] }): Rect[] {
  return quads.map(rectFromQuad);
}

/** The bounds of the bare geometry, without strokes, endings or clouds; null when there is none. */
export function geometryBounds(markup: Annotation): Rect | null {
  switch (markup.type) {
    case "line":
      return rectFromPoints([markup.start, markup.end]);
    case "polyline": {
      const bulges = bulgesOf(markup);
      return bulges ? pathBounds(bulgedPolylinePath(markup.points, bulges)) : pointBounds(markup.points);
    }
    case "polygon": {
      const bulges = isCloudy(markup) ? null : bulgesOf(markup);
      return bulges ? pathBounds(bulgedPolygonPath(markup.points, bulges)) : pointBounds(markup.points);
    }
    case "arc":
      return rectFromPoints(markup.points);
    case "ink":
      return pointBounds(markup.strokes.flat());
    case "square":
    case "stamp":
    case "caret":
      return rectFromPoints(boxCorners(markup.box, markup.rotation));
    case "circle":
      return ellipseBounds(markup.box, markup.rotation);
    case "freetext":
      return rectFromPoints([...boxCorners(markup.box, markup.rotation), ...(markup.callout?.points ?? [])]);
    case "text":
      return noteRect(markup);
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
    case "redact":
      return pointBounds(markup.quads.flat());
    case "unknown":
      return markup.rect;
  }
}

/** The rect that the record carries: everything drawn but measurement captions. */
export function annotationRect(markup: Annotation): Rect {
  switch (markup.type) {
    case "unknown":
      return markup.rect;
    case "text":
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
    case "redact":
      return geometryBounds(markup) ?? ZERO_RECT;
    default: {
      const drawn = drawnBounds(markup);
      if (!drawn) return ZERO_RECT;
      return markup.strokeWidth > 0 ? inflateRect(drawn, markup.strokeWidth / 2) : drawn;
    }
  }
}

function drawnBounds(markup: Annotation): Rect | null {
  const cloudy = isCloudy(markup);
  switch (markup.type) {
    case "line":
      return lineBounds(markup);
    case "polyline":
      return unionOf(geometryBounds(markup), ...polylineEndings(markup));
    case "polygon":
      return cloudy ? pathBounds(polygonCloudPath(markup)) : geometryBounds(markup);
    case "arc":
      return rectUnion(arcBounds(markup.points), rectFromPoints(markup.points));
    case "square":
      return cloudy ? pathBounds(boxOutlinePath(markup, true)) : geometryBounds(markup);
    case "circle":
      return cloudy
        ? pathBounds(ellipseCloudPath(markup.box, markup.rotation, markup.border.cloudIntensity))
        : geometryBounds(markup);
    case "freetext": {
      const points = markup.callout?.points ?? [];
      const box = cloudy
        ? pathBounds(boxOutlinePath(markup, true))
        : rectFromPoints(boxCorners(markup.box, markup.rotation));
      const ending =
        markup.callout && points.length >= 2
          ? lineEndingBounds(markup.callout.ending, points[0], points[1], markup.strokeWidth)
          : null;
      return unionOf(box, pointBounds(points), ending);
    }
    default:
      return geometryBounds(markup);
  }
}

function lineBounds(line: LineMarkup): Rect | null {
  const { from, to, leaders } = lineLeaderGeometry(line);
  return unionOf(
    rectFromPoints([line.start, line.end, from, to, ...leaders.flat()]),
    lineEndingBounds(line.startEnding, from, to, line.strokeWidth),
    lineEndingBounds(line.endEnding, to, from, line.strokeWidth),
  );
}

function polylineEndings({ points, startEnding, endEnding, strokeWidth }: PolylineMarkup): (Rect | null)[] {
  if (points.length < 2) return [];
  const last = points.length - 1;
  return [
    lineEndingBounds(startEnding, points[0], points[1], strokeWidth),
    lineEndingBounds(endEnding, points[last], points[last - 1], strokeWidth),
  ];
}

/*
 * Turns a markup into the plain geometry by which it is measured, and names the tool for a markup
 * of its sort. The markup's type picks the case first; the measure's kind then only chooses
 * between an area and a perimeter. Bulges and rises come from the markup's data and are attached
 * only where there are some.
 */
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { MeasureGeometry } from "@quorvel/measure/geometry/quantity";
import type { Annotation, PolygonMarkup, PolylineMarkup } from "../../model/markupRecord";
import { bulgesOf, risesOf } from "../paths/bulges";
import { boxCorners } from "../paths/clouds";
import { isAxisAlignedRectangle } from "./boxKinds";

/** What a measuring markup measures; null when it has nothing to measure. */
export function measureGeometryOf(markup: Annotation): MeasureGeometry | null {
  // Stays undefined for a markup without a measure, which then gets its type's usual geometry: an
  // area for a square or a polygon, a perimeter for a polyline.
  const kind = markup.measure?.kind;
  switch (markup.type) {
    case "line":
      return { kind: "distance", start: markup.start, end: markup.end };
    case "polyline":
      return polylineGeometry(markup, kind);
    case "polygon":
      return polygonGeometry(markup, kind);
    case "circle":
      return { kind: "ellipse", width: rectWidth(markup.box), height: rectHeight(markup.box) };
    case "square": {
      const corners = boxCorners(markup.box, markup.rotation);
      // Going round a square takes five points: a perimeter is an open run, so the first corner
      // has to come back for the fourth side.
      return kind === "perimeter"
        ? { kind: "perimeter", points: [...corners, corners[0]] }
        : { kind: "area", points: corners };
    }
    case "arc": {
      const [start, through, end] = markup.points;
      return { kind: "arc", start, through, end };
    }
    default:
      return null;
  }
}

function polylineGeometry(markup: PolylineMarkup, kind: string | undefined): MeasureGeometry | null {
  const { points } = markup;
  if (points.length < 2) return null;
  // An area needs three points; with two, the polyline falls through and is measured as a
  // perimeter.
  if (kind === "area" && points.length >= 3) return { kind: "area", points };
  const rises = kind === "perimeter" ? risesOf(markup) : null;
  return { kind: "perimeter", points, ...(rises && { rises }), ...(kind === "perimeter" && withBulges(markup)) };
}

function polygonGeometry(markup: PolygonMarkup, kind: string | undefined): MeasureGeometry | null {
  const { points } = markup;
  if (points.length < 2) return null;
  // The repeated first point adds the closing side, so with n points the bulge at index n - 1
  // belongs to the segment from the last point back to the first.
  if (kind === "perimeter") return { kind: "perimeter", points: [...points, points[0]], ...withBulges(markup) };
  return points.length >= 3 ? { kind: "area", points, ...withBulges(markup) } : null;
}

function withBulges(markup: Annotation): { readonly bulges?: readonly number[] } {
  const bulges = bulgesOf(markup);
  return bulges ? { bulges } : {};
}

/** The tool that makes such a markup, for records that don't say. */
export function toolNameOf(markup: Annotation): string | null {
  const measured = markup.measure !== null;
  switch (markup.type) {
    case "line":
      if (measured) return "distance";
      return markup.intent === "LineArrow" ? "arrow" : "line";
    case "polyline":
      return measured ? "perimeter" : "polyline";
    case "polygon":
      if (measured) return isRectangle(markup) ? "rectangle-area" : "area";
      return markup.border.style === "cloudy" || markup.intent === "PolygonCloud" ? "cloud" : "polygon";
    case "square":
      return "rectangle";
    case "circle":
      return measured ? "ellipse-area" : "ellipse";
    case "ink":
      return markup.highlighter ? "highlighter" : "freehand";
    case "freetext":
      return markup.kind === "callout" ? "callout" : "freetext";
    case "text":
      return markup.count ? "count" : "note";
    case "unknown":
      return null;
    default:
      // For the other types, such as an arc or a stamp, the type itself is the tool's name.
      return markup.type;
  }
}

function isRectangle({ shape, points }: PolygonMarkup): boolean {
  return shape === "rectangle" || isAxisAlignedRectangle(points);
}

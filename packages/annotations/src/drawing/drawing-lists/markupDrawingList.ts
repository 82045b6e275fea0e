/*
 * Turns one markup into the flat list of items that draw it. The exported function first settles
 * whether the markup shows at all and whether ready-made items stand in for it. Otherwise a switch
 * on the markup's type picks one drawing function. Those functions may leave null where there is
 * nothing to see, and the nulls are taken out once, at the end, so callers get only real items.
 * Shapes that can carry a measurement build their outline first and then find the spot and angle
 * for its caption.
 */
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { ORIGIN, pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { polygonCentroid, polylineLength } from "@quorvel/core/geometry/polygon";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { isCloudy } from "../../geometry/bounds/boxKinds";
import { arcOfThreePoints, pointOnCircle } from "../../geometry/paths/arcPaths";
import { bulgedPolygonPath, bulgedPolylinePath, bulgesOf } from "../../geometry/paths/bulges";
import { boxOutlinePath, ellipseOrCloudPath, polygonCloudPath } from "../../geometry/paths/clouds";
import { flattenPath } from "../../geometry/paths/path";
import type { PathOp } from "../../geometry/paths/pathOp";
import {
  type Annotation,
  type ArcMarkup,
  type CaretMarkup,
  type CircleMarkup,
  type InkMarkup,
  isShownMarkup,
  type PolygonMarkup,
  type PolylineMarkup,
  type SquareMarkup,
} from "../../model/markupRecord";
import { freeTextDrawing } from "../text-and-legends/freeTextDrawing";
import { textMarkupDrawing } from "../text-and-legends/textMarkups";
import { textNoteDrawing } from "../text-and-legends/textNote";
import { areaCaptionAngle, measureCaption, readableAngle } from "./captions";
import { arcPath, caretPath, smoothInkStroke } from "./curves";
import type { DisplayedLook, DrawingItem, LineFit } from "./drawingList";
import { lineDrawing } from "./lineDrawing";
import { redactionDrawing } from "./redactionMarks";
import { lineEndingItem, markupFill, markupStroke, pathItem, present, shapeItems } from "./shapes";
import { stampDrawing } from "./stamps";

export interface DrawingListOptions {
  /** Sizes what keeps its size on the screen; 1 where it isn't positive. */
  readonly unitsPerPixel?: number;
  /** How the page is shown: captions are turned to be read, and the icons of notes stand upright. */
  readonly viewRotation?: PageRotation;
}

type Items = readonly (DrawingItem | null)[];

/** What a markup looks like; empty for one that isn't shown on the page. */
export function markupDrawingList(
  markup: Annotation & DisplayedLook,
  { unitsPerPixel = 1, viewRotation = 0 }: DrawingListOptions = {},
): DrawingItem[] {
  const { inReplyTo, replyType, displayItems } = markup;
  // A reply is left out unless its replyType is "group". This comes before the look at
  // displayItems, so ready-made items can't bring a hidden markup back.
  if (!isShownMarkup(markup) || (inReplyTo && replyType !== "group")) return [];
  // An empty array counts as ready-made too and draws nothing. The copy keeps a caller that
  // changes the result from changing the markup's own list.
  if (displayItems) return [...displayItems];
  return present(itemsOf(markup, unitsPerPixel > 0 ? unitsPerPixel : 1, viewRotation));
}

function itemsOf(markup: Annotation & LineFit, unitsPerPixel: number, viewRotation: PageRotation): Items {
  switch (markup.type) {
    case "line":
      return lineDrawing(markup, viewRotation);
    case "polyline":
      return polylineDrawing(markup, viewRotation);
    case "polygon":
      return polygonDrawing(markup, viewRotation);
    case "square":
      return boxDrawing(markup, boxOutlinePath(markup, isCloudy(markup)), viewRotation);
    case "circle":
      return boxDrawing(markup, ellipseOrCloudPath(markup, isCloudy(markup)), viewRotation);
    case "ink":
      return inkDrawing(markup, unitsPerPixel);
    case "arc":
      return arcDrawing(markup, viewRotation);
    case "caret":
      return caretDrawing(markup);
    case "stamp":
      return stampDrawing(markup);
    case "freetext":
      return freeTextDrawing(markup);
    case "text":
      return textNoteDrawing(markup, unitsPerPixel, viewRotation);
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return textMarkupDrawing(markup);
    case "redact":
      return redactionDrawing(markup, viewRotation);
    // A type without a case draws nothing and raises no error, so a new type stays invisible until
    // it gets one here.
    default:
      return [];
  }
}

function polylineDrawing(markup: PolylineMarkup, viewRotation: PageRotation): Items {
  const { points, startEnding, endEnding } = markup;
  const bulges = bulgesOf(markup);
  const path = bulgedPolylinePath(points, bulges);
  const run = pathItem(markup, path, null, markupStroke(markup));
  // An ending needs a neighbouring point for its direction and a caption needs a segment, so a
  // shorter line gets neither.
  if (points.length < 2) return [run];
  // With bulges the halfway point is sought on the flattened curve, since on the straight segments
  // between the corners it could lie off the drawn line.
  const { point, from, to } = polylineMidpoint(bulges ? (flattenPath(path)[0] ?? points) : points);
  return [
    run,
    lineEndingItem(markup, startEnding, points[0], points[1]),
    lineEndingItem(markup, endEnding, points[points.length - 1], points[points.length - 2]),
    measureCaption(markup, point, readableAngle(from, to, viewRotation)),
  ];
}

function polygonDrawing(markup: PolygonMarkup, viewRotation: PageRotation): Items {
  const { points, measure } = markup;
  const cloudy = isCloudy(markup);
  // A cloud's outline is built without bulges, so they are dropped here as well and the caption is
  // centred on the plain corners.
  const bulges = cloudy ? null : bulgesOf(markup);
  const path = cloudy ? polygonCloudPath(markup) : bulgedPolygonPath(points, bulges);
  const shape = shapeItems(markup, path, markupFill(markup), markupStroke(markup));
  // Fewer than three corners enclose no area to put a caption in.
  if (points.length < 3) return shape;
  const outline = bulges ? (flattenPath(path)[0] ?? points) : points;
  const angle = areaCaptionAngle(measure?.captionTurn ?? 0, viewRotation);
  return [...shape, measureCaption(markup, polygonCentroid(outline), angle)];
}

function boxDrawing(markup: SquareMarkup | CircleMarkup, path: readonly PathOp[], viewRotation: PageRotation): Items {
  return [
    ...shapeItems(markup, path, markupFill(markup), markupStroke(markup)),
    measureCaption(markup, rectCentre(markup.box), areaCaptionAngle(markup.rotation, viewRotation)),
  ];
}

function inkDrawing(markup: InkMarkup, unitsPerPixel: number): Items {
  // These overrides win over the markup's own border, so ink is drawn solid even where the border
  // is dashed.
  const stroke = markupStroke(markup, { dashes: null, cap: "round", join: "round" });
  const blend = markup.highlighter ? "multiply" : "normal";
  // Each stroke is an item of its own, so separate strokes are never joined into one path.
  return markup.strokes.map((points) => pathItem(markup, smoothInkStroke(points, unitsPerPixel), null, stroke, blend));
}

function arcDrawing(markup: ArcMarkup, viewRotation: PageRotation): Items {
  const { points } = markup;
  const arc = arcOfThreePoints(points);
  // Half the sweep past the start angle is the middle of the arc: a start of 10 and a sweep of 60
  // give 40. Where the three points yield no arc, the second one holds the caption.
  const middle = arc ? pointOnCircle(arc.centre, arc.radius, arc.startAngle + arc.sweep / 2) : points[1];
  const caption = measureCaption(markup, middle, areaCaptionAngle(0, viewRotation));
  return [pathItem(markup, arcPath(points), null, markupStroke(markup)), caption];
}

function caretDrawing(markup: CaretMarkup): Items {
  const { box, rotation, colour } = markup;
  // The caret is filled with the line colour and has no outline. The test is needed here because
  // pathItem leaves out a null fill but not a transparent one.
  return isTransparent(colour) ? [] : [pathItem(markup, caretPath(box, rotation), colour, null)];
}

interface PolylineMidpoint {
  readonly point: Point;
  /** The segment that holds it. */
  readonly from: Point;
  readonly to: Point;
}

/** The point halfway along a polyline. */
function polylineMidpoint(points: readonly Point[]): PolylineMidpoint {
  // The length still to go. For segments of 4 and 6 it starts at 5; the first leaves 1, and the
  // point then lies 1/6 along the second.
  let rest = polylineLength(points) / 2;
  for (let i = 1; i < points.length; i++) {
    const [from, to] = [points[i - 1], points[i]];
    const length = pointDistance(from, to);
    // Repeated points make segments of no length, which are passed over so that nothing is divided
    // by zero.
    if (length > 0 && length >= rest) return { point: pointBetween(from, to, rest / length), from, to };
    rest -= length;
  }
  // Reached when there are no points, just one, or all in the same place. The made-up end one unit
  // along x still gives the caption a direction.
  const point = points[0] ?? ORIGIN;
  return { point, from: point, to: { x: point.x + 1, y: point.y } };
}

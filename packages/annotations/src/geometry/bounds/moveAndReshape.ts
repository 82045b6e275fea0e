/*
 * Moves, turns and transforms markups and drags their handles. Each change of a whole markup is
 * given as a map for points and a map for turned boxes; one switch over the markup types applies
 * these to the geometry that the type has, and the patch goes to `updateAnnotation`. Moving has a
 * shorter way for plain markups that builds the record directly. Handles are addressed by index,
 * so the list of handles and the code that drags them must agree on the order.
 */
import type { Matrix, Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { transformPoint, transformVector } from "@quorvel/core/geometry/matrix";
import { degToRad, radToDeg, roundTo } from "@quorvel/core/geometry/numbers";
import {
  dotProduct,
  midpoint,
  ORIGIN,
  pointDistance,
  rotatePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { quadsToQuadPoints } from "@quorvel/core/geometry/quad";
import { moveRect, rectCentre, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { withAttribute } from "@quorvel/core/guardedXml";
import { linkFromXfdf } from "@quorvel/core/links/linkRecord";
import { withoutAppearance, withoutEmptiness } from "../../model/data-records/hatchSettings";
import { BULGE_KEY, TAKEOFF_KEYS } from "../../model/dataKeys";
import { refreshKeptExtras } from "../../model/kept-extras/keptExtras";
import type { Annotation, FreeTextMarkup, MarkupMeasure } from "../../model/markupRecord";
import { numberList } from "../../model/numberTexts";
import { type MarkupPatch, type NewRecord, updateAnnotation } from "../../model/operations/createAndUpdate";
import { cutoutRings, labelOffsetNumbers, labelOffsetOf, ringsToNumbers } from "../../model/operations/takeoff";
import { bulgesAfterTransform, bulgesOf } from "../paths/bulges";
import { boxCorners } from "../paths/clouds";
import { nearestEdgeMidpoint, normaliseTurn, rectAbout } from "./boxKinds";

export interface TurnedBox {
  readonly box: Rect;
  readonly rotation: number;
}

type PointMap = (point: Point) => Point;
/**
 * The result is spread into a patch, so a map must return these two fields and nothing else of the
 * markup that it is given.
 */
type BoxMap = (turned: TurnedBox) => TurnedBox;

function mappedGeometry(markup: Annotation, point: PointMap, box: BoxMap): MarkupPatch | null {
  const shape = mappedShape(markup, point, box);
  return shape && { ...shape, ...mappedTakeoff(markup, point) };
}

function mappedShape(markup: Annotation, point: PointMap, box: BoxMap): MarkupPatch | null {
  switch (markup.type) {
    case "line":
      return { start: point(markup.start), end: point(markup.end) };
    case "polyline":
    case "polygon":
      return { points: markup.points.map(point) };
    case "arc": {
      const [start, through, end] = markup.points;
      return { points: [point(start), point(through), point(end)] };
    }
    case "ink":
      return { strokes: markup.strokes.map((stroke) => stroke.map(point)) };
    case "text":
      return { position: point(markup.position) };
    case "square":
    case "circle":
    case "stamp":
    case "caret":
      return box(markup);
    case "freetext": {
      const { callout } = markup;
      return { ...box(markup), ...(callout && { callout: { ...callout, points: callout.points.map(point) } }) };
    }
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
    case "redact":
      return { quads: markup.quads.map((quad) => mapQuad(quad, point)) };
    case "unknown":
      return null;
  }
}

/** The holes of a measured area go where it goes, and a label that was moved by hand keeps its place beside the markup. */
function mappedTakeoff({ data, measure }: Annotation, point: PointMap): MarkupPatch {
  // Where the origin lands is the map's shift. Taking it off leaves the turn and scale alone,
  // which is all that an offset may undergo: under a move by (10, 5) the offset (3, 4) becomes
  // (13, 9) - (10, 5) = (3, 4).
  const origin = point(ORIGIN);
  const offsetOf = (offset: Point): Point => {
    const { x, y } = subtractPoints(point(offset), origin);
    return { x: roundTo(x, 6), y: roundTo(y, 6) };
  };
  const rings = cutoutRings({ data }).map((ring) => ring.map(point));
  const labelOffset = labelOffsetOf({ data });
  const mapped = {
    ...(rings.length > 0 && { [TAKEOFF_KEYS.cutouts]: ringsToNumbers(rings) }),
    ...(labelOffset && { [TAKEOFF_KEYS.labelOffset]: labelOffsetNumbers(offsetOf(labelOffset)) }),
  };
  return {
    ...(Object.keys(mapped).length > 0 && { data: { ...data, ...mapped } }),
    ...(measure?.captionOffset && { measure: { ...measure, captionOffset: offsetOf(measure.captionOffset) } }),
  };
}

/** Turns a markup counter-clockwise by an angle in degrees. */
export function rotateAnnotation(markup: Annotation, degrees: number, centre = rectCentre(markup.rect)): Annotation {
  if (!degrees || markup.type === "unknown") return markup;
  const turn = (point: Point) => rotatePoint(point, degToRad(degrees), centre);
  // A box keeps its width and height: its centre goes round `centre` and its own rotation grows by
  // the same angle.
  const patch = mappedGeometry(markup, turn, ({ box, rotation }) => ({
    box: rectAbout(turn(rectCentre(box)), rectWidth(box), rectHeight(box)),
    rotation: normaliseTurn(rotation + degrees),
  }));
  // The patch's measure comes first because its caption offset is already turned; starting from
  // the markup's would undo that.
  const measure = patch?.measure ?? markup.measure;
  const turnsCaption = markup.type === "polygon" && measure !== null;
  return updateAnnotation(markup, { ...patch, ...(turnsCaption && { measure: turnCaption(measure, degrees) }) });
}

function turnCaption(measure: MarkupMeasure, degrees: number): MarkupMeasure {
  const { captionTurn = 0, ...rest } = measure;
  const turn = normaliseTurn((Number.isFinite(captionTurn) ? captionTurn : 0) + degrees);
  // A turn within a millionth of a degree of none or of a full one is left out, so 270 + 90 ends
  // without `captionTurn`.
  return turn <= 1e-6 || turn >= 360 - 1e-6 ? rest : { ...rest, captionTurn: turn };
}

export function transformMarkup(markup: Annotation, matrix: Matrix): Annotation {
  const point = (p: Point) => transformPoint(matrix, p);
  const patch = mappedGeometry(markup, point, (turned) => transformBox(turned, matrix));
  if (!patch) return markup;
  const bulges = markup.type === "polyline" || markup.type === "polygon" ? bulgesOf(markup) : null;
  // A bulge is a ratio of height to chord, so a turn with an even scale leaves it right. Other
  // matrices need new bulges.
  if (!bulges || isSimilarity(matrix)) return updateAnnotation(markup, patch);
  const { points } = markup as Extract<Annotation, { type: "polyline" | "polygon" }>;
  const mapped = bulgesAfterTransform(points, bulges, markup.type === "polygon", point);
  // The patch's data may hold moved cutouts, so it goes over the markup's own, and the bulges go
  // last. It may also be absent, and then the markup's other entries come from its own data.
  return updateAnnotation(markup, { ...patch, data: { ...markup.data, ...patch.data, [BULGE_KEY]: mapped } });
}

/** As `transformMarkup` for all that lies on a page, also for links and others that aren't modelled. */
export function transformWithPage(markup: Annotation, matrix: Matrix): Annotation {
  if (markup.type !== "unknown") return transformMarkup(markup, matrix);
  const rect = transformRect(matrix, markup.rect);
  const corners = numberList([rect.x1, rect.y1, rect.x2, rect.y2]);
  // The element is rewritten along with `rect`, so that both tell the same place. The coords below
  // are added to this new element, or the new rect would be lost from it.
  const element = withAttribute(markup.element, "rect", corners);
  const lines = linkFromXfdf(element)?.quads; // of a link over text
  if (!lines) return { ...markup, rect, element };
  const placed = lines.map((line) => mapQuad(line, (point) => transformPoint(matrix, point)));
  return { ...markup, rect, element: withAttribute(element, "coords", numberList(quadsToQuadPoints(placed))) };
}

function mapQuad([a, b, c, d]: Quad, point: PointMap): Quad {
  return [point(a), point(b), point(c), point(d)];
}

function transformBox({ box, rotation }: TurnedBox, matrix: Matrix): TurnedBox {
  const [a, b, c, d, e, f] = matrix;
  // A plain shift skips the sines and roots below, so size and rotation stay exactly as they were.
  if (a === 1 && b === 0 && c === 0 && d === 1) return { box: moveRect(box, e, f), rotation };
  const cos = Math.cos(degToRad(rotation));
  const sin = Math.sin(degToRad(rotation));
  // The box's own two axes go through the matrix, and their new lengths are the scales of width
  // and height. Stretching x by 2 doubles the width of an unturned box, but the height of one
  // turned by 90 degrees.
  const along = transformVector(matrix, { x: cos, y: sin });
  const up = transformVector(matrix, { x: -sin, y: cos });
  const width = rectWidth(box) * Math.hypot(along.x, along.y);
  const height = rectHeight(box) * Math.hypot(up.x, up.y);
  // Only the width's axis sets the new rotation. A skewing matrix would lean the sides, which a
  // box can't show, so the result stays a rectangle.
  return {
    box: rectAbout(transformPoint(matrix, rectCentre(box)), width, height),
    rotation: normaliseTurn(radToDeg(Math.atan2(along.y, along.x))),
  };
}

/** A rotation with one scale for both axes, which keeps the shape of arcs. */
function isSimilarity([a, b, c, d]: Matrix): boolean {
  const tolerance = 1e-9 * Math.hypot(a, b);
  // The positive determinant keeps out mirrors, which swap the side on which an arc lies. A
  // quarter turn (0, 1, -1, 0) passes with 1, the mirror (1, 0, 0, -1) fails with -1.
  return a * d - b * c > 0 && Math.abs(a - d) <= tolerance && Math.abs(b + c) <= tolerance;
}

export function moveMarkup(markup: Annotation, dx: number, dy: number): Annotation {
  return moverBy(dx, dy)(markup);
}

/**
 * Gives the function that moves markups so far. Thousands may be moved at once, so that what stays the same isn't worked out
 * anew: the bounds go along with what is drawn, and only measurements are labelled again. `date` is that of the move.
 */
export function moverBy(dx: number, dy: number, date?: number): (markup: Annotation) => Annotation {
  const point = ({ x, y }: Point) => ({ x: x + dx, y: y + dy });
  const box = (turned: TurnedBox) => ({ box: moveRect(turned.box, dx, dy), rotation: turned.rotation });
  return (markup) => {
    // Returns the very same record, with its old date even when `date` is given.
    if (dx === 0 && dy === 0) return markup;
    const modifiedAt = date ?? markup.modifiedAt;
    if (markup.measure || markup.data[TAKEOFF_KEYS.cutouts]) {
      return updateAnnotation(markup, { ...mappedGeometry(markup, point, box), modifiedAt });
    }
    const shape = mappedShape(markup, point, box);
    if (!shape) return markup;
    const rect = moveRect(markup.rect, dx, dy);
    // A second record that is spread into a literal takes longer than all the rest.
    const moved = Object.assign({ ...markup, rect, modifiedAt } as NewRecord, shape);
    // `moved` is a fresh copy, so its extras are replaced without touching those of `markup`. This
    // has to come after the new rect and shape are in, because the refresh is given the record
    // before and after the move.
    if (moved.extras) {
      const extras = withoutEmptiness(withoutAppearance(moved.extras));
      moved.extras = refreshKeptExtras(extras, markup, moved);
    }
    return moved;
  };
}

/** The points by which a markup is reshaped, in the order of their indexes. */
export function handlePointsOf(markup: Annotation): readonly Point[] {
  switch (markup.type) {
    case "line":
      return [markup.start, markup.end];
    case "polyline":
    case "polygon":
    case "arc":
      return markup.points;
    case "freetext": {
      if (markup.kind !== "callout" || !markup.callout) return [];
      const corners = boxCorners(markup.box, markup.rotation);
      return [...markup.callout.points, corners[3], corners[1]];
    }
    default:
      return [];
  }
}

/** Puts one handle at a point; an index without a handle changes nothing. */
export function moveAnnotationPoint(markup: Annotation, index: number, point: Point): Annotation {
  // `with` throws a RangeError for an index beyond the list, so such indexes are turned away
  // first.
  if (!Number.isInteger(index) || index < 0 || index >= handlePointsOf(markup).length) return markup;
  switch (markup.type) {
    case "line":
      return updateAnnotation(markup, index === 0 ? { start: point } : { end: point });
    case "polygon":
      if (markup.shape === "rectangle" && markup.points.length === 4) {
        return updateAnnotation(markup, { points: moveRectangleCorner(markup.points, index, point) });
      }
      return updateAnnotation(markup, { points: markup.points.with(index, point) });
    case "polyline":
      return updateAnnotation(markup, { points: markup.points.with(index, point) });
    case "arc": {
      const [start, through, end] = markup.points.with(index, point);
      return updateAnnotation(markup, { points: [start, through, end] });
    }
    case "freetext":
      return moveCalloutHandle(markup, index, point);
    default:
      return markup;
  }
}

/** The handles of a callout are its points, then two opposite corners of its text box. */
function moveCalloutHandle(markup: FreeTextMarkup, index: number, point: Point): Annotation {
  const { callout } = markup;
  if (!callout) return markup;
  const count = callout.points.length;
  const points = index < count ? callout.points.with(index, point) : callout.points;
  // With three callout points, index 3 drags corner 3 and holds corner 1, while index 4 drags
  // corner 1 and holds corner 3.
  const box = index < count ? markup.box : boxWithCorner(markup, index === count ? 1 : 3, point);
  if (count < 2) return updateAnnotation(markup, { box, callout: { ...callout, points } });
  // The last point is the one tied to the box. When it is dragged, it goes to the edge midpoint
  // nearest to where it was dropped; after other changes, to the one nearest to the point before
  // it.
  const reference = index === count - 1 ? points[count - 1] : points[count - 2];
  const end = nearestEdgeMidpoint(box, markup.rotation, reference);
  return updateAnnotation(markup, { box, callout: { ...callout, points: points.with(count - 1, end) } });
}

/** The box between a dragged corner and the one opposite, which stays. */
function boxWithCorner({ box, rotation }: TurnedBox, fixedCorner: 1 | 3, dragged: Point): Rect {
  const fixed = boxCorners(box, rotation)[fixedCorner];
  // Turned back by the rotation, the diagonal's x and y are the width and height. For 90 degrees,
  // (-2, 4) becomes (4, 2). The absolute values let the corner be dragged past the fixed one.
  const diagonal = rotatePoint(subtractPoints(dragged, fixed), degToRad(-rotation));
  return rectAbout(midpoint(dragged, fixed), Math.abs(diagonal.x), Math.abs(diagonal.y));
}

/** Moves one corner of a turned rectangle and keeps it a rectangle; the opposite corner stays. */
function moveRectangleCorner(points: readonly Point[], index: number, point: Point): Point[] {
  const at = (offset: number) => (index + offset) % 4;
  const fixed = points[at(2)];
  const [before, after] = [points[at(1)], points[at(3)]];
  const [u, v] = edgeDirections(fixed, before, after);
  const diagonal = subtractPoints(point, fixed);
  // Projects the new diagonal onto an edge direction, which gives the corner next to the fixed
  // one. With corners (0, 0), (4, 0), (4, 2), (0, 2), dragging the first to (-1, -1) puts the
  // second at (4, -1) and the fourth at (-1, 2).
  const onEdge = (direction: Point) => {
    const distance = dotProduct(diagonal, direction);
    return { x: fixed.x + direction.x * distance, y: fixed.y + direction.y * distance };
  };
  return points.with(index, point).with(at(1), onEdge(u)).with(at(3), onEdge(v));
}

function edgeDirections(fixed: Point, first: Point, second: Point): [Point, Point] {
  if (pointDistance(fixed, first) > 1e-12 && pointDistance(fixed, second) > 1e-12) {
    return [unitVector(subtractPoints(first, fixed)), unitVector(subtractPoints(second, fixed))];
  }
  // A rectangle flattened to a line or a point has an edge without a direction, so the page's axes
  // stand in and it can be pulled open again.
  const level = { x: 1, y: 0 };
  const upright = { x: 0, y: 1 };
  const firstIsUpright = Math.abs(first.y - fixed.y) > Math.abs(first.x - fixed.x);
  return firstIsUpright ? [upright, level] : [level, upright];
}

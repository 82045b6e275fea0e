/*
 * Turns a grabbed handle into a function from pointer position to edited markup. handleEditOf
 * picks a maker by the kind of handle; the maker measures the starting markup once and gives null
 * when the handle has nothing to act on. The function it returns works from that starting markup
 * on each call, so clamping and rounding don't pile up and the pointer can go back. Only a
 * leader's caption position is remembered between calls. Nothing is stored here: the caller gets a
 * new markup and decides what to do with it.
 */
import { MAX_FREE_TEXT } from "@quorvel/annotations/drawing/borderStyles";
import {
  captionAt,
  captionPosition,
  hasCaptionLeader,
  keepCaptionPastEnd,
  pickCaptionPosition,
} from "@quorvel/annotations/drawing/captions/captionPosition";
import { growFreeTextHeight } from "@quorvel/annotations/drawing/free-text-layout/fitting";
import {
  handlePointsOf,
  moveAnnotationPoint,
  rotateAnnotation,
  transformMarkup,
} from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { BULGE_KEY, TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad, normaliseDegrees, radToDeg, snapDegrees } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  dotProduct,
  midpoint,
  ORIGIN,
  perpendicular,
  pointDistance,
  rotatePoint,
  snapPointToAngle,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { clampPointToRect, moveRect, rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { clampBulge } from "@quorvel/measure/geometry/arcs";
import { clampToCropBox } from "../../drawing/defaults/pagePoints";
import { withTakeoffData } from "../../drawing/point-by-point/takeoffData";
import { answerOf } from "../answerOf";
import { areaCaptionAnchor } from "../edit-handles/captionHandles";
import type { EditHandle } from "../edit-handles/handleKinds";
import { boxFrameOf, isPictureStamp, pathFrameOf, turnFrameOf } from "../edit-handles/markupFrames";
import type { GestureModifiers, GestureOptions } from "./gestureOptions";
import { resizeBoxFromHandle } from "./resizeBox";

/** The handle that is dragged, and the markup as it was when the drag began. */
export interface HandleDrag {
  readonly markup: Annotation;
  /**
   * Its index means a direction for corners and edges, a point for vertices and a segment for
   * bulges.
   */
  readonly handle: EditHandle;
  /**
   * Where the pointer went down, which may be beside the handle. Edits use the distance from here,
   * so the markup doesn't jump to the pointer.
   */
  readonly start: Point;
  readonly options: GestureOptions;
}

/** The markup with its handle dragged to the point; null when that can't be. */
export type HandleEdit = (point: Point, modifiers: GestureModifiers) => Annotation | null;

/**
 * Stands in only when the options leave the radius undefined; a radius of 0 is passed on as it is.
 */
const DEFAULT_SNAP_RADIUS = 20;
/** Shift turns and draws in steps of this many degrees. */
const SHIFT_STEP = 45;

/**
 * Looked up by handle index, counter-clockwise from the lower left, so the order has to match that
 * of the handles.
 */
const CORNER_DIRECTIONS: readonly Point[] = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 1 },
  { x: -1, y: 1 },
];
/**
 * Lower, right, upper, left. The 0 marks the axis along which an edge doesn't resize.
 */
const EDGE_DIRECTIONS: readonly Point[] = [
  { x: 0, y: -1 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
  { x: -1, y: 0 },
];

/** What dragging a handle does, for all but those of text ranges. */
export function handleEditOf(drag: HandleDrag): HandleEdit | null {
  switch (drag.handle.kind) {
    case "corner":
    case "edge":
      return resizing(drag);
    case "vertex":
      return movingVertex(drag);
    case "bulge":
      return bending(drag);
    case "rotate":
      return turning(drag);
    case "caption":
      return movingAreaCaption(drag);
    case "leader":
      return movingLeader(drag);
    default:
      return null;
  }
}

/** Where something that was at `from` when the drag began has come to, inside the page. */
export function draggedPoint({ markup, start, options }: HandleDrag, from: Point, point: Point): Point {
  return clampToCropBox(options.pages(markup.page), addPoints(from, subtractPoints(point, start)));
}

function snapped({ markup, options }: HandleDrag, point: Point): Point {
  const { snapper, snapRadius = DEFAULT_SNAP_RADIUS } = options;
  const hit = answerOf(() => snapper?.snap(markup.page, point, snapRadius));
  // A snap point may lie off the page, so it is clamped again. Without a hit the point goes back
  // as it came, already clamped by the callers.
  return hit ? clampToCropBox(options.pages(markup.page), hit.point) : point;
}

function resizing(drag: HandleDrag): HandleEdit | null {
  const { markup, handle } = drag;
  const isCorner = handle.kind === "corner";
  // Only corners can scale a path by its frame; an edge handle on a markup without a box ends in
  // null.
  const frame = boxFrameOf(markup) ?? (isCorner ? pathFrameOf(markup) : null);
  const direction = (isCorner ? CORNER_DIRECTIONS : EDGE_DIRECTIONS)[handle.index];
  if (!frame || !direction) return null;
  const grip = gripOf(frame, direction);
  const userUnit = drag.options.pages(markup.page)?.userUnit;
  return (point, { shift }) => {
    const place = draggedPoint(drag, grip, point);
    // Edges move along one axis and Shift ties the sides together, so a snap point could not be
    // met in either case.
    const to = isCorner && !shift ? snapped(drag, place) : place;
    // A picture keeps its proportions at the corners even without Shift, but its edges may still
    // stretch it.
    const box = resizeBoxFromHandle(frame, direction, to, isCorner && (shift || isPictureStamp(markup)), userUnit);
    if (frame.mode === "transform") return withItsCutouts(transformMarkup(markup, matrixOnto(frame.box, box)), markup);
    return markup.type === "freetext" ? resizedText(markup, box, direction) : updateAnnotation(markup, { box });
  };
}

/** A column or a shaft stays as large as it is, and where it stands, when the room round it is drawn larger. */
function withItsCutouts(resized: Annotation, { data }: Annotation): Annotation {
  const cutouts = data[TAKEOFF_KEYS.cutouts];
  return cutouts === undefined ? resized : withTakeoffData(resized, { [TAKEOFF_KEYS.cutouts]: cutouts });
}

/** A text box that was given a size no longer fits itself to its text, but it stays high enough to hold it. */
function resizedText(markup: FreeTextMarkup, box: Rect, { y }: Point): FreeTextMarkup {
  const resized = updateAnnotation(markup, { box, autoSize: "none" });
  // Empty text needs no room, and a rotation that isn't finite would turn the coordinates computed
  // below into NaN.
  if (markup.contents === "" || !Number.isFinite(markup.rotation)) return resized;
  const grown = growFreeTextHeight(resized, markup.contents);
  // Getting the same rectangle back means that it was high enough. A height over the limit isn't
  // applied, and the box keeps the size it was dragged to.
  if (grown === box || rectHeight(grown) > MAX_FREE_TEXT) return resized;
  // Growth leaves the upper side in place, which suits a drag of the lower side and of the left
  // and right ones.
  if (y <= 0) return updateAnnotation(resized, { box: grown });
  // Its upper side is dragged, so the lower one stays.
  const up = rotatePoint({ x: 0, y: rectHeight(grown) - rectHeight(box) }, degToRad(markup.rotation));
  // The way up is turned with the box: at 90 degrees, growing by 10 moves it by (-10, 0).
  return updateAnnotation(resized, { box: moveRect(grown, up.x, up.y) });
}

/** The point of a turned box that lies in a direction. */
function gripOf({ box, rotation }: { readonly box: Rect; readonly rotation: number }, { x, y }: Point): Point {
  const centre = rectCentre(box);
  // For a box from (50, 40) to (70, 50), direction (1, 0) gives (70, 45), the middle of the right
  // edge.
  const grip = { x: centre.x + (x * rectWidth(box)) / 2, y: centre.y + (y * rectHeight(box)) / 2 };
  return rotation === 0 ? grip : rotatePoint(grip, degToRad(rotation), centre);
}

/** Scales and moves one rectangle onto another. */
function matrixOnto(from: Rect, to: Rect): Matrix {
  // A level or upright path has a frame without height or width. A scale of 1 avoids dividing by
  // zero and leaves that axis only shifted.
  const scaleX = rectWidth(from) === 0 ? 1 : rectWidth(to) / rectWidth(from);
  const scaleY = rectHeight(from) === 0 ? 1 : rectHeight(to) / rectHeight(from);
  // The shift brings the lower left corners together after scaling: from 20 to 60 onto 20 to 100
  // has scale 2 and shift -20, so 60 goes to 100.
  return [scaleX, 0, 0, scaleY, to.x1 - from.x1 * scaleX, to.y1 - from.y1 * scaleY];
}

/** A run round a room ends where it began: to people that is one corner. Null for any other vertex. */
function endAtSameCorner({ markup, handle, options }: HandleDrag, vertices: readonly Point[]): number | null {
  const last = vertices.length - 1;
  if (markup.type !== "polyline" || last < 2 || (handle.index !== 0 && handle.index !== last)) return null;
  // Without a threshold only ends on exactly the same point count as one corner.
  const isOneCorner = pointDistance(vertices[0], vertices[last]) <= (options.threshold ?? 0);
  return isOneCorner ? last - handle.index : null;
}

function movingVertex(drag: HandleDrag): HandleEdit | null {
  const { markup, handle, options } = drag;
  const { index } = handle;
  const vertices = handlePointsOf(markup);
  const vertex = vertices[index];
  if (!vertex) return null;
  // The point from which Shift measures its angle. A polygon wraps round to its last vertex, while
  // the first vertex of an open path uses the one after it.
  const previous = markup.type === "polygon" ? vertices.at(index - 1) : vertices[index === 0 ? 1 : index - 1];
  const otherEnd = endAtSameCorner(drag, vertices);
  return (point, { shift }) => {
    const place = draggedPoint(drag, vertex, point);
    // Clamped after the angle is snapped, so at the edge of the page staying inside wins over the
    // exact angle.
    const turned = () => clampToCropBox(options.pages(markup.page), snapPointToAngle(previous ?? vertex, place));
    const to = shift ? turned() : snapped(drag, place);
    const moved = moveAnnotationPoint(markup, index, to);
    // Both ends get the same point, which closes a small gap that was between them.
    if (otherEnd !== null) return moveAnnotationPoint(moved, otherEnd, to);
    if (markup.type !== "line" || moved.type !== "line") return moved;
    const caption = keepCaptionPastEnd(markup, moved);
    return caption?.offset.x === moved.caption?.offset.x ? moved : updateAnnotation(moved, { caption });
  };
}

function bending(drag: HandleDrag): HandleEdit | null {
  const { markup, handle } = drag;
  if (markup.type !== "polyline" && markup.type !== "polygon") return null;
  const { points, type } = markup;
  const { index, position } = handle;
  // A polygon has a side from its last point back to the first; an open run has one segment less
  // than it has points.
  const count = type === "polygon" ? points.length : points.length - 1;
  const start = points[index];
  const end = points[(index + 1) % points.length];
  // A side without length has no direction, and the bulge below divides by its length.
  if (index >= count || !start || !end || pointDistance(start, end) === 0) return null;
  const bulges = bulgesOf(markup);
  // Points to the right of the way from start to end: for a side that runs to the right, that is
  // down.
  const right = perpendicular(unitVector(subtractPoints(start, end)));
  return (point) => {
    const height = dotProduct(subtractPoints(draggedPoint(drag, position, point), midpoint(start, end)), right);
    // The height of the arc over half the chord: 10 on a side of 40 gives 0.5, and 1 is a half
    // circle. Pulling to the left makes it negative.
    const bulge = clampBulge((2 * height) / pointDistance(start, end));
    // The list has an entry for each segment, with 0 for a straight one, so the other arcs are
    // kept.
    const list = Array.from({ length: count }, (_, segment) => (segment === index ? bulge : (bulges?.[segment] ?? 0)));
    const isFreed = type === "polygon" && markup.shape === "rectangle" && bulge !== 0;
    const data = { ...markup.data, [BULGE_KEY]: list };
    return updateAnnotation(markup, { data, ...(isFreed && { shape: "free" as const }) });
  };
}

function turning({ markup, start, options }: HandleDrag): HandleEdit | null {
  const frame = turnFrameOf(markup);
  if (!frame) return null;
  const centre = rectCentre(frame.box);
  const { rotationStep } = options;
  return (point, { shift }) => {
    const swept = sweptDegrees(centre, start, point);
    // Shift switches to the opposite: to steps of 45 degrees where none are set, and to free
    // turning where they are. A step of 0 counts as none.
    const step = shift ? (rotationStep ? null : SHIFT_STEP) : rotationStep;
    const inSteps = (degrees: number) => (step && step > 0 ? Math.round(degrees / step) * step : degrees);
    // Such a markup has no rotation of its own to round, so the steps count from where the drag
    // began.
    if (frame.mode === "transform") return rotateAnnotation(markup, inSteps(swept), centre);
    // Nearly level is meant to be level.
    const rotation = snapDegrees(inSteps(frame.rotation + swept));
    // The rounding was done on the final angle, so only the difference is turned: from 10 degrees,
    // sweeping 33 in steps of 20 ends at 40, a turn of 30.
    return rotateAnnotation(markup, rotation - frame.rotation, centre);
  };
}

/** Counter-clockwise, in (-180, 180]. */
function sweptDegrees(centre: Point, from: Point, to: Point): number {
  const angleOf = ({ x, y }: Point) => radToDeg(Math.atan2(y - centre.y, x - centre.x));
  // Taking the short way round matters where the angle wraps: from 170 to -170 is -340, which
  // becomes 20.
  const swept = normaliseDegrees(angleOf(to) - angleOf(from));
  return swept > 180 ? swept - 360 : swept;
}

function movingAreaCaption({ markup, start }: HandleDrag): HandleEdit | null {
  const { measure, rect } = markup;
  const anchor = areaCaptionAnchor(markup);
  if (!measure || !anchor) return null;
  const from = addPoints(anchor, measure.captionOffset ?? ORIGIN);
  return (point) => {
    // The caption's place on the page is held within the bounds first; only then is it stored as
    // an offset from the anchor.
    const place = clampPointToRect(addPoints(from, subtractPoints(point, start)), rect);
    return updateAnnotation(markup, { measure: { ...measure, captionOffset: subtractPoints(place, anchor) } });
  };
}

function movingLeader({ markup, handle, start }: HandleDrag): HandleEdit | null {
  if (markup.type !== "line" || !markup.leader) return null;
  const { leader } = markup;
  const normal = perpendicular(unitVector(subtractPoints(markup.end, markup.start)));
  const firstPosition = captionPosition(markup);
  // Kept from one call to the next, so each choice of position starts from the last one and
  // depends on the way the pointer came.
  let position = firstPosition;
  return (point) => {
    const shift = subtractPoints(point, start);
    // Only movement across the line changes the length. It has no lower limit here and can go
    // below 0.
    const length = leader.length + dotProduct(shift, normal);
    const moved = updateAnnotation(markup, { leader: { ...leader, length } });
    if (!hasCaptionLeader(moved)) return moved;
    position = pickCaptionPosition(moved, position, addPoints(handle.position, shift));
    // With the position as it was at the start, the caption keeps its own offset instead of
    // getting a computed one.
    return position === firstPosition ? moved : updateAnnotation(moved, { caption: captionAt(moved, position) });
  };
}

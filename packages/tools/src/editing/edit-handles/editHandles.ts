/*
 * Collects the handles of a markup and finds the one under a point. A markup that the user may not
 * edit gets none; any other starts with box handles if it has a box frame and with vertex handles
 * if not, and the more special kinds are added after them. Hit testing builds the same lists again
 * and searches them from the end, so what is drawn on top is also what is hit. Nothing is kept
 * between calls.
 */
import { handlePointsOf } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { midpoint, rotatePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { inflateRect, rectCentre, rectCorners, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { freeTextFrame } from "../../selection/freeTextFrame";
import { canEditMarkup, isSelectableMarkup } from "../../selection/markupSelection";
import { bulgeHandles } from "./bulgeHandles";
import { areaCaptionHandle, leaderHandle } from "./captionHandles";
import { type EditHandle, type HandleContext, type HandleSizes, handleCursor, handleSizes } from "./handleKinds";
import { boxFrameOf, isCalloutText, isPictureStamp, type MarkupFrame, pathFrameOf } from "./markupFrames";
import { ROTATE_SIZE, rotateHandle } from "./rotateHandle";
import { textHandles } from "./textHandles";

/** Screen pixels by which the corners of a small box are moved apart. */
const SHORT_SIDE_GAP = 10;
/** Screen pixels between a path and the corners that scale it. */
const PATH_FRAME_GAP = 12;
/** Degrees from level at which a box still has handles on its edges. */
const LEVEL_TOLERANCE = 5;

/** The markup's handles in drawing order: later ones lie on top. */
export function editHandles(markup: Annotation, context: HandleContext): EditHandle[] {
  if (!hasHandles(markup, context)) return [];
  const sizes = handleSizes(context);
  const frame = boxFrameOf(markup);
  // Worked out before the list, because the leader handle has to keep clear of it, but added last,
  // so that it lies on top.
  const rotate = rotateHandle(markup, context, sizes);
  const turning = rotate && { position: rotate.position, side: ROTATE_SIZE * sizes.side };
  return [
    ...(frame ? frameHandles(markup, frame, context, sizes) : vertexHandles(markup, context)),
    ...bulgeHandles(markup),
    ...pathCornerHandles(markup, context, sizes),
    ...textHandles(markup, context, sizes),
    leaderHandle(markup, context, sizes, turning),
    areaCaptionHandle(markup, context, sizes),
    rotate,
  ].filter((handle) => handle !== null);
}

/** The handle under a page point, of the selected markups on the context's page. */
export function handleAt(markups: readonly Annotation[], point: Point, context: HandleContext): EditHandle | null {
  const { side } = handleSizes(context);
  const isHit = ({ kind, position }: EditHandle) => {
    // The hit area is a square around the position, its rim included; the rotate handle's is
    // larger by `ROTATE_SIZE`.
    const half = (kind === "rotate" ? ROTATE_SIZE * side : side) / 2;
    return Math.abs(point.x - position.x) <= half && Math.abs(point.y - position.y) <= half;
  };
  // Later markups lie above earlier ones, so the search starts with the last.
  for (const markup of markups.toReversed()) {
    if (markup.page !== context.page.index) continue;
    const handle = editHandles(markup, context).findLast(isHit);
    if (handle) return handle;
  }
  return null;
}

function hasHandles(markup: Annotation, { user, admin }: HandleContext): boolean {
  // An undefined user means that nobody is told apart, and admin rights stand in for that. Null is
  // different: it is passed on as it is, together with the given `admin`.
  const rights = user === undefined ? { user: null, admin: true } : { user, admin };
  const belongsToStrikeout = markup.type === "caret" && markup.intent === "Replace";
  return isSelectableMarkup(markup) && !belongsToStrikeout && canEditMarkup(markup, rights);
}

function frameHandles(
  markup: Annotation,
  { box, rotation }: MarkupFrame,
  context: HandleContext,
  sizes: HandleSizes,
): EditHandle[] {
  const centre = rectCentre(box);
  const outline = freeTextFrame(markup, context.zoom) ?? withRoomForHandles(box, sizes);
  const corners = rectCorners(outline);
  // Edge `index` lies between corner `index` and the next one; the remainder leads from the last
  // corner back to the first.
  const edges = corners.map((corner, index) => midpoint(corner, corners[(index + 1) % 4]));
  // The outline is laid out upright and only then turned about the centre of the box, so corner
  // and edge indexes don't depend on the rotation.
  const turned = (point: Point) => rotatePoint(point, degToRad(rotation), centre);
  // The distance to the nearest multiple of 90: 92 is 2 away from 90, and 358 is 2 away from 360,
  // so both are level; 30 is not.
  const isLevel = Math.abs(rotation - Math.round(rotation / 90) * 90) <= LEVEL_TOLERANCE;
  return [
    ...resizeHandles(markup, "corner", corners.map(turned), centre, context),
    ...(isLevel && !isPictureStamp(markup) ? resizeHandles(markup, "edge", edges.map(turned), centre, context) : []),
  ];
}

function withRoomForHandles(box: Rect, { pixel, side }: HandleSizes): Rect {
  // A side needs room for two corner handles and an edge handle between them. Width and height are
  // judged separately, so a thin box grows only across its thin direction.
  const gapBeside = (extent: number) => (extent < 3 * side ? SHORT_SIDE_GAP * pixel : 0);
  return inflateRect(box, gapBeside(rectWidth(box)), gapBeside(rectHeight(box)));
}

function resizeHandles(
  { id }: Annotation,
  kind: "corner" | "edge",
  positions: readonly Point[],
  centre: Point,
  { viewRotation }: HandleContext,
): EditHandle[] {
  return positions.map((position, index) => ({
    annotationId: id,
    kind,
    index,
    position,
    cursor: handleCursor(subtractPoints(position, centre), viewRotation),
  }));
}

function vertexHandles(markup: Annotation, context: HandleContext): EditHandle[] {
  const handles = handlePointsOf(markup).map(
    (position, index): EditHandle => ({ annotationId: markup.id, kind: "vertex", index, position, cursor: "move" }),
  );
  if (markup.type !== "freetext" || !isCalloutText(markup)) return handles;
  // The last two stand on the frame. The one before them is where the leader meets the box: that follows by itself.
  const corners = boxCorners(freeTextFrame(markup, context.zoom)!, markup.rotation);
  const [upper, lower] = handles.slice(-2);
  // The spread keeps the indexes from `handlePointsOf`: with five points the result has 0, 1, 3
  // and 4, so a drag still refers to the right point.
  return [...handles.slice(0, -3), { ...upper, position: corners[3] }, { ...lower, position: corners[1] }];
}

function pathCornerHandles(markup: Annotation, context: HandleContext, { pixel }: HandleSizes): EditHandle[] {
  const frame = pathFrameOf(markup);
  // Paths that have no frame, such as a level polyline, get no corners.
  if (!frame) return [];
  const corners = rectCorners(inflateRect(frame.box, PATH_FRAME_GAP * pixel));
  return resizeHandles(markup, "corner", corners, rectCentre(frame.box), context);
}

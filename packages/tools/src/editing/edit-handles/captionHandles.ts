/*
 * Places the handle that pulls a line's dimension leader and the one that drags the caption of a
 * measured area. Both first ask the view, through callbacks in the context, for the outline of the
 * caption as drawn, and use it only if it is a proper ring. A line falls back on computed corners,
 * while an area's handle then simply stays at the caption's own place. With an outline known, the
 * handle is shifted so that it doesn't cover the text. Anchors of polygon areas are remembered for
 * each markup object.
 */
import {
  captionCorners,
  captionPoint,
  captionPointClear,
  captionPosition,
  hasCaptionLeader,
} from "@quorvel/annotations/drawing/captions/captionPosition";
import { measureLabelGeometry } from "@quorvel/annotations/drawing/captions/labelGeometry";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { lineLeaderGeometry } from "@quorvel/annotations/geometry/bounds/leaders";
import { regionLabelPoint } from "@quorvel/annotations/measuring/labels/placement/regions";
import type { Annotation, LineMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import {
  addPoints,
  dotProduct,
  midpoint,
  ORIGIN,
  perpendicular,
  pointDistance,
  rotatePoint,
  scalePoint,
  subtractPoints,
  unitVector,
} from "@quorvel/core/geometry/point";
import { pointInPolygon } from "@quorvel/core/geometry/polygon";
import { rectCentre, rectCorners, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { answerOf } from "../answerOf";
import { type EditHandle, type HandleContext, type HandleSizes, handleCursor } from "./handleKinds";

/** Screen pixels between a handle and the caption of a line, or of an area. */
export const LINE_CAPTION_GAP = 3;
const AREA_CAPTION_GAP = 2;

/** The outline of the caption that a line shows; null when it shows none. */
export function lineCaptionOf(markup: Annotation, { drawnCaption, zoom }: HandleContext): readonly Point[] | null {
  if (markup.type !== "line") return null;
  // A callback that throws counts as one that gave no outline, so the computed corners step in and
  // the handle still appears.
  return usableRing(answerOf(() => drawnCaption?.(markup, zoom))) ?? captionCorners(markup);
}

/**
 * One NaN coordinate would turn the minima and maxima in `pastRing` into NaN, every comparison
 * there would fail, and the handle would stay on the caption.
 */
function usableRing(ring: readonly Point[] | null | undefined): readonly Point[] | null {
  return ring && ring.length >= 3 && ring.every(({ x, y }) => Number.isFinite(x) && Number.isFinite(y)) ? ring : null;
}

/** Moves a place that comes too near to a ring of points outwards, past the ring's far side. */
export function pastRing(place: Point, ring: readonly Point[], out: Point, room: number): Point {
  // `out` must have length 1, since the dot products are read as distances from `place`. With
  // `place` at (0, 0), `out` (0, 1), room 3 and a ring over x -20 to 20 and y -5 to 10, both
  // ranges come near, and the place moves to y = 10 + 3 = 13.
  const aside = perpendicular(out);
  const along = ring.map((point) => dotProduct(subtractPoints(point, place), out));
  const across = ring.map((point) => dotProduct(subtractPoints(point, place), aside));
  // The place itself is at distance 0, so this asks whether 0 lies within the ring's range widened
  // by `room`. Exactly `room` away is far enough.
  const comesNear = (distances: readonly number[]) => Math.min(...distances) < room && Math.max(...distances) > -room;
  return comesNear(along) && comesNear(across) ? addPoints(place, scalePoint(out, Math.max(...along) + room)) : place;
}

/** Moves a dimension line nearer to what it measures or away from it. */
export function leaderHandle(
  markup: Annotation,
  context: HandleContext,
  sizes: HandleSizes,
  rotate: { readonly position: Point; readonly side: number } | null,
): EditHandle | null {
  if (markup.type !== "line" || !markup.leader || markup.leader.length === 0) return null;
  const { from, to } = lineLeaderGeometry(markup);
  // Only the axis of this normal matters: `handleCursor` gives opposite directions the same
  // cursor.
  const normal = perpendicular(unitVector(subtractPoints(markup.end, markup.start)));
  return {
    annotationId: markup.id,
    kind: "leader",
    index: 0,
    position: hasCaptionLeader(markup) ? placeByCaption(markup, context, sizes, rotate) : midpoint(from, to),
    cursor: handleCursor(normal, context.viewRotation),
  };
}

function placeByCaption(
  line: LineMarkup,
  context: HandleContext,
  { pixel, side }: HandleSizes,
  rotate: { readonly position: Point; readonly side: number } | null,
): Point {
  const caption = lineCaptionOf(line, context);
  // Half a handle plus the gap, because places are centres of handles.
  const room = side / 2 + LINE_CAPTION_GAP * pixel;
  const position = captionPosition(line);
  if (position === "centre") {
    const place = captionPoint(line, position);
    const { from } = lineLeaderGeometry(line);
    return caption ? pastRing(place, caption, unitVector(subtractPoints(from, line.start)), room) : place;
  }
  // A square of the other handle's size with half a handle of room around it: centres outside that
  // keep the two squares from overlapping.
  const squareZone = (centre: Point, size: number) => ({
    ring: rectCorners(rectAbout(centre, size, size)),
    room: side / 2,
  });
  const zones = [
    squareZone(line.start, side),
    squareZone(line.end, side),
    ...(rotate ? [squareZone(rotate.position, rotate.side)] : []),
    ...(caption ? [{ ring: caption, room }] : []),
  ];
  return captionPointClear(line, position, zones, side / 2);
}

/** The places of area captions: to find one among holes takes a millisecond, and handles are asked for at every move. */
const captionAnchors = new WeakMap<Annotation, Point | null>();

/** Where the caption of a measured area is drawn while it isn't moved. */
export function areaCaptionAnchor(markup: Annotation): Point | null {
  if (markup.type === "circle") return rectCentre(markup.box);
  if (markup.type !== "polygon") return null;
  const known = captionAnchors.get(markup);
  // Null is a remembered answer too, for a polygon without a region label; only undefined means
  // not yet computed. The key is the object, so a changed markup has to be a new object to get a
  // new anchor.
  if (known !== undefined) return known;
  const geometry = measureLabelGeometry(markup, 1);
  const anchor = geometry?.kind === "region" ? regionLabelPoint(geometry.points, geometry.holes) : null;
  captionAnchors.set(markup, anchor);
  return anchor;
}

/** Moves the caption of a measured area. */
export function areaCaptionHandle(
  markup: Annotation,
  context: HandleContext,
  { pixel, side }: HandleSizes,
): EditHandle | null {
  const { id, measure } = markup;
  // Only an explicit false hides the caption; a measure that leaves `showCaption` unset has the
  // handle.
  const anchor = measure && measure.showCaption !== false ? areaCaptionAnchor(markup) : null;
  if (!anchor) return null;
  const place = addPoints(anchor, measure?.captionOffset ?? ORIGIN);
  const caption = usableRing(answerOf(() => context.drawnAreaCaption?.(markup, context.zoom)));
  const isCovered = caption !== null && pointInPolygon(place, caption);
  const position = isCovered ? besideCaption(markup, place, caption, side / 2 + AREA_CAPTION_GAP * pixel) : place;
  return { annotationId: id, kind: "caption", index: 0, position, cursor: "move" };
}

/**
 * For a label over x 130 to 190 and y 140 to 160 with room 7, the candidates are (197, 150), (123,
 * 150), (160, 167) and (160, 133). From a place at (150, 150) the last two are equally near, and
 * the stable sort keeps the earlier one, (160, 167).
 */
function besideCaption(markup: Annotation, place: Point, caption: readonly Point[], room: number): Point {
  const bounds = rectFromPoints(caption);
  const { x, y } = rectCentre(bounds);
  const [besideX, besideY] = [rectWidth(bounds) / 2 + room, rectHeight(bounds) / 2 + room];
  const free = [
    { x: x + besideX, y },
    { x: x - besideX, y },
    { x, y: y + besideY },
    { x, y: y - besideY },
  ].filter((candidate) => isInside(markup, candidate));
  // If no candidate lies inside the area, the handle stays on the caption.
  const [nearest = place] = free.toSorted((a, b) => pointDistance(a, place) - pointDistance(b, place));
  return nearest;
}

function isInside(markup: Annotation, point: Point): boolean {
  if (markup.type === "polygon") return pointInPolygon(point, markup.points);
  if (markup.type !== "circle") return false;
  const { box, rotation } = markup;
  const centre = rectCentre(box);
  // Turning the point back by the circle's rotation lets the test below use the upright ellipse.
  // In a box 200 wide and 100 high, the offset (60, 40) gives 0.36 + 0.64 = 1, which still counts
  // as inside.
  const { x, y } = subtractPoints(rotatePoint(point, -degToRad(rotation), centre), centre);
  return ((2 * x) / rectWidth(box)) ** 2 + ((2 * y) / rectHeight(box)) ** 2 <= 1;
}

import { DEFAULT_DASHES } from "@quorvel/annotations/drawing/borderStyles";
import { markerPixels } from "@quorvel/annotations/drawing/count-markers/countMarkerDrawing";
import type { PathItem, StrokeStyle } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { pathItem } from "@quorvel/annotations/drawing/drawing-lists/shapes";
import { ICON_SIZE } from "@quorvel/annotations/drawing/text-and-legends/textNote";
import { isCloudy, shownBounds } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { ellipsePath } from "@quorvel/annotations/geometry/paths/arcPaths";
import { bulgedPolylinePath } from "@quorvel/annotations/geometry/paths/bulges";
import { dashPath } from "@quorvel/annotations/geometry/paths/dashes";
import { lineTo, moveTo, pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import { countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import type { Annotation, NoteMarkup } from "@quorvel/annotations/model/markupRecord";
import { BLACK, RED, WHITE, withAlpha } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { turnPoint } from "@quorvel/core/geometry/page";
import { addPoints } from "@quorvel/core/geometry/point";
import { inflateRect, rectCorners } from "@quorvel/core/geometry/rect";
import { freeTextFrameQuad, HANDLE_PIXELS } from "../selection/freeTextFrame";
import { type HitView, noteSquare } from "../selection/hitShapes";
import type { AreaMode } from "../selection/markupHitTest";
import { draftCloudPath } from "./draftCloudPath";
import type { EditHandle } from "./edit-handles/handleKinds";

const HANDLE_BLUE: Colour = Object.freeze({ r: 0, g: 120, b: 215, a: 1 });
const SNAP_ORANGE: Colour = Object.freeze({ r: 255, g: 140, b: 0, a: 1 });
const WINDOW_BLUE: Colour = Object.freeze({ r: 0, g: 100, b: 220, a: 1 });
const CROSSING_GREEN: Colour = Object.freeze({ r: 0, g: 150, b: 60, a: 1 });

const CLOUD_GAP = 4;
/** Screen pixels between a count marker and its outline. */
const SYMBOL_GAP = 4;
const SNAP_SIZE = 18;
/** The height of an equilateral triangle's corners beside its centre, for a circumradius of 1. */
const TRIANGLE_SIDE = 0.866;

/** Widths and dashes are given in screen pixels. */
function strokeOf(
  colour: Colour,
  widthPixels: number,
  unitsPerPixel: number,
  dashes: readonly number[] | null = null,
): StrokeStyle {
  return {
    colour,
    width: widthPixels * unitsPerPixel,
    dashes: dashes?.map((length) => length * unitsPerPixel) ?? null,
    cap: "butt",
    join: "miter",
  };
}

function overlayItem(path: readonly PathOp[], stroke: StrokeStyle, fill: Colour | null = null): PathItem {
  return { kind: "path", path, fill, fillRule: "nonzero", stroke, opacity: 1, blend: "normal" };
}

function squarePath({ x, y }: Point, half: number): PathOp[] {
  return pathFromPoints(rectCorners({ x1: x - half, y1: y - half, x2: x + half, y2: y + half }), true);
}

function circlePath(centre: Point, radius: number): PathOp[] {
  return ellipsePath(centre, radius, radius, 0);
}

/** The outline of a selected markup; one that may not be edited has a red one. */
export function selectionOutline(markup: Annotation, view: HitView, editable = true): PathItem {
  const { unitsPerPixel } = view;
  const gap = isCloudy(markup) ? CLOUD_GAP * unitsPerPixel : 0;
  const corners =
    markup.type === "text"
      ? noteOutline(markup, view)
      : (freeTextFrameQuad(markup, 1 / unitsPerPixel) ?? rectCorners(inflateRect(markup.rect, gap)));
  const stroke = editable ? strokeOf(HANDLE_BLUE, 1, unitsPerPixel, [4, 2]) : strokeOf(RED, 1, unitsPerPixel);
  return overlayItem(pathFromPoints(corners, true), stroke);
}

/** Round what is drawn of a note: that has its size on the screen. */
function noteOutline(note: NoteMarkup, view: HitView): readonly Point[] {
  const symbol = isCountMarker(note) ? markerPixels(countStyleOf(note), view.unitsPerPixel) + 2 * SYMBOL_GAP : null;
  return noteSquare(note, view, symbol ?? ICON_SIZE);
}

/** The outlines of so many markups that dashes and handles would only slow them down, in one path. */
export function joinedOutlines(
  markups: readonly Annotation[],
  { unitsPerPixel, userUnit }: { readonly unitsPerPixel: number; readonly userUnit?: number },
  editable: boolean,
): PathItem {
  // Drawn round to the first corner: canvases take ever longer to close one more of thousands of figures.
  const path = markups.flatMap((markup): PathOp[] => {
    const { x1, y1, x2, y2 } = shownBounds(markup, userUnit);
    return [
      { op: "M", x: x1, y: y1 },
      { op: "L", x: x2, y: y1 },
      { op: "L", x: x2, y: y2 },
      { op: "L", x: x1, y: y2 },
      { op: "L", x: x1, y: y1 },
    ];
  });
  return overlayItem(path, strokeOf(withAlpha(editable ? HANDLE_BLUE : RED, 0.5), 1, unitsPerPixel));
}

export function frameItem(rect: Rect, unitsPerPixel: number): PathItem {
  return overlayItem(pathFromPoints(rectCorners(rect), true), strokeOf(HANDLE_BLUE, 1, unitsPerPixel, [4, 2]));
}

export function handleItems(handles: readonly EditHandle[], unitsPerPixel: number): PathItem[] {
  const half = (HANDLE_PIXELS / 2) * unitsPerPixel;
  const outline = strokeOf(HANDLE_BLUE, 1, unitsPerPixel);
  return handles.flatMap(({ kind, position, bar }) => {
    const isRound = bar !== undefined || kind === "rotate" || kind === "bulge";
    const grip = overlayItem(isRound ? circlePath(position, half) : squarePath(position, half), outline, WHITE);
    return bar ? [overlayItem(pathFromPoints(bar, false), strokeOf(HANDLE_BLUE, 2, unitsPerPixel)), grip] : [grip];
  });
}

/** Shows by its form what the pointer has snapped to, on a page that is shown turned like that. */
export function snapIndicator(
  { kind, point }: { readonly kind: string; readonly point: Point },
  unitsPerPixel: number,
  turn: PageRotation = 0,
): PathItem {
  const half = (SNAP_SIZE * unitsPerPixel) / 2;
  return overlayItem(snapPath(kind, point, half, turn), strokeOf(SNAP_ORANGE, 2, unitsPerPixel));
}

function snapPath(kind: string, point: Point, half: number, turn: PageRotation): PathOp[] {
  const { x, y } = point;
  switch (kind) {
    case "online":
      return circlePath(point, half);
    case "midpoint": {
      const side = TRIANGLE_SIDE * half;
      const corners = [
        { x: 0, y: half },
        { x: -side, y: -half / 2 },
        { x: side, y: -half / 2 },
      ];
      return pathFromPoints(
        corners.map((corner) => addPoints(point, turnPoint(corner, turn))),
        true,
      );
    }
    case "intersection":
      return [
        moveTo({ x: x - half, y: y - half }),
        lineTo({ x: x + half, y: y + half }),
        moveTo({ x: x - half, y: y + half }),
        lineTo({ x: x + half, y: y - half }),
      ];
    default:
      return squarePath(point, half);
  }
}

/** The select tool's drag rectangle. */
export function areaSelectionItems(rect: Rect, mode: AreaMode, unitsPerPixel: number): PathItem[] {
  const colour = mode === "window" ? WINDOW_BLUE : CROSSING_GREEN;
  const stroke = strokeOf(colour, 1, unitsPerPixel, mode === "window" ? null : [4, 3]);
  return [overlayItem(pathFromPoints(rectCorners(rect), true), stroke, withAlpha(colour, 0.08))];
}

/** Marks the first vertex of a path; `near` when the pointer is close enough to close it. */
export function closeMarker(point: Point, unitsPerPixel: number, sizePixels: number, near: boolean): PathItem {
  const stroke = strokeOf(near ? HANDLE_BLUE : BLACK, 1, unitsPerPixel, [3, 3]);
  const fill = near ? withAlpha(HANDLE_BLUE, 0.15) : null;
  return overlayItem(squarePath(point, (sizePixels * unitsPerPixel) / 2), stroke, fill);
}

export interface DraftStrokeStyle {
  readonly colour: Colour;
  /** Page units. */
  readonly width: number;
  readonly opacity: number;
}

/** The stroke of a path that is being drawn, in the draft's style when there is one; null for fewer than two points. */
export function draftStroke(
  points: readonly Point[],
  markup: Annotation | null,
  fallback: DraftStrokeStyle,
  unitsPerPixel: number,
  bulges?: readonly number[] | null,
): PathItem | null {
  if (points.length < 2) return null;
  const { colour, opacity } = markup ?? fallback;
  const width = markup ? markup.strokeWidth : fallback.width;
  const stroke: StrokeStyle = {
    colour,
    width: width > 0 ? width : unitsPerPixel,
    dashes: null,
    cap: "butt",
    join: "miter",
  };
  const { style, dashes, cloudIntensity } = markup?.border ?? { style: "solid" };
  if (style === "cloudy") {
    const hasRandomArcs = markup?.type === "polygon" && markup.cloudArcs === "random";
    const cloud = draftCloudPath(points, cloudIntensity, {
      closed: false,
      ...(hasRandomArcs && { randomSeed: markup.id }),
    });
    // Dashes follow the bumps, so they are cut into the path.
    const path = dashes?.length ? dashPath(cloud, dashes) : cloud;
    return pathItem({ opacity }, path, null, { ...stroke, join: "round" });
  }
  const path = bulgedPolylinePath(points, bulges?.some((bulge) => bulge !== 0) ? bulges : null);
  const drawnDashes = style === "dashed" ? (dashes?.length ? dashes : DEFAULT_DASHES) : null;
  return pathItem({ opacity }, path, null, { ...stroke, dashes: drawnDashes });
}

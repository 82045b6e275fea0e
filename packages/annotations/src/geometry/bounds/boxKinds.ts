import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { clamp, degToRad, normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { midpoint, pointDistance, rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type {
  Annotation,
  CircleMarkup,
  FreeTextMarkup,
  MarkupType,
  NoteMarkup,
  SquareMarkup,
} from "../../model/markupRecord";
import { boxCorners } from "../paths/clouds";

const NOTE_SIZE = 24;
const MIN_COUNT_SIZE = 2;
const MAX_COUNT_SIZE = 200;
const CIRCLE_POINTS = 32;

/** The rectangle of this size about a centre. */
export function rectAbout({ x, y }: Point, width: number, height: number): Rect {
  return { x1: x - width / 2, y1: y - height / 2, x2: x + width / 2, y2: y + height / 2 };
}

/** Into [0, 360), rounded so that turning back and forth leaves no dust. */
export function normaliseTurn(degrees: number): number {
  return normaliseDegrees(roundTo(normaliseDegrees(degrees), 9));
}

/** True for markups whose rect is their turned box and nothing else. */
export function isBoxKind(markup: Annotation): markup is SquareMarkup | CircleMarkup | FreeTextMarkup {
  return markup.type === "square" || markup.type === "circle" || (markup.type === "freetext" && !markup.callout);
}

/** Other kinds ignore a cloudy border. */
export function canBeCloudy(type: MarkupType): boolean {
  return type === "square" || type === "circle" || type === "polygon" || type === "freetext";
}

export function isCloudy({ type, border }: Annotation): boolean {
  return border.style === "cloudy" && canBeCloudy(type);
}

/** Four points whose edges run level and upright by turns. */
export function isAxisAlignedRectangle(points: readonly Point[]): boolean {
  if (points.length !== 4) return false;
  const runsAlong = (axis: "x" | "y", index: number) =>
    Math.abs(points[index][axis] - points[(index + 1) % 4][axis]) <= 1e-6;
  const alternates = (first: "x" | "y", second: "x" | "y") =>
    runsAlong(first, 0) && runsAlong(second, 1) && runsAlong(first, 2) && runsAlong(second, 3);
  return alternates("y", "x") || alternates("x", "y");
}

/** The bounds of the ellipse inscribed in a turned box. */
export function ellipseBounds(box: Rect, rotation: number): Rect {
  const cos = Math.cos(degToRad(rotation));
  const sin = Math.sin(degToRad(rotation));
  const width = rectWidth(box);
  const height = rectHeight(box);
  return rectAbout(rectCentre(box), Math.hypot(width * cos, height * sin), Math.hypot(width * sin, height * cos));
}

/** Points at equal angles on the ellipse inscribed in the box, which is turned by `rotation` degrees. */
export function ellipsePoints(box: Rect, count = CIRCLE_POINTS, rotation = 0): Point[] {
  const centre = rectCentre(box);
  return Array.from({ length: count }, (_, i) => {
    const angle = (2 * Math.PI * i) / count;
    const level = {
      x: centre.x + (rectWidth(box) / 2) * Math.cos(angle),
      y: centre.y + (rectHeight(box) / 2) * Math.sin(angle),
    };
    return rotation === 0 ? level : rotatePoint(level, degToRad(rotation), centre);
  });
}

/** Null for a size that is no finite number. */
export function countMarkerSize(size: unknown): number | null {
  return typeof size === "number" && Number.isFinite(size) ? clamp(size, MIN_COUNT_SIZE, MAX_COUNT_SIZE) : null;
}

export function noteRect({ position, count }: NoteMarkup, userUnit = 1): Rect {
  const size = countMarkerSize(count?.size);
  if (size !== null) return rectAbout(position, size, size);
  const side = NOTE_SIZE / userUnit;
  return { x1: position.x, y1: position.y - side, x2: position.x + side, y2: position.y };
}

/** Where a markup stands, for whoever asks in which room it is. The box of a note hangs beside the point that it marks. */
export function standingPoint(markup: Annotation): Point {
  return markup.type === "text" ? markup.position : rectCentre(markup.rect);
}

/**
 * The bounds of a markup, with those of a count marker about its symbol. Records don't know the user unit of their page, on
 * which the icons of notes are as large as on any other.
 */
export function shownBounds(markup: Annotation, userUnit = 1): Rect {
  if (markup.type !== "text") return markup.rect;
  const rect = noteRect(markup, userUnit);
  return markup.count ? rectAbout(markup.position, rectWidth(rect), rectHeight(rect)) : rect;
}

export function edgeMidpoints(box: Rect, rotation: number): Point[] {
  const corners = boxCorners(box, rotation);
  return corners.map((corner, index) => midpoint(corner, corners[(index + 1) % 4]));
}

export function nearestEdgeMidpoint(box: Rect, rotation: number, point: Point): Point {
  return edgeMidpoints(box, rotation).reduce((nearest, candidate) =>
    pointDistance(candidate, point) < pointDistance(nearest, point) ? candidate : nearest,
  );
}

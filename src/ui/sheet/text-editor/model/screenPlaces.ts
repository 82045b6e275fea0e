/*
 * Carries places on a page over to places in the browser's window, for the text editor and what
 * has to keep clear of it. Boxes and leader lines are worked out in page units, turned there where
 * needed, and then put on the screen point by point through the engine in front. A place that
 * can't be found comes back as null or is left out of a list. Nothing is stored between calls, so
 * a result holds only until the view scrolls, zooms or turns; the two comparisons tell callers
 * whether anything moved.
 */
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { liveTextBoxFor } from "@app/state/textEditing";
import { lineEndingPath } from "@quorvel/annotations/geometry/paths/lineEndings";
import type { PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import type { Annotation, FreeTextMarkup } from "@quorvel/annotations/model/markupRecord";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { pointDistance, rotatePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";

/**
 * From page units to window pixels; null when the engine has no place for the point.
 */
type ToScreen = (point: Point) => Point | null;

/** A box that stands askew: its top left corner, its sides, and the turn about that corner in degrees. */
export interface TurnedFrame {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly angle: number;
}

/** Where a text box stands in the browser's window. */
export interface EditorGeometry {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  /** Screen pixels of one page unit. */
  readonly zoom: number;
  /** Null while it stands upright. */
  readonly turn: TurnedFrame | null;
}

/**
 * In degrees. A frame's angle is computed from screen points, so an upright box may come out a
 * hair off zero and has to count as upright still.
 */
const LEAST_TURN = 0.01;

function toScreenOn(page: number): ToScreen {
  return ({ x, y }) => engineInFront().pdfToClient(page, x, y);
}

/** Null while its page isn't laid out. */
export function editorGeometry({ page, box, rotation }: FreeTextMarkup): EditorGeometry | null {
  const toScreen = toScreenOn(page);
  // Whole turns drop out and the sign stays: 360 gives 0, -450 gives -90. A rotation that is no
  // finite number counts as upright.
  const angle = Number.isFinite(rotation) ? rotation % 360 : 0;
  const frame = turnedFrame(box, angle, toScreen);
  if (!frame) return null;
  const width = box.x2 - box.x1;
  // Measured from the unturned corner along the page's x axis. As a distance it is the same
  // however the view is turned.
  const unit = pageUnit(toScreen, { x: box.x1, y: box.y2 });
  // The view may be turned, too.
  const isAskew = angle !== 0 || Math.abs(frame.angle) > LEAST_TURN;
  const { left, top, height } = frame;
  return { left, top, width: frame.width, height, zoom: unit ?? frame.width / width, turn: isAskew ? frame : null };
}

/** The length of one page unit on the screen. */
function pageUnit(toScreen: ToScreen, { x, y }: Point): number | null {
  // The points lie 100 units apart so that an error in either weighs a hundredth: 150 pixels
  // between them make 1.5 to the unit.
  const [from, to] = [toScreen({ x, y }), toScreen({ x: x + 100, y })];
  const length = from && to ? pointDistance(from, to) / 100 : 0;
  return length > 0 && Number.isFinite(length) ? length : null;
}

function turnedFrame(box: Rect, rotation: number, toScreen: ToScreen): TurnedFrame | null {
  // The turn is made on the page, about the box's centre, before the point goes to the screen.
  // That way the view's own turn is added by the engine.
  const corner = (x: number, y: number) => toScreen(rotatePoint({ x, y }, degToRad(rotation), rectCentre(box)));
  // The page's y axis runs upwards, so y2 is the top edge. Three corners are enough: the top edge
  // gives width and angle, the left edge the height.
  const [topLeft, topRight, bottomLeft] = [corner(box.x1, box.y2), corner(box.x2, box.y2), corner(box.x1, box.y1)];
  if (!topLeft || !topRight || !bottomLeft) return null;
  // With a top edge from (100, 100) to (100, 300) this is (0, 200), and the angle comes to 90
  // degrees.
  const along = subtractPoints(topRight, topLeft);
  return {
    left: topLeft.x,
    top: topLeft.y,
    width: pointDistance(topLeft, topRight),
    height: pointDistance(topLeft, bottomLeft),
    angle: (Math.atan2(along.y, along.x) * 180) / Math.PI,
  };
}

export function isSameGeometry(a: EditorGeometry | null, b: EditorGeometry | null): boolean {
  // Works because both sides are plain data with their keys in the same order. NaN is written as
  // null, so it equals itself here, which it wouldn't with ===.
  return JSON.stringify(a) === JSON.stringify(b);
}

function clientRect({ page, rect }: Annotation): ClientRect | null {
  const { x1, y1, x2, y2 } = rect;
  return engineInFront().pdfSpanClientRect(page, { x: x1, y: y1 }, { x: x2, y: y2 });
}

/** The markups on the same page that are drawn there, without those of the markup's own group. */
export function otherMarkupRects(id: string): ClientRect[] {
  const adapter = engineInFront();
  const store = adapter.annotationStore();
  const markup = store?.get(id);
  if (!store || !markup) return [];
  const root = adapter.groupRootId(id);
  return store.onPage(markup.page).flatMap((other) => {
    // Own are the markup itself, the root of its group and whatever shares that root.
    const isOwn = other.id === id || other.id === root || adapter.groupRootId(other.id) === root;
    const rect = !isOwn && adapter.drawnOnSheet(other.id) ? clientRect(other) : null;
    return rect ?? [];
  });
}

export interface ScreenSegment {
  readonly start: Point;
  readonly end: Point;
}

export interface Leader {
  readonly segments: readonly ScreenSegment[];
  /** In screen pixels. */
  readonly width: number;
}

const NO_LEADER: Leader = { segments: [], width: 1 };
/**
 * Bounds the number of segments; points after the eighth are not followed.
 */
const MAX_LEADER_POINTS = 8;

/** The line from a callout's box to what it is about, with the arrow at its end. */
export function leaderSegments(id: string): Leader {
  const markup = storeInFront()?.get(id);
  if (markup?.type !== "freetext") return NO_LEADER;
  // The box as it is while being typed in goes before the stored one, so the line keeps up with
  // it.
  const callout = liveTextBoxFor(markup)?.callout ?? markup.callout;
  const points = callout?.points.slice(0, MAX_LEADER_POINTS) ?? [];
  // Points run from the tip towards the box; with fewer than two there is no line.
  const [tip, knee] = points;
  if (!callout || !tip || !knee) return NO_LEADER;
  const toScreen = toScreenOn(markup.page);
  // Tip minus knee points outwards, which makes the ending look away from the box.
  const path = lineEndingPath(callout.ending, tip, subtractPoints(tip, knee), markup.strokeWidth).path;
  // From three points on, the knee is listed once more as a segment without length, so users of
  // the list must cope with equal ends.
  const segments = [
    ...joined(points),
    ...(points.length > 2 ? [{ start: knee, end: knee }] : []),
    ...outlineSegments(path),
  ].flatMap(({ start, end }) => {
    const [from, to] = [toScreen(start), toScreen(end)];
    return from && to ? [{ start: from, end: to }] : [];
  });
  // NaN stands for an unknown unit and leads to a width of 1. Thin lines are raised to 1 too: 0.5
  // units at 1.5 pixels are 0.75.
  const width = markup.strokeWidth * (pageUnit(toScreen, tip) ?? Number.NaN);
  return { segments, width: Number.isFinite(width) ? Math.max(1, width) : 1 };
}

function joined(points: readonly Point[]): ScreenSegment[] {
  return points.slice(1).map((end, index) => ({ start: points[index]!, end }));
}

/** Curves by their control points, between which they stay. */
function outlineSegments(path: readonly PathOp[]): ScreenSegment[] {
  const segments: ScreenSegment[] = [];
  let first: Point | null = null;
  let last: Point | null = null;
  // The first point of a path only sets the start; no segment comes of it.
  const lineTo = (end: Point) => {
    if (last) segments.push({ start: last, end });
    last = end;
  };
  for (const step of path) {
    if (step.op === "Z") {
      if (first) lineTo(first);
    } else if (step.op === "M") {
      first = last = { x: step.x, y: step.y };
    } else {
      if (step.op === "C") {
        lineTo({ x: step.x1, y: step.y1 });
        lineTo({ x: step.x2, y: step.y2 });
      }
      lineTo({ x: step.x, y: step.y });
    }
  }
  return segments;
}

/** True, too, when nobody can tell. */
export function frameCentreOnMarkup(id: string, frame: ClientRect): boolean {
  const markup = storeInFront()?.get(id);
  const rect = markup && clientRect(markup);
  // Covers a missing store, a deleted markup and one without a rectangle on the screen.
  if (!rect) return true;
  const [x, y] = [frame.x + frame.width / 2, frame.y + frame.height / 2];
  return x >= rect.x && x <= rect.x + rect.width && y >= rect.y && y <= rect.y + rect.height;
}

export function screenRect(element: Element): ClientRect {
  // A DOMRect keeps these values on its prototype, where spreading would miss them; the copy is a
  // plain object.
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
}

const SAME_PLACE = 0.5;

export function isSameRect(a: ClientRect | null, b: ClientRect | null): boolean {
  if (!a || !b) return a === b;
  // 10 and 10.4 are the same place, 10 and 10.5 are not.
  return (["x", "y", "width", "height"] as const).every((side) => Math.abs(a[side] - b[side]) < SAME_PLACE);
}

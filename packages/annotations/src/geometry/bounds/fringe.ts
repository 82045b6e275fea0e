import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad, snapDegrees } from "@quorvel/core/geometry/numbers";
import { pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment } from "@quorvel/core/geometry/polygon";
import { rectCentre, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import type { Annotation, MarkupType } from "../../model/markupRecord";
import { boxCorners } from "../paths/clouds";
import { edgeMidpoints, ellipseBounds, isBoxKind, rectAbout } from "./boxKinds";

/** The margins between a markup's rect and the box drawn in it, half the stroke included; top is at the larger y. */
export interface Fringe {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Some programs write the top and bottom margins exchanged. */
export type FringeOrder = "pdf" | "swapped";

export type BoxedMarkup = Annotation & { readonly box: Rect; readonly rotation: number };

/** Close to 45 degrees a turned box can't be told from its bounds. */
const LEAST_DETERMINANT = 0.001;

/** The box that has these bounds when it is turned by `rotation` about its centre; null when none is determined. */
export function unturnedBoxOf(rect: Rect, rotation: number, ellipse: boolean): Rect | null {
  const width = rectWidth(rect);
  const height = rectHeight(rect);
  const centre = rectCentre(rect);
  const snapped = snapDegrees(rotation);
  if (snapped % 180 === 0) return rect;
  if (snapped % 90 === 0) return rectAbout(centre, height, width);

  const cos = Math.abs(Math.cos(degToRad(rotation)));
  const sin = Math.abs(Math.sin(degToRad(rotation)));
  const determinant = cos ** 2 - sin ** 2;
  if (Math.abs(determinant) <= LEAST_DETERMINANT) return null;
  const [unturnedWidth, unturnedHeight] = ellipse
    ? [
        Math.sqrt((width ** 2 * cos ** 2 - height ** 2 * sin ** 2) / determinant),
        Math.sqrt((height ** 2 * cos ** 2 - width ** 2 * sin ** 2) / determinant),
      ]
    : [(width * cos - height * sin) / determinant, (height * cos - width * sin) / determinant];
  return unturnedWidth > 0 && unturnedHeight > 0 ? rectAbout(centre, unturnedWidth, unturnedHeight) : null;
}

function halfStroke(strokeWidth: number): number {
  return strokeWidth > 0 ? strokeWidth / 2 : 0;
}

export function fringeOf(markup: BoxedMarkup, rect: Rect): Fringe {
  const half = halfStroke(markup.strokeWidth);
  const turned = isBoxKind(markup) && snapDegrees(markup.rotation) !== 0;
  const unturned = turned ? unturnedBoxOf(rect, markup.rotation, markup.type === "circle") : null;
  const frame = unturned ?? rect;
  const drawn = unturned ? markup.box : turnedBounds(markup);
  return {
    left: drawn.x1 - half - frame.x1,
    top: frame.y2 - (drawn.y2 + half),
    right: frame.x2 - (drawn.x2 + half),
    bottom: drawn.y1 - half - frame.y1,
  };
}

function turnedBounds({ type, box, rotation }: BoxedMarkup): Rect {
  return type === "circle" ? ellipseBounds(box, rotation) : rectFromPoints(boxCorners(box, rotation));
}

export function swapFringe({ left, top, right, bottom }: Fringe): Fringe {
  return { left, top: bottom, right, bottom: top };
}

export function swappedFringeOf(markup: BoxedMarkup, rect: Rect): Fringe {
  return swapFringe(fringeOf(markup, rect));
}

/** The drawn box of a markup that is known by its rect and fringe: the reverse of `fringeOf`. */
export function boxFromFringe(
  type: MarkupType,
  rect: Rect,
  fringe: Fringe | null,
  strokeWidth: number,
  rotation: number,
  hasCallout: boolean,
): Rect {
  const shrink = (frame: Rect) => shrinkRect(frame, fringe ?? NO_FRINGE, halfStroke(strokeWidth)) ?? frame;
  const ellipse = type === "circle";
  const boxKind = type === "square" || type === "circle" || (type === "freetext" && !hasCallout);
  if (boxKind) {
    const frame = unturnedBoxOf(rect, rotation, ellipse);
    if (frame) return shrink(frame);
  }
  const shrunk = shrink(rect);
  return unturnedBoxOf(shrunk, rotation, ellipse) ?? fittedSquare(shrunk, rotation);
}

const NO_FRINGE: Fringe = { left: 0, top: 0, right: 0, bottom: 0 };

function shrinkRect(rect: Rect, { left, top, right, bottom }: Fringe, half: number): Rect | null {
  const x1 = rect.x1 + left + half;
  const y1 = rect.y1 + bottom + half;
  const x2 = rect.x2 - right - half;
  const y2 = rect.y2 - top - half;
  return x1 <= x2 && y1 <= y2 ? { x1, y1, x2, y2 } : null;
}

function fittedSquare(rect: Rect, rotation: number): Rect {
  const turn = degToRad(rotation);
  const side = Math.min(rectWidth(rect), rectHeight(rect)) / (Math.abs(Math.cos(turn)) + Math.abs(Math.sin(turn)));
  return rectAbout(rectCentre(rect), side, side);
}

export interface WrittenFringe {
  readonly fringe: Fringe | null;
  /** The program that wrote it is known to exchange top and bottom. */
  readonly swappedWriter: boolean;
  readonly rect: Rect;
  readonly calloutPoints: readonly Point[];
  readonly strokeWidth: number;
  readonly rotation: number;
}

/** Tells the order of a free text's fringe: the callout must end on an edge of the box that the right order gives. */
export function fringeOrder(written: WrittenFringe): FringeOrder {
  const { fringe, rect, calloutPoints, strokeWidth, rotation } = written;
  if (!fringe || !Object.values(fringe).every((side) => side >= 0 && Number.isFinite(side))) return "pdf";
  if (!Object.values(rect).every(Number.isFinite) || Math.abs(fringe.top - fringe.bottom) < 5e-4) return "pdf";

  const usual: FringeOrder = written.swappedWriter ? "swapped" : "pdf";
  const end = calloutPoints.at(-1);
  if (calloutPoints.length < 2 || !end || !Number.isFinite(end.x) || !Number.isFinite(end.y)) return usual;
  const tolerance = Math.max(2, Number.isFinite(strokeWidth) ? strokeWidth : 0);
  const [pdf, swapped] = [fringe, swapFringe(fringe)].map((candidate) => {
    const box = boxFromFringe("freetext", rect, candidate, strokeWidth, rotation, true);
    const corners = boxCorners(box, rotation);
    return {
      onEdge: corners.some((corner, i) => distanceToSegment(end, corner, corners[(i + 1) % 4]) <= tolerance),
      atMidpoint: edgeMidpoints(box, rotation).some((middle) => pointDistance(middle, end) <= tolerance),
    };
  });
  if (pdf.onEdge !== swapped.onEdge) return pdf.onEdge ? "pdf" : "swapped";
  if (pdf.onEdge && pdf.atMidpoint !== swapped.atMidpoint) return pdf.atMidpoint ? "pdf" : "swapped";
  return usual;
}

const SWAPPING_PRODUCERS = ["apryse", "pdftron", "webviewer", "pdfnet"];
const PRODUCER_LENGTH_READ = 512;

/** True for the producer texts of programs that write fringes in swapped order. */
export function isSwappingProducer(producer: string): boolean {
  const text = producer.slice(0, PRODUCER_LENGTH_READ).toLowerCase();
  return SWAPPING_PRODUCERS.some((name) => text.includes(name));
}

import { cloudArcCount } from "@quorvel/annotations/geometry/paths/clouds";
import type { Annotation, InkMarkup } from "@quorvel/annotations/model/markupRecord";

/** A line of more points counts as that many markups: where it crosses itself again and again, it takes as long. */
const MOST_POINTS = 5000;
/** So many arcs of a cloud take as long as a usual markup; dashed ones take a few times longer. */
const ARCS_A_MARKUP = 4;

/** How long it takes to paint them, in markups of the usual kind. */
export function paintingWork(markups: readonly Annotation[]): number {
  const inkPoints = markups.reduce((sum, markup) => sum + (isLongInk(markup) ? pointCount(markup) : 0), 0);
  return piecesOf(markups) + inkPoints;
}

/** As `paintingWork`, of what can be painted bit by bit. */
export function piecesOf(markups: readonly Annotation[]): number {
  return markups.reduce((sum, markup) => sum + Math.max(1, cloudArcCount(markup) / ARCS_A_MARKUP), 0);
}

export function isLongInk(markup: Annotation): markup is InkMarkup {
  return markup.type === "ink" && pointCount(markup) > MOST_POINTS;
}

function pointCount({ strokes }: InkMarkup): number {
  return strokes.reduce((sum, stroke) => sum + stroke.length, 0);
}

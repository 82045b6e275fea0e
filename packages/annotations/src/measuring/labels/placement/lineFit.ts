import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import { inlineBoxSize } from "../../../drawing/captions/labelSizes";
import { isMeasured } from "../../../drawing/captions/labelText";
import type { LineFit, LineGap } from "../../../drawing/drawing-lists/drawingList";
import { lineLeaderGeometry } from "../../../geometry/bounds/leaders";
import type { Annotation } from "../../../model/markupRecord";
import { clipToLabelBox, labelBoxAt } from "./labelBoxes";
import type { PlacedLabel } from "./labelRequest";

/** The stretch of a line that the label standing in it covers; null when it covers none. */
export function labelGapOnLine(label: PlacedLabel, from: Point, to: Point): LineGap | null {
  const length = pointDistance(from, to);
  if (!label.backed || label.collapsed || length === 0) return null;
  const textSize = inlineBoxSize(label.text, label.fontSize);
  const covered = clipToLabelBox(labelBoxAt(rectCentre(label.box), textSize, label.angle ?? 0), from, to);
  return covered && covered[0] < covered[1] ? { from: covered[0] * length, to: covered[1] * length } : null;
}

/** The last look of each line: the same object again lets its drawing be kept too. */
const fitted = new WeakMap<Annotation, Annotation & LineFit>();

/** The markups as they are drawn under their labels: lines open round theirs, or turn their arrows outwards. */
export function applyLabelFit(
  markups: readonly Annotation[],
  labels: readonly PlacedLabel[],
): readonly (Annotation & LineFit)[] {
  const fits = lineFits(markups, labels);
  if (fits.size === 0) return markups;
  return markups.map((markup) => {
    const fit = fits.get(markup.id);
    if (!fit) return markup;
    const known = fitted.get(markup);
    if (known && isSameFit(known, fit)) return known;
    const drawn = { ...markup, ...fit };
    fitted.set(markup, drawn);
    return drawn;
  });
}

function isSameFit(a: LineFit, b: LineFit): boolean {
  const isSameGap = a.displayGap?.from === b.displayGap?.from && a.displayGap?.to === b.displayGap?.to;
  return isSameGap && a.displayTurned === b.displayTurned;
}

/** A text that changes when `applyLabelFit` gives the lines another look. */
export function labelFitKey(markups: readonly Annotation[], labels: readonly PlacedLabel[]): string {
  return [...lineFits(markups, labels)]
    .map(([id, { displayTurned, displayGap }]) => {
      return displayTurned ? `${id}:turned` : `${id}:${displayGap?.from.toFixed(2)}-${displayGap?.to.toFixed(2)}`;
    })
    .join(" ");
}

/** The lines that their labels change, by id. */
function lineFits(markups: readonly Annotation[], labels: readonly PlacedLabel[]): Map<string, LineFit> {
  const fits = new Map<string, LineFit>();
  const fitting = labels.filter(({ backed, tooLong, collapsed }) => (backed || tooLong) && !collapsed);
  if (fitting.length === 0) return fits;
  const labelOf = new Map(fitting.map((label) => [label.id, label]));
  for (const markup of markups) {
    const label = labelOf.get(markup.id);
    if (!label || markup.type !== "line" || !isMeasured(markup)) continue;
    const { from, to } = lineLeaderGeometry(markup);
    const displayGap = labelGapOnLine(label, from, to);
    if (!label.tooLong && !displayGap) continue;
    fits.set(markup.id, { ...(label.tooLong && { displayTurned: true }), ...(displayGap && { displayGap }) });
  }
  return fits;
}

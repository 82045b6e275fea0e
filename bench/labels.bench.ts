/*
 * Times label placement alone: markups, label requests and line work are made before the clock
 * starts, and the timed closure does nothing but call placeMeasureLabels with a new cache. The
 * sheet is made by arithmetic from the index, so every run places the same labels. One run over
 * 2,000 labels is set against four runs over 500, which is the same number of labels. The two
 * figures stay close while the cost grows in step with the count, and ours pulls ahead if it grows
 * faster.
 */
import { measureLabelGeometry } from "@quorvel/annotations/drawing/captions/labelGeometry";
import { lineInlineFontSize } from "@quorvel/annotations/drawing/captions/labelSizes";
import { measureLabelText } from "@quorvel/annotations/drawing/captions/labelText";
import { newLabelCache } from "@quorvel/annotations/measuring/labels/placement/cache";
import type { LabelRequest } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { labelLineWork } from "@quorvel/annotations/measuring/labels/placement/obstacles";
import { placeMeasureLabels } from "@quorvel/annotations/measuring/labels/placement/placeMeasureLabels";
import type { Annotation, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makeScale } from "@quorvel/measure/scales/scale";
import { type Result, timeOf } from "./timing";

const ROUNDS = 12;
const COLUMNS = 40;

/** Placing the labels of 2,000 measured markups against placing a quarter of them four times, in milliseconds. */
export function run(): Result {
  const markups = Array.from({ length: 2000 }, (_, index) => markup(index));
  const placeAll = placing(markups);
  // The first 500 fill rows 0 to 12 of the same grid, the last of them by half, so labels stand as
  // close together here as in the full set.
  const placeQuarter = placing(markups.slice(0, 500));
  // Infinity lets the first round replace both values. The lowest time of all rounds is kept,
  // because other work on the machine can only make a run slower.
  let [ours, reference] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
  for (let round = 0; round < ROUNDS; round++) {
    ours = Math.min(ours, timeOf(placeAll));
    // The lowest sum of four runs is kept, not four times the lowest run, so both sides carry the
    // same amount of work in a round.
    reference = Math.min(
      reference,
      timeOf(placeQuarter) + timeOf(placeQuarter) + timeOf(placeQuarter) + timeOf(placeQuarter),
    );
  }
  return { name: "Place 2,000 measurement labels", ours, reference };
}

const view = { unitsPerPixel: 0.75 };

/** Places the labels as a first redraw does: nothing is known yet. */
function placing(markups: readonly Annotation[]): () => unknown {
  const requests = markups.map(request);
  const lineWork = labelLineWork(markups);
  // The cache is made inside the closure. Made outside, it would carry over from one round to the
  // next, and later rounds would no longer be first redraws.
  return () => placeMeasureLabels(requests, { ...view, lineWork, cache: newLabelCache() });
}

function request(markup: Annotation): LabelRequest {
  const geometry = measureLabelGeometry(markup, view.unitsPerPixel)!;
  const { id, colour, opacity } = markup;
  return { id, text: measureLabelText(markup), colour, opacity, geometry, fontSize: lineInlineFontSize(markup, view) };
}

const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 1 } } as const;

/** Dimension lines, rooms and runs of pipe, side by side on one sheet. */
function markup(index: number): Annotation {
  // Index 85 stands in column 5 of row 2, at x 500 and y 120. Shapes are 80 wide and at most 40
  // high, so 20 stay free between neighbours both ways.
  const x = 100 * (index % COLUMNS);
  const y = 60 * Math.floor(index / COLUMNS);
  const common = { page: 0, strokeWidth: 0.5 };
  // Index 100 is labelled "3.0 m". The texts repeat after 970 markups.
  const measure = (kind: MarkupMeasure["kind"]) => ({ kind, settings, label: `${index % 97}.${index % 10} m` });
  const endings = { startEnding: "OpenArrow", endEnding: "OpenArrow" } as const;
  // 40 columns leave a remainder of 1 when divided by 3, so the kinds shift by one from row to row
  // and each column holds a mixture.
  switch (index % 3) {
    case 0: {
      const ends = { start: { x, y }, end: { x: x + 80, y: y + 20 * (index % 2) } };
      const plain = { leader: null, caption: null };
      return createAnnotation("line", { ...common, ...ends, ...endings, ...plain, measure: measure("distance") });
    }
    case 1: {
      const points = [
        { x, y },
        { x: x + 80, y },
        { x: x + 80, y: y + 40 },
        { x, y: y + 40 },
      ];
      const shape = { points, shape: "free", cloudArcs: "equal" } as const;
      return createAnnotation("polygon", { ...common, ...shape, measure: measure("area") });
    }
    default: {
      const points = [
        { x, y },
        { x: x + 80, y },
        { x: x + 80, y: y + 30 },
      ];
      return createAnnotation("polyline", { ...common, ...endings, points, measure: measure("perimeter") });
    }
  }
}

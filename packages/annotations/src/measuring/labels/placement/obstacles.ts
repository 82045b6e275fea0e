/*
 * Turns the markups of a page into what labels must keep clear of, in two forms. Notes, stamps,
 * text marks and count markers become rectangles, while drawn shapes become runs of points that
 * are thinned and cut into segments. Hidden markups count in neither form, and a free text with a
 * callout can appear in both: its text as a rectangle, its callout as lines.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { isMeasured } from "../../../drawing/captions/labelText";
import { COUNT_HALO_WIDTH } from "../../../drawing/count-markers/countMarkerDrawing";
import { ellipsePoints, rectAbout } from "../../../geometry/bounds/boxKinds";
import { lineLeaderGeometry } from "../../../geometry/bounds/leaders";
import { quadRects } from "../../../geometry/bounds/markupBounds";
import { boxCorners } from "../../../geometry/paths/clouds";
import { countStyleOf, isCountMarker, notePosition } from "../../../model/data-records/countStyle";
import { type Annotation, isShownMarkup } from "../../../model/markupRecord";
import type { LineWorkItem } from "./labelRequest";
import { pixelUnits } from "./sizes";

/** More segments than this would slow every redraw. */
const LINE_WORK_LIMIT = 20_000;
/** Longer runs of points are thinned. */
const MAX_RUN_POINTS = 256;
const ELLIPSE_POINTS = 24;

/** The rectangles of markups that labels keep clear of; measured markups are line work instead. */
export function labelObstacleBoxes(markups: readonly Annotation[], unitsPerPixel: number): Rect[] {
  const unit = pixelUnits({ unitsPerPixel });
  return markups.filter(isShownMarkup).flatMap((markup) => obstacleBoxes(markup, unit));
}

function obstacleBoxes(markup: Annotation, unit: number): readonly Rect[] {
  // Tested before `isMeasured`, so a count marker gets its box whatever that test says.
  if (isCountMarker(markup)) {
    // The halo is added on both sides: a size of 20 gives 10 plus the halo as half the side, which
    // is doubled and then scaled by the unit.
    const side = 2 * (countStyleOf(markup).size / 2 + COUNT_HALO_WIDTH) * unit;
    return [rectAbout(notePosition(markup), side, side)];
  }
  if (isMeasured(markup)) return [];
  switch (markup.type) {
    case "freetext":
      return [normaliseDegrees(markup.rotation) === 0 ? markup.box : markup.rect];
    case "text":
    case "stamp":
    case "caret":
      return [markup.rect];
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return quadRects(markup);
    default:
      return [];
  }
}

/** The lines of markups that labels of others keep clear of, up to `LINE_WORK_LIMIT` segments. */
export function labelLineWork(markups: readonly Annotation[]): LineWorkItem[] {
  const items: LineWorkItem[] = [];
  let total = 0;
  for (const markup of markups) {
    if (!isShownMarkup(markup) || isCountMarker(markup)) continue;
    // Thinning comes before the count, so the limit applies to the segments that are really kept.
    const runs = drawnRuns(markup).map((run) => thinned(run, MAX_RUN_POINTS));
    const segments = runs.flatMap((run) => run.slice(1).map((point, index) => [run[index], point] as const));
    // A run of a single point has no segments; skipping here also spares `rectFromPoints` an empty
    // list.
    if (segments.length === 0) continue;
    total += segments.length;
    // The markup that crosses the limit is left out whole, and so are those after it, even short
    // ones: with 19,900 segments held, one of 200 ends the list at 19,900.
    if (total > LINE_WORK_LIMIT) break;
    const pad = Math.max(0, markup.strokeWidth / 2);
    items.push({ id: markup.id, box: rectFromPoints(segments.flat()), segments, pad });
  }
  return items;
}

function drawnRuns(markup: Annotation): readonly (readonly Point[])[] {
  switch (markup.type) {
    case "line": {
      const { from, to, leaders } = lineLeaderGeometry(markup);
      return [[from, to], ...leaders];
    }
    case "polyline":
    case "arc":
      return [markup.points];
    case "polygon":
      return [closed(markup.points)];
    case "square":
      return [closed(boxCorners(markup.box, markup.rotation))];
    case "circle":
      return [closed(ellipsePoints(markup.box, ELLIPSE_POINTS, markup.rotation))];
    case "ink":
      return markup.strokes;
    case "freetext":
      return markup.callout ? [markup.callout.points] : [];
    default:
      return [];
  }
}

function closed(ring: readonly Point[]): readonly Point[] {
  // `slice` rather than `ring[0]` keeps an empty ring empty instead of adding undefined.
  return [...ring, ...ring.slice(0, 1)];
}

/** Evenly spread points of a long run, its last one among them. */
export function thinned(run: readonly Point[], maxPoints: number): readonly Point[] {
  if (run.length <= maxPoints) return run;
  // The step is above 1 here, so no point is taken twice and the last is never among those picked.
  // For 1000 points and a maximum of 256 it is 3.90625: indices 0, 3, 7 and so on to 996, then 999
  // is added. The result thus holds `maxPoints` + 1 points, and a closed ring stays closed.
  const step = run.length / maxPoints;
  const kept = Array.from({ length: maxPoints }, (_, index) => run[Math.floor(index * step)]);
  return [...kept, run[run.length - 1]];
}

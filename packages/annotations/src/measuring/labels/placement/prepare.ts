import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { inflateRect, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { InlineRoom, LabelGeometry } from "../../../drawing/captions/labelGeometry";
import {
  inlineBoxSize,
  labelBoxSize,
  labelFitsLine,
  overlayCaptionSize,
  turnedSize,
} from "../../../drawing/captions/labelSizes";
import { lineTurn, regionTurn, shownTurn } from "../../../drawing/captions/lineFrame";
import {
  fitsBetweenEndings,
  type LabelCandidate,
  type LabelRoom,
  type LabelShape,
  labelCandidates,
  regionCandidates,
} from "./candidates";
import type { LabelPlacementOptions } from "./labelPlacementOptions";
import type { LabelRequest } from "./labelRequest";
import { regionFontSize, regionLabelPoint } from "./regions";
import { labelFontUnits, labelGapUnits, pixelUnits } from "./sizes";

/** A label with everything about it that doesn't depend on its neighbours. */
export interface PreparedLabel {
  readonly shape: LabelShape;
  /** Never empty. */
  readonly candidates: readonly LabelCandidate[];
  /** Holds the label's box at every candidate. */
  readonly extent: Rect;
  /** See `PlacedLabel`. */
  readonly home: Point;
  /** See `PlacedLabel`. */
  readonly caption: boolean;
  /** The text was sized to fill its region: away from the middle it would leave it. */
  readonly fitted: boolean;
}

/** A region too small for its label. */
export interface CollapsedPlace {
  readonly collapsedAt: Point;
}

/** The options of a run, worked out. */
export interface PlacementView extends LabelRoom {
  readonly fontSize: number;
  readonly minRegionFontSize: number;
  readonly minRegionShare: number;
}

/** Below this difference two font sizes look the same. */
const SIZE_TOLERANCE = 0.05;
const MAX_BISECTIONS = 10;

type RegionGeometry = Extract<LabelGeometry, { kind: "region" }>;
type SegmentGeometry = Extract<LabelGeometry, { kind: "segment" }>;

export function placementView(options: LabelPlacementOptions): PlacementView {
  const unit = pixelUnits(options);
  return {
    rotation: options.viewRotation ?? 0,
    unit,
    gap: labelGapUnits(options),
    bounds: options.bounds ?? null,
    fontSize: labelFontUnits(options),
    minRegionFontSize: (options.minRegionFontPixels ?? 8) * unit,
    minRegionShare: options.minRegionShare ?? 0.6,
  };
}

export function isMoved({ at, offset }: Pick<LabelRequest, "at" | "offset">): boolean {
  return at !== undefined || offset !== undefined;
}

/** Null for a geometry that gives a label no place. */
export function prepareLabel(request: LabelRequest, view: PlacementView): PreparedLabel | CollapsedPlace | null {
  const { geometry } = request;
  if (geometry.kind === "region") return prepareRegionLabel(request, geometry, view);
  if (geometry.kind === "segment" && geometry.inline) return prepareInlineLabel(request, geometry, view);
  const shape = looseShape(request, requestedSize(request, view), view.rotation);
  return withCandidates(labelCandidates(geometry, shape, view), shape, homeOnPage(geometry, shape, view));
}

/** Moved labels are stored by their way from home: another view of the page must not move them. */
function homeOnPage(geometry: LabelGeometry, shape: LabelShape, view: LabelRoom): Partial<PreparedLabel> {
  if (view.rotation === 0) return {};
  const [first] = labelCandidates(geometry, { ...shape, angle: 0 }, { ...view, rotation: 0 });
  return first && { home: first.centre };
}

function requestedSize({ fontSize = 0 }: LabelRequest, view: PlacementView): number {
  return fontSize > 0 ? fontSize : view.fontSize;
}

/** The shape of a label that doesn't stand in a line. */
function looseShape({ text }: LabelRequest, fontSize: number, angle: number): LabelShape {
  return { fontSize, text: labelBoxSize(text, fontSize), angle };
}

function withCandidates(
  candidates: readonly LabelCandidate[],
  shape: LabelShape,
  extras: Partial<PreparedLabel> = {},
): PreparedLabel | null {
  if (candidates.length === 0) return null;
  const { width, height } = turnedSize(shape.text.width, shape.text.height, shape.angle);
  const extent = inflateRect(rectFromPoints(candidates.map(({ centre }) => centre)), width / 2, height / 2);
  return { shape, candidates, extent, home: candidates[0].centre, caption: false, fitted: false, ...extras };
}

function prepareRegionLabel(
  request: LabelRequest,
  { points, holes }: RegionGeometry,
  view: PlacementView,
): PreparedLabel | CollapsedPlace | null {
  if (points.length === 0) return null;
  const middle = regionLabelPoint(points, holes);
  const angle = shownTurn(regionTurn(request.turn), view.rotation);
  const sized = (fontSize: number, fitted: boolean) => {
    const shape = looseShape(request, fontSize, angle);
    return withCandidates(regionCandidates(middle, shape, view), shape, { fitted });
  };
  if (isMoved(request) || request.keep || points.length < 3) return sized(requestedSize(request, view), false);
  // A turned text needs its room along and across itself.
  const outline = angle === 0 ? points : points.map((point) => rotatePoint(point, -degToRad(angle), middle));
  const { fontSize, minRegionFontSize, minRegionShare } = view;
  const size = regionFontSize(request.text, outline, middle, fontSize, minRegionFontSize, minRegionShare);
  return size === null ? { collapsedAt: middle } : sized(size, true);
}

function prepareInlineLabel(request: LabelRequest, line: SegmentGeometry, view: PlacementView): PreparedLabel | null {
  const { from, to } = line;
  const { text, at, offset, userUnit } = request;
  const angle = lineTurn(from, to, view.rotation);
  const shapeAt = (fontSize: number) => ({ fontSize, text: inlineBoxSize(text, fontSize), angle });
  const placed = (fontSize: number, extras: Partial<PreparedLabel> = {}, flags: Partial<InlineRoom> = {}) => {
    const shape = shapeAt(fontSize);
    const inline = line.inline && { ...line.inline, ...flags };
    return withCandidates(labelCandidates({ ...line, inline }, shape, view), shape, extras);
  };
  // A moved label keeps the home that it had, so that it stays under the pointer that drags it.
  const unmoved = isMoved(request)
    ? prepareInlineLabel({ ...request, at: undefined, offset: undefined }, line, view)
    : null;
  const home = unmoved && { home: unmoved.home };
  const captionSize = overlayCaptionSize(view.unit, userUnit);
  if (!labelFitsLine(text, from, to, userUnit) || at?.pastEnd) {
    return placed(captionSize, { ...home, caption: true }, { tooLong: true });
  }
  const size = requestedSize(request, view);
  const fits = (fontSize: number) => fitsBetweenEndings(line, shapeAt(fontSize), view.unit);
  if (at || offset || fits(size)) return placed(size, { ...home });
  const smallest = Math.min(size, captionSize);
  return fits(smallest) ? placed(largestFitting(smallest, size, fits)) : placed(smallest, {}, { centred: true });
}

/** The largest size that fits, between one that does and one that doesn't. */
function largestFitting(fitting: number, tooLarge: number, fits: (size: number) => boolean): number {
  let [low, high] = [fitting, tooLarge];
  for (let step = 0; step < MAX_BISECTIONS && high - low > SIZE_TOLERANCE; step++) {
    const middle = (low + high) / 2;
    if (fits(middle)) low = middle;
    else high = middle;
  }
  return low;
}

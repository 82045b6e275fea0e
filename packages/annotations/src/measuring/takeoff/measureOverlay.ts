import { atOnce } from "@quorvel/core/atOnce";
import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import type { Scale } from "@quorvel/measure/scales/scale";
import { scaleText as plainScaleText } from "@quorvel/measure/scales/scaleText";
import { measureLabelGeometry } from "../../drawing/captions/labelGeometry";
import { lineInlineFontSize } from "../../drawing/captions/labelSizes";
import { measureLabelText } from "../../drawing/captions/labelText";
import { countMarkerDrawing } from "../../drawing/count-markers/countMarkerDrawing";
import type { DrawingItem } from "../../drawing/drawing-lists/drawingList";
import { countStyleOf, isCountMarker, notePosition } from "../../model/data-records/countStyle";
import { type Annotation, isShownMarkup } from "../../model/markupRecord";
import { countNumbers } from "../../model/quantities/countSummary";
import type { Viewport } from "../../model/quantities/viewports";
import { labelDrawingItems } from "../labels/movedLabels";
import { type LabelPlacementCache, newLabelCache } from "../labels/placement/cache";
import type { LabelRequest, LabelSizeOptions, PlacedLabel } from "../labels/placement/labelRequest";
import { labelLineWork, labelObstacleBoxes } from "../labels/placement/obstacles";
import { placeMeasureLabels } from "../labels/placement/placeMeasureLabels";
import { labelRequestExtras } from "../labels/placement/requestExtras";
import { pixelUnits } from "../labels/placement/sizes";
import { cutoutItems, radiusItems, viewportItems } from "./overlayItems";

export interface MeasureOverlayOptions extends LabelSizeOptions {
  /** How the page is shown, its own rotation among it: texts stand upright for the reader. */
  readonly viewRotation?: PageRotation;
  /** The markups among which count markers are numbered; those of the page when left out. */
  readonly allForCounts?: readonly Annotation[];
  /** Those of the page. */
  readonly viewports?: readonly Viewport[];
  readonly scaleText?: (scale: Scale) => string;
  /** How far labels that are being dragged stand from their homes, by markup id. */
  readonly dragOffsets?: ReadonlyMap<string, Point>;
  /** Markups whose labels are always shown in full. */
  readonly keepLabels?: ReadonlySet<string>;
  readonly obstacles?: readonly Rect[];
  /** Off: labels may cover markups and their lines. */
  readonly avoidMarkups?: boolean;
  /** Markups of the page that labels avoid, besides those that are drawn. */
  readonly others?: readonly Annotation[];
  /** The crop box. */
  readonly bounds?: Rect | null;
  /** Null for none; the one that all pages share when left out. */
  readonly labelCache?: LabelPlacementCache | null;
}

export interface MeasureOverlay {
  readonly ops: readonly DrawingItem[];
  readonly labels: readonly PlacedLabel[];
}

const NO_COLOUR_LABEL: Colour = Object.freeze({ r: 29, g: 43, b: 63, a: 1 });
/** Fainter labels couldn't be read. */
const MIN_LABEL_OPACITY = 0.6;

const sharedLabelCache = newLabelCache();

/** What lies over a page while measuring: viewports, cut-outs, count markers, radii and the labels of measurements. */
export function measureOverlayItems(markups: readonly Annotation[], options: MeasureOverlayOptions): MeasureOverlay {
  return overlayWith(measureLabels(markups, options), markups, options);
}

/** As `measureOverlayItems`, with `pause` awaited again and again; null once that tells to stop. */
export async function measureOverlayInPieces(
  markups: readonly Annotation[],
  options: MeasureOverlayOptions,
  pause: () => Promise<boolean>,
): Promise<MeasureOverlay | null> {
  const steps = labelSteps(markups, options);
  for (let step = steps.next(); ; step = steps.next()) {
    if (step.done) return overlayWith(step.value, markups, options);
    if (!(await pause())) return null;
  }
}

function overlayWith(
  labels: readonly PlacedLabel[],
  markups: readonly Annotation[],
  options: MeasureOverlayOptions,
): MeasureOverlay {
  return { ops: [...measureFigures(markups, options), ...labelDrawingItems(labels, pixelUnits(options))], labels };
}

/** What the overlay draws besides its labels. */
export function measureFigures(markups: readonly Annotation[], options: MeasureOverlayOptions): DrawingItem[] {
  const { viewports = [], scaleText = plainScaleText, allForCounts = markups, bounds, viewRotation } = options;
  const unit = pixelUnits(options);
  const numbers = countNumbers(allForCounts);
  const frames: DrawingItem[] = viewports.flatMap((viewport) =>
    viewportItems(viewport, scaleText(viewport.scale), unit, viewRotation),
  );
  const markers: DrawingItem[] = [];
  for (const markup of markups.filter(isShownMarkup)) {
    if (isCountMarker(markup)) {
      const { id, colour, opacity } = markup;
      const style = countStyleOf(markup);
      const number = numbers.get(id);
      markers.push(
        ...countMarkerDrawing(notePosition(markup), colour, style, unit, opacity, number, bounds, viewRotation),
      );
      continue;
    }
    frames.push(...cutoutItems(markup, unit));
    markers.push(...radiusItems(markup, unit));
  }
  return [...frames, ...markers];
}

/** The labels of the measured markups among those of a page. */
export function measureLabels(markups: readonly Annotation[], options: MeasureOverlayOptions): readonly PlacedLabel[] {
  return atOnce(labelSteps(markups, options));
}

/** Stops again and again on the way. */
function* labelSteps(
  markups: readonly Annotation[],
  options: MeasureOverlayOptions,
): Generator<void, readonly PlacedLabel[]> {
  const requests: LabelRequest[] = [];
  for (const markup of markups.filter(isShownMarkup)) {
    const request = labelRequest(markup, options);
    if (!request) continue;
    requests.push(request);
    yield;
  }
  return requests.length > 0
    ? yield* placeMeasureLabels(requests, { ...options, ...thingsToAvoid(markups, options) })
    : [];
}

function thingsToAvoid(markups: readonly Annotation[], options: MeasureOverlayOptions) {
  const { others = [], avoidMarkups = true, labelCache: cache = sharedLabelCache } = options;
  const avoided = avoidMarkups ? [...others, ...markups] : [];
  return { markups: labelObstacleBoxes(avoided, options.unitsPerPixel), lineWork: labelLineWork(avoided), cache };
}

/** Null for a markup without a label. */
function labelRequest(markup: Annotation, options: MeasureOverlayOptions): LabelRequest | null {
  const geometry = measureLabelGeometry(markup, pixelUnits(options));
  const text = measureLabelText(markup);
  if (!geometry || text === "") return null;
  const { id, colour, opacity } = markup;
  const offset = options.dragOffsets?.get(id);
  return {
    id,
    text,
    colour: isTransparent(colour) ? NO_COLOUR_LABEL : colour,
    opacity: Math.max(MIN_LABEL_OPACITY, opacity),
    geometry,
    ...(offset ? { offset } : labelRequestExtras(markup)),
    ...(options.keepLabels?.has(id) && { keep: true }),
    ...(markup.type === "line" && {
      fontSize: lineInlineFontSize(markup, options),
      userUnit: markup.measure?.settings.userUnit,
    }),
    ...(geometry.kind === "region" && { turn: regionTurnOf(markup) }),
  };
}

function regionTurnOf(markup: Annotation): number | undefined {
  if (markup.type === "circle") return markup.rotation;
  return markup.type === "polygon" ? markup.measure?.captionTurn : undefined;
}

import type { MeasuringToolKind } from "@app/model/tool-registry/toolRegistry";
import type { Takeoff } from "@app/state/engine-access/operations/takeoff";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MeasureSettings, Scale } from "@quorvel/measure/scales/scale";
import type { LabelDisplay } from "@quorvel/tools/drawing/base/draftLabels";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import type { DrawStyle } from "@quorvel/tools/drawing/defaults/drawStyle";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";

export interface MeasuringToolParts {
  readonly style: DrawStyle;
  readonly settings: MeasureSettings;
  /** Those that hold where a markup lies; null without a scale there. */
  settingsAt(markup: Annotation): MeasureSettings | null;
  /** The group of new count markers. */
  readonly countGroup: string;
  readonly display: LabelDisplay;
}

/** The measurements of a page as its thumbnail shows them. */
export interface ThumbnailMeasures {
  readonly ops: readonly DrawingItem[];
  /** How many labels are shown in full. */
  readonly labels: number;
  readonly markers: number;
  /** Of the numbered markers. */
  readonly numbers: readonly number[];
  readonly placed: readonly PlacedLabel[];
}

/** Makes the measuring tools of a drawing, and places, draws and moves the labels of its measurements. */
export interface TakeoffController extends Takeoff {
  makeTool(kind: MeasuringToolKind, parts: MeasuringToolParts): Tool;
  anyViewportScale(page: PageIndex): Scale | null;
  /** What is known of each page, by its place, no longer holds. */
  pagesMoved(): void;

  overlay(page: PageIndex, unitsPerPixel: number): readonly DrawingItem[];
  /** Those of it that belong to these markups, with the labels that they have among the given ones. */
  overlayOf(
    page: PageIndex,
    unitsPerPixel: number,
    markups: readonly Annotation[],
    labels: readonly PlacedLabel[],
  ): readonly DrawingItem[];
  /** The markups as their labels leave them: broken round a label, or with a turned one. */
  withGaps(page: PageIndex, unitsPerPixel: number | undefined, markups: readonly Annotation[]): readonly Annotation[];
  /** The same text while `withGaps` gives the same. */
  gapSignature(page: PageIndex, unitsPerPixel: number | undefined, markups: readonly Annotation[]): string;
  thumbnailOps(page: PageIndex, unitsPerPixel: number): ThumbnailMeasures;

  /** What labels keep clear of on the pages whose text is known. */
  textLines(): ReadonlyMap<PageIndex, readonly Rect[]>;

  /** The corners of a measurement's label. */
  areaLabelRing(markup: Annotation): readonly Point[] | null;
  lineLabelRing(markup: Annotation, zoom: number): Quad | null;
  /** For lines that are too short for their labels: what keeps those past an end, by markup id. */
  captionSnaps(lines: readonly Annotation[]): ReadonlyMap<string, MarkupPatch>;

  /** True when the event moved, chose or reset a label. */
  pointer(pointer: ViewerPointer): boolean;
  /** The markup whose label is under the pointer, if it is selected beside others: the tool moves them all. */
  labelledAt(pointer: ViewerPointer): Annotation | null;
  doubleClick(pointer: ViewerPointer): boolean;
  dispose(): void;
}

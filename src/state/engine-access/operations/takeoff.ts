import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import type { QuantityRow } from "@quorvel/annotations/measuring/takeoff/quantityRows";
import type { QuantitySummary } from "@quorvel/annotations/measuring/takeoff/quantitySummaries";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { CountSummary } from "@quorvel/annotations/model/quantities/countSummary";
import type { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Scale } from "@quorvel/measure/scales/scale";
import type { DraftLabelContext } from "@quorvel/tools/drawing/labelledDraft";

export interface TakeoffQuantities {
  readonly rows: readonly QuantitySummary[];
  readonly items: readonly QuantityRow[];
  readonly counts: readonly CountSummary[];
}

/** The quantities of the drawing in front: its viewports, and where the labels of its measurements stand. */
export interface Takeoff {
  readonly viewports: ViewportSet;
  /** The points that a markup measures. */
  pointsOf(markup: Annotation): readonly Point[];
  quantities(leftOutIds?: ReadonlySet<string>): TakeoffQuantities;
  /** Without a name the viewport is numbered. */
  addViewport(pageIndex: PageIndex, box: Rect, scale: Scale, name: string): void;
  placedLabels(pageIndex: PageIndex): readonly PlacedLabel[];
  draftLabelContext(pageIndex: PageIndex): DraftLabelContext;
}

export interface TakeoffOperations {
  /** Null while no drawing is in front. */
  currentTakeoff(): Takeoff | null;
}

import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Rect } from "@quorvel/core/geometry/geometry";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { MeasureSettings, Scale } from "@quorvel/measure/scales/scale";

/** The scales of pages, and the measurements that follow them. What counts markups gives how many changed. */
export interface PageScaleOperations {
  /** Null takes the scale away. Measurements that follow the page's scale move along, but for `onlyPages`. */
  setPageScale(
    pageNumbers: PageNumber | readonly PageNumber[],
    scale: DrawingScale | null,
    options?: { readonly onlyPages?: boolean },
  ): void;
  relabelPrecision(precision: number, pageNumber: PageNumber): number;
  relabelUnits(units: LabelUnitChoice, pageNumber: PageNumber, precision?: number): number;
  /** The measurements that carry another scale than the one that holds where they lie; counts only, unless `apply`. */
  rescaleMeasurements(pageNumbers: PageNumber | readonly PageNumber[], scale: DrawingScale, apply: boolean): number;

  /** What a measuring tool gets on a page. */
  settingsForPage(pageIndex: PageIndex): MeasureSettings;
  /** What a markup should be measured by where it lies; null leaves it as it is. */
  settingsFor(markup: Annotation): MeasureSettings | null;
  /** By which people measure in a part of a page: that of a detail, of the ground that a map shows there, or of the page. */
  scaleIn(pageIndex: PageIndex, box: Rect): Scale | null;
  /** The markup measures distances on the ground, by a map that the page holds. */
  onGroundMap(markup: Annotation): boolean;
  /** After what maps are worked out with has loaded. */
  refreshGroundLabels(): number;
}

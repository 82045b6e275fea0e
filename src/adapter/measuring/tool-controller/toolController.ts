/*
 * Holds what measuring needs while one drawing is open: its scaled viewports, the labels of its
 * measurements, the dragging of those labels and the list of quantities. One set of viewports is
 * shared with the labels, and the dragging works on those same labels. Changes of the viewports
 * have their pages painted anew and are copied as rows into measureStore, where a calibration
 * line's viewport goes too. Most label methods only pass a call on, while scales and quantities
 * are worked out here from the markups. The subscriptions last until dispose is called.
 */
import { quantityUnitOf } from "@app/model/measuring/measurementLabels";
import { isWithoutScale, NO_SCALE_TEXT } from "@app/model/measuring/rules/noScale";
import type { MeasuringToolKind } from "@app/model/tool-registry/toolRegistry";
import type { TakeoffQuantities } from "@app/state/engine-access/operations/takeoff";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { measureGeometryOf } from "@quorvel/annotations/geometry/bounds/measured";
import { lineLabelCorners } from "@quorvel/annotations/measuring/labels/movedLabels";
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { applyLabelFit, labelFitKey } from "@quorvel/annotations/measuring/labels/placement/lineFit";
import { SHEET_LABEL_SIZES } from "@quorvel/annotations/measuring/labels/placement/sizes";
import { quantityRows } from "@quorvel/annotations/measuring/takeoff/quantityRows";
import { summariseQuantities } from "@quorvel/annotations/measuring/takeoff/quantitySummaries";
import { type Annotation, newId } from "@quorvel/annotations/model/markupRecord";
import { takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { countSummary } from "@quorvel/annotations/model/quantities/countSummary";
import { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectCorners } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Scale } from "@quorvel/measure/scales/scale";
import type { LengthUnit } from "@quorvel/measure/units/units";
import { setDraftLabelHook } from "@quorvel/tools/drawing/labelledDraft";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import type { MeasuringToolParts, TakeoffController } from "../../engine/takeoffController";
import { GROUND_TEXT, shownScaleText, viewportRow } from "../../markups/rows/scaleTexts";
import { LabelDragging } from "./labelDragging";
import { PageLabels } from "./measureLabels";
import { makeMeasuringTool } from "./measuringTools";
import type { TakeoffHost } from "./takeoffHost";

function isRadiusOrDiameter(markup: Annotation): boolean {
  const kind = takeoffKindOf(markup);
  return kind === "radius" || kind === "diameter";
}

/** Totals are numbers of feet, whatever the labels say: "22.5 ft-in" could be read as feet and inches. */
function listedUnit(worldUnit: LengthUnit, markup: Annotation): LengthUnit {
  // Yards become feet as well, so that lengths in ft, ft-in and yd add up in one unit. Other units
  // stay as they are.
  const unit = quantityUnitOf(worldUnit, markup);
  return unit === "ft-in" || unit === "yd" ? "ft" : unit;
}

/** The measuring of one open drawing. */
export class ToolController implements TakeoffController {
  /**
   * Exists before the constructor's body runs, which hands this very set to the labels.
   */
  readonly viewports = new ViewportSet();
  readonly #labels: PageLabels;
  readonly #dragging: LabelDragging;
  /**
   * What ends the subscriptions made in the constructor.
   */
  readonly #offs: (() => void)[];

  constructor(private readonly host: TakeoffHost) {
    this.#labels = new PageLabels(host, this.viewports);
    this.#dragging = new LabelDragging(host, this.#labels);
    this.#offs = [
      this.viewports.events.on("viewports-changed", ({ pages }) => {
        // Page by page, since invalidate without a page would have the whole drawing painted anew.
        for (const page of pages) host.invalidate(page);
        this.#publishViewports();
      }),
      host.tools.events.on("calibration-measured", ({ page, start, end }) => {
        // The set is asked with both ends of the line. When it finds no viewport, the store is
        // still written, so that the one of an earlier line doesn't linger there.
        const viewport = this.viewports.containing(page, [start, end]);
        measureStore.set(({ knownLength }) => ({
          calibrationViewport: viewport && viewportRow(viewport),
          knownLength: knownLength && { ...knownLength, text: "" }, // another line has another length
        }));
      }),
    ];
    // The event comes only with a change, so the rows this drawing starts with are set by hand.
    this.#publishViewports();
  }

  dispose(): void {
    // Unsubscribing comes first, so that no late event writes into the store after its reset. The
    // store belongs to the module, not to this controller: dispose this one before making the
    // next, or the reset wipes what the next one has published.
    for (const off of this.#offs) off();
    measureStore.reset();
  }

  makeTool(kind: MeasuringToolKind, parts: MeasuringToolParts) {
    const tool = makeMeasuringTool(this.host, kind, parts);
    // The hook gets a function and not a context, so that the context is asked for when it is
    // needed and not fixed when the tool is made.
    setDraftLabelHook(tool, (page) => this.draftLabelContext(page));
    return tool;
  }

  // Scales

  pointsOf(markup: Annotation): readonly Point[] {
    // The order of the cases counts: two measured ends win over the circle's centre, and the
    // centre wins over an arc. A markup without measured geometry, unless it is such a circle,
    // falls through to the corners of its rect.
    const geometry = markup.measure && measureGeometryOf(markup);
    if (geometry?.kind === "distance") return [geometry.start, geometry.end];
    // The circle of a kerb in a detail goes far beyond that detail.
    if (markup.type === "circle" && isRadiusOrDiameter(markup)) return [rectCentre(markup.box)];
    // Start and end alone wouldn't tell to which side the arc bulges, or how far.
    if (geometry?.kind === "arc") return [geometry.start, geometry.through, geometry.end];
    return geometry?.kind === "perimeter" || geometry?.kind === "area" ? geometry.points : rectCorners(markup.rect);
  }

  anyViewportScale(page: PageIndex): Scale | null {
    // Where viewports of several scales lie on the page, the first in the set's order decides.
    return this.viewports.onPage(page)[0]?.scale ?? null;
  }

  /**
   * A name of nothing but spaces is replaced: on a page with two viewports it becomes "Viewport
   * 3". Names may repeat, since it is the new id that tells viewports apart.
   */
  addViewport(page: PageIndex, box: Rect, scale: Scale, name: string): void {
    const number = this.viewports.onPage(page).length + 1;
    this.viewports.put({ id: newId(), page, box, scale, name: name.trim() || `Viewport ${number}` });
  }

  #publishViewports(): void {
    measureStore.set({ viewports: this.viewports.all().map(viewportRow) });
  }

  // Labels

  pagesMoved(): void {
    this.#labels.forgetPages();
  }

  placedLabels(page: PageIndex) {
    return this.#labels.placedOn(page);
  }

  draftLabelContext(page: PageIndex) {
    return this.#labels.draftContext(page);
  }

  overlay(page: PageIndex, unitsPerPixel: number) {
    // The same layout gives the labels by which withGaps fits the lines, so both must be asked
    // with the same unitsPerPixel for the gaps to sit under the labels.
    return this.#labels.layout(page, unitsPerPixel).ops;
  }

  overlayOf(page: PageIndex, unitsPerPixel: number, markups: readonly Annotation[], labels: readonly PlacedLabel[]) {
    return this.#labels.itemsOf(page, unitsPerPixel, markups, labels);
  }

  withGaps(page: PageIndex, unitsPerPixel: number | undefined, markups: readonly Annotation[]) {
    // Undefined, zero, NaN and negative values end here, and the very array that came in is handed
    // back.
    if (!unitsPerPixel || !(unitsPerPixel > 0)) return markups;
    return applyLabelFit(markups, this.#labels.layout(page, unitsPerPixel).labels);
  }

  gapSignature(page: PageIndex, unitsPerPixel: number | undefined, markups: readonly Annotation[]): string {
    // The same condition as in withGaps: the key must be made from the layout that the fit is made
    // from, so change the two together.
    if (!unitsPerPixel || !(unitsPerPixel > 0)) return "";
    return labelFitKey(markups, this.#labels.layout(page, unitsPerPixel).labels);
  }

  thumbnailOps(page: PageIndex, unitsPerPixel: number) {
    return this.#labels.thumbnail(page, unitsPerPixel);
  }

  textLines() {
    return this.#labels.knownTextLines();
  }

  areaLabelRing(markup: Annotation): Quad | null {
    return this.#labels.ringOf(markup);
  }

  lineLabelRing(markup: Annotation, zoom: number): Quad | null {
    // At a zoom of 2 a pixel covers 1 / 2 = 0.5 units. A zoom of 0 counts as 1, so that nothing is
    // divided by zero.
    const corners = lineLabelCorners(markup, { ...SHEET_LABEL_SIZES, unitsPerPixel: zoom > 0 ? 1 / zoom : 1 });
    return (corners as Quad | null) ?? this.#labels.ringOf(markup);
  }

  captionSnaps(lines: readonly Annotation[]) {
    return this.#labels.captionPatches(lines);
  }

  pointer(pointer: ViewerPointer): boolean {
    return this.#dragging.pointer(pointer);
  }

  labelledAt(pointer: ViewerPointer): Annotation | null {
    return this.#dragging.selectedWithOthers(pointer);
  }

  doubleClick(pointer: ViewerPointer): boolean {
    return this.#dragging.doubleClick(pointer);
  }

  // Quantities

  quantities(leftOutIds?: ReadonlySet<string>): TakeoffQuantities {
    // Rows, summaries and counts all start from this one list, so an id that is left out is
    // missing from each of them.
    const markups = this.host.store.all().filter((markup) => !isCommentReply(markup) && !leftOutIds?.has(markup.id));
    const byId = new Map(markups.map((markup) => [markup.id, markup]));
    const items = quantityRows(markups, { scaleText: shownScaleText, displayUnit: listedUnit }).map((row) => {
      // Rows are made from these same markups, so the id is expected in the map.
      const markup = byId.get(row.id)!;
      // A label on the measure wins over the one that was worked out; an empty one is passed over.
      const label = markup.measure?.label || row.quantity.label;
      // Each has a scale of its own there, and still they add up.
      if (this.host.isOnGround(markup)) {
        return { ...row, scaleText: GROUND_TEXT, quantity: { ...row.quantity, label, scale: null } };
      }
      const scaleText = isWithoutScale(markup) ? NO_SCALE_TEXT : row.scaleText;
      return { ...row, scaleText, quantity: { ...row.quantity, label } };
    });
    // The summaries are made from the adjusted items, so that the labels and scales changed above
    // count in them too.
    return { rows: summariseQuantities(items), items, counts: countSummary(markups) };
  }
}

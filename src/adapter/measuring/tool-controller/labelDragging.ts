import { labelAtPoint, labelOffsetPatch, snapLabelToEnd } from "@quorvel/annotations/measuring/labels/movedLabels";
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { hasLabelOffset } from "@quorvel/annotations/measuring/labels/placement/requestExtras";
import { SHEET_LABEL_SIZES } from "@quorvel/annotations/measuring/labels/placement/sizes";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isCommandModifier } from "@quorvel/core/geometry/colour";
import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, subtractPoints } from "@quorvel/core/geometry/point";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { mayEditByAuthor, reachableMarkups } from "@quorvel/tools/selection/markupSelection";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { LABEL_MOVE } from "../../markups/rows/storeChanges";
import type { PageLabels } from "./measureLabels";
import type { TakeoffHost } from "./takeoffHost";

/** Screen pixels. */
const HIT_DISTANCE = 2;
const SNAP_DISTANCE = 12;

/** A label that the pointer holds. */
interface HeldLabel {
  readonly id: string;
  readonly page: PageIndex;
  /** Where the pointer took it. */
  readonly from: Point;
  readonly centre: Point;
  readonly home: Point;
  /** Where it stands by now, as it is stored; null until it was moved. */
  place: Point | null;
}

/** Lets people drag the labels of measurements with the select tool, and put them back with a double click. */
export class LabelDragging {
  #held: HeldLabel | null = null;
  /** A press that chose its markup holds the pointer, but no label. */
  #isChoosing = false;

  constructor(
    private readonly host: TakeoffHost,
    private readonly labels: PageLabels,
  ) {}

  /** True when the event was for a label. */
  pointer(pointer: ViewerPointer): boolean {
    const isOver = pointer.phase === "up" || pointer.phase === "cancel";
    if (this.#isChoosing) {
      this.#isChoosing = !isOver;
      return true;
    }
    if (this.#held) {
      if (isOver) this.#release(this.#held, pointer);
      else this.#drag(this.#held, pointer);
      return true;
    }
    const label = this.#labelAt(pointer);
    if (!label || this.host.handleAt(pointer) || this.selectedWithOthers(pointer)) return false;
    if (pointer.phase === "move" && pointer.buttons === 0) {
      this.host.setCursor("move"); // the tool would set its own
      return true;
    }
    return pointer.phase === "down" && pointer.button === 0 && this.#press(label, pointer);
  }

  /** The markup whose label is under the pointer, if it is selected beside others: the tool moves them all. */
  selectedWithOthers(pointer: ViewerPointer): Annotation | null {
    const selected = this.host.selectedIds();
    const label = selected.length > 1 ? this.#labelAt(pointer) : null;
    return label && selected.includes(label.id) ? this.#markupOf(label) : null;
  }

  #labelAt({ page, pdf, view }: ViewerPointer): PlacedLabel | null {
    if (this.host.activeTool() !== "select" || page === null || !pdf) return null;
    return labelAtPoint(this.labels.placedOn(page), pdf, HIT_DISTANCE, unitsPerPixel(view));
  }

  /** Null for a markup that can't be taken hold of. */
  #markupOf({ id }: PlacedLabel): Annotation | null {
    const { store } = this.host;
    const markup = store.get(id);
    if (!markup || markup.flags.locked || markup.flags.readOnly) return null;
    return reachableMarkups(store)(markup) ? markup : null;
  }

  #press(label: PlacedLabel, pointer: ViewerPointer): boolean {
    const { page, pdf } = pointer;
    const markup = this.#markupOf(label);
    if (!markup || page === null || !pdf) return false;
    const { id } = markup;
    const isSelected = this.host.selectedIds().includes(id);
    if (isSelected && mayEditByAuthor(markup, this.host.store.rights)) {
      this.#held = { id, page, from: pdf, centre: rectCentre(label.box), home: label.home, place: null };
      return true;
    }
    this.host.select(id, addsToSelection(pointer));
    this.#isChoosing = true;
    this.host.invalidate(page);
    return true;
  }

  #drag(held: HeldLabel, { page, pdf, view, phase }: ViewerPointer): void {
    const markup = this.host.store.get(held.id);
    if (phase !== "move" || page !== held.page || !pdf || !markup) return;
    const travel = subtractPoints(pdf, held.from);
    if (!held.place && travel.x === 0 && travel.y === 0) return;
    let centre = addPoints(held.centre, travel);
    held.place = centre;
    if (markup.type === "line") {
      const pixel = unitsPerPixel(view);
      const snapped = snapLabelToEnd(markup, centre, SNAP_DISTANCE * pixel, {
        ...SHEET_LABEL_SIZES,
        unitsPerPixel: pixel,
      });
      held.place = snapped.stored;
      centre = snapped.drawn;
    }
    this.labels.dragOffsets.set(held.id, subtractPoints(centre, held.home));
    this.host.invalidate(page);
  }

  #release({ id, page, home, place }: HeldLabel, pointer: ViewerPointer): void {
    this.#held = null;
    this.labels.dragOffsets.delete(id);
    if (pointer.phase === "up" && place) this.#store(id, place, home);
    else if (pointer.phase === "up") this.host.select(id, addsToSelection(pointer));
    this.host.invalidate(page);
  }

  /** True when a label was put back to where it stands by itself. */
  doubleClick(pointer: ViewerPointer): boolean {
    const label = this.#labelAt(pointer);
    const markup = label && this.#markupOf(label);
    if (!markup || !hasLabelOffset(markup) || !mayEditByAuthor(markup, this.host.store.rights)) return false;
    this.#store(markup.id, null, label.home);
    this.host.invalidate(markup.page);
    return true;
  }

  /** Without a place the label goes home. */
  #store(id: string, place: Point | null, home: Point): void {
    const { store } = this.host;
    const markup = store.get(id);
    if (!markup) return;
    store.update(id, labelOffsetPatch(markup, place, home), { source: LABEL_MOVE });
    this.host.flushHistory();
  }
}

function unitsPerPixel(view: ViewerPointer["view"]): number {
  return 1 / Math.max(1e-6, view?.zoom ?? 1);
}

function addsToSelection(pointer: ViewerPointer): boolean {
  return pointer.shift || isCommandModifier(pointer);
}

import { measureStore } from "@app/state/panel-stores/measureStore";
import { isMeasured } from "@quorvel/annotations/drawing/captions/labelText";
import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import {
  captionOffsetAt,
  labelDrawingItems,
  labelOffsetPatch,
} from "@quorvel/annotations/measuring/labels/movedLabels";
import { newLabelCache } from "@quorvel/annotations/measuring/labels/placement/cache";
import type { PlacedLabel } from "@quorvel/annotations/measuring/labels/placement/labelRequest";
import { labelTextBox, pixelUnits, SHEET_LABEL_SIZES } from "@quorvel/annotations/measuring/labels/placement/sizes";
import {
  type MeasureOverlay,
  type MeasureOverlayOptions,
  measureFigures,
  measureOverlayInPieces,
  measureOverlayItems,
} from "@quorvel/annotations/measuring/takeoff/measureOverlay";
import { countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { type Annotation, isShownMarkup, type LineMarkup } from "@quorvel/annotations/model/markupRecord";
import type { MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import { countNumbers } from "@quorvel/annotations/model/quantities/countSummary";
import type { ViewportSet } from "@quorvel/annotations/model/quantities/viewports";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { Point, Quad, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectFromPoints } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { DraftLabelContext } from "@quorvel/tools/drawing/labelledDraft";
import type { ThumbnailMeasures } from "../../engine/takeoffController";
import { shownScaleText } from "../../markups/rows/scaleTexts";
import type { TakeoffHost } from "./takeoffHost";

const MAX_TEXT_LINES = 5000;
/** How far beside its line a caption still counts as standing on it. */
const ON_LINE = 0.001;

/** With more the page answers input while they are placed, and its thumbnail shows them where they stand. */
const MANY_LABELS = 1000;
const SLICE_MS = 8;

interface Layout {
  readonly unitsPerPixel: number;
  /** All that it was worked out from. */
  readonly sources: readonly unknown[];
  /** Those among that. */
  readonly markups: readonly Annotation[];
  readonly overlay: MeasureOverlay;
}

/** What a page shows while its labels are being placed. */
interface AwaitedLayout extends Layout {
  /** They can't be placed as things are: only a change is worth another try. */
  readonly hasFailed?: true;
}

const measuredLists = new WeakMap<readonly Annotation[], boolean>();

/** A page gives the same list until one of its markups changes, and each paint asks. */
export function holdsMeasurements(markups: readonly Annotation[]): boolean {
  const holds = measuredLists.get(markups) ?? markups.some(isMeasured);
  measuredLists.set(markups, holds);
  return holds;
}

/** Places the labels of measurements on the pages, where they cover neither text nor each other. */
export class PageLabels {
  /** How far labels that are being dragged stand from their homes, by markup id. */
  readonly dragOffsets = new Map<string, Point>();
  /** The last layout of each page. */
  readonly #layouts = new Map<PageIndex, Layout>();
  /** Pages whose layout still holds: a frame asks for it several times. */
  readonly #fresh = new Set<PageIndex>();
  readonly #awaited = new Map<PageIndex, AwaitedLayout>();
  /** Apart from that of the pages, where it would take the place of what is known at their zoom. */
  readonly #thumbnailCache = newLabelCache();
  /** The lines of text on each page that was asked for. */
  #textLines = new Map<PageIndex, readonly Rect[]>();
  /** The pages whose text isn't there yet, or can't be read. */
  #unread = new Set<PageIndex>();

  constructor(
    private readonly host: TakeoffHost,
    private readonly viewports: ViewportSet,
  ) {}

  placedOn(page: PageIndex): readonly PlacedLabel[] {
    return this.#layouts.get(page)?.overlay.labels ?? [];
  }

  layout(page: PageIndex, unitsPerPixel: number): MeasureOverlay {
    const known = this.#layouts.get(page);
    if (known?.unitsPerPixel === unitsPerPixel && this.#fresh.has(page)) return known.overlay;
    const { host } = this;
    const markups = host.hasMeasurements(page) ? host.drawable(page) : [];
    const isEmpty = markups.length === 0;
    const options = {
      ...this.#options(page),
      unitsPerPixel,
      obstacles: isEmpty ? [] : [...this.#readTextLines(page), ...host.handleBoxes(page, unitsPerPixel)],
      viewports: measureStore.get().showViewports ? this.viewports.onPage(page) : [],
      dragOffsets: this.dragOffsets,
      keepLabels: new Set(isEmpty ? [] : host.selectedIds()),
    };
    // A page with thousands of labels is painted in many steps, and again for each marker over it.
    const sources = sourcesOf(markups, options);
    const isSame = known !== undefined && isSameList(known.sources, sources);
    const atThisZoom = known?.unitsPerPixel === unitsPerPixel ? known.markups : [];
    if (!isSame && this.#canWait(markups, atThisZoom)) {
      return this.#placeInPieces(page, options, { unitsPerPixel, sources, markups });
    }
    const overlay = isSame ? known.overlay : measureOverlayItems(markups, options);
    this.#awaited.delete(page);
    this.#layouts.set(page, { unitsPerPixel, sources, markups, overlay });
    this.#fresh.add(page);
    queueMicrotask(() => this.#fresh.delete(page));
    return overlay;
  }

  /** A person who changes a few markups, or drags a label, wants to see that at once. */
  #canWait(markups: readonly Annotation[], before: readonly Annotation[]): boolean {
    const count = countLabelled(markups);
    if (count <= MANY_LABELS) return false;
    return count - countLabelled(before) > MANY_LABELS || (this.dragOffsets.size === 0 && isSameList(markups, before));
  }

  /** Gives what is shown until thousands of labels have their places: those that are placed already stay there. */
  #placeInPieces(page: PageIndex, options: LayoutOptions, facts: Omit<Layout, "overlay">): MeasureOverlay {
    const awaited = this.#awaited.get(page);
    if (awaited && isSameList(awaited.sources, facts.sources)) return awaited.overlay;
    const { unitsPerPixel, markups } = facts;
    const labels = this.placedOn(page);
    const overlay = { ops: standingItems(markups, labels, options), labels };
    this.#awaited.set(page, { ...facts, overlay });
    if (awaited?.unitsPerPixel === unitsPerPixel && !awaited.hasFailed) return overlay; // their places are under way
    this.#awaitPlaces(page, options, facts).catch((error) => {
      console.error("The labels of a page could not be placed:", error);
      if (this.#awaited.get(page)?.unitsPerPixel !== unitsPerPixel) return;
      this.#awaited.set(page, { ...facts, overlay, hasFailed: true });
      this.host.invalidate(page); // its markups may have changed meanwhile
    });
    return overlay;
  }

  async #awaitPlaces(page: PageIndex, options: LayoutOptions, facts: Omit<Layout, "overlay">): Promise<void> {
    const isAwaited = () => {
      return this.#awaited.get(page)?.unitsPerPixel === facts.unitsPerPixel && this.host.isInFront();
    };
    const pause = pauseEvery(SLICE_MS);
    const overlay = await measureOverlayInPieces(facts.markups, options, async () => {
      await pause();
      return isAwaited();
    });
    if (!overlay || !isAwaited()) return;
    this.#awaited.delete(page);
    const before = this.#layouts.get(page);
    this.#layouts.set(page, { ...facts, overlay });
    const areMarkupsAsBefore =
      before?.unitsPerPixel === facts.unitsPerPixel && isSameList(before.markups, facts.markups);
    if (areMarkupsAsBefore) this.host.overlayChanged(page);
    else this.host.invalidate(page);
  }

  /** What is shown with these markups of a page, their labels where they stand. */
  itemsOf(
    page: PageIndex,
    unitsPerPixel: number,
    markups: readonly Annotation[],
    labels = this.placedOn(page),
  ): readonly DrawingItem[] {
    return standingItems(markups, labels, { ...this.#options(page), unitsPerPixel });
  }

  #options(page: PageIndex): Omit<MeasureOverlayOptions, "unitsPerPixel"> {
    const { host } = this;
    const geometry = host.geometry(page);
    return {
      ...SHEET_LABEL_SIZES,
      bounds: geometry?.cropBox,
      viewRotation: host.shownRotation(page) ?? geometry?.rotation,
      scaleText: shownScaleText,
      allForCounts: host.store.all(),
    };
  }

  /** Empty until the page's text is there; then the page is laid out again. */
  #readTextLines(page: PageIndex): readonly Rect[] {
    const known = this.#textLines.get(page);
    if (known) return known;
    const pages = this.#textLines;
    pages.set(page, []);
    this.#unread.add(page);
    this.host.text?.get(page).then(
      ({ lines }) => {
        if (pages !== this.#textLines) return;
        this.#unread.delete(page);
        if (lines.length === 0) return;
        pages.set(
          page,
          lines.slice(0, MAX_TEXT_LINES).map(({ quad }) => rectFromPoints(quad)),
        );
        this.host.invalidate(page);
      },
      () => {}, // labels keep clear of no text there
    );
    return [];
  }

  /** The lines of text on the pages that were shown. */
  knownTextLines(): ReadonlyMap<PageIndex, readonly Rect[]> {
    return new Map([...this.#textLines].filter(([page]) => !this.#unread.has(page)));
  }

  /** The pages moved: what was known of each no longer holds. */
  forgetPages(): void {
    this.#layouts.clear();
    this.#awaited.clear();
    this.#fresh.clear();
    this.#textLines = new Map();
    this.#unread = new Set();
  }

  draftContext(page: PageIndex): DraftLabelContext {
    const labels = this.placedOn(page).filter(({ collapsed }) => !collapsed);
    const { bounds, viewRotation } = this.#options(page);
    return {
      ...SHEET_LABEL_SIZES,
      bounds,
      viewRotation,
      obstacles: [...this.#readTextLines(page), ...labels.map(({ box }) => box)],
      others: this.host.drawable(page),
    };
  }

  thumbnail(page: PageIndex, unitsPerPixel: number): ThumbnailMeasures {
    const { host } = this;
    const markups = host.drawable(page);
    const isCrowded = countLabelled(markups) > MANY_LABELS;
    const { ops, labels } = isCrowded
      ? { ops: this.itemsOf(page, unitsPerPixel, markups), labels: this.placedOn(page) }
      : measureOverlayItems(markups, {
          ...this.#options(page),
          viewRotation: host.geometry(page)?.rotation,
          unitsPerPixel,
          labelCache: this.#thumbnailCache,
          obstacles: this.#textLines.get(page),
        });
    const markers = markups.filter(isCountMarker).filter(isShownMarkup);
    const numbered = markers.filter((marker) => countStyleOf(marker).numbered);
    const numbers = numbered.length > 0 ? countNumbers(host.store.all()) : null;
    return {
      ops,
      labels: labels.filter(({ collapsed }) => !collapsed).length,
      markers: markers.length,
      numbers: numbered.map(({ id }) => numbers?.get(id) ?? 0),
      placed: labels,
    };
  }

  /** The corners of the label that a markup shows. */
  ringOf({ id, page }: Annotation): Quad | null {
    const label = this.placedOn(page).find((placed) => placed.id === id);
    if (!label || label.collapsed) return null;
    return label.angle ? boxCorners(labelTextBox(label), label.angle) : boxCorners(label.box);
  }

  /** Keeps the labels of lines that are too short for them where they found room past an end. */
  captionPatches(markups: readonly Annotation[]): Map<string, MarkupPatch> {
    const patches = new Map<string, MarkupPatch>();
    for (const [page, lines] of groupBy(markups.filter(isWithoutOwnPlace), (line) => line.page)) {
      // One layout for all: each takes the longer the more labels the page has.
      const ids = new Set(lines.map(({ id }) => id));
      const others = this.host.drawable(page).filter(({ id }) => !ids.has(id));
      const { labels } = measureOverlayItems([...others, ...lines], {
        ...this.#options(page),
        unitsPerPixel: this.#layouts.get(page)?.unitsPerPixel ?? 1,
        obstacles: this.#readTextLines(page),
      });
      const placed = new Map(labels.map((label) => [label.id, label]));
      for (const line of lines) {
        const label = placed.get(line.id);
        const patch = label?.caption ? pastEndPatch(line, label) : null;
        if (patch) patches.set(line.id, patch);
      }
    }
    return patches;
  }
}

type LayoutOptions = MeasureOverlayOptions &
  Required<Pick<MeasureOverlayOptions, "obstacles" | "viewports" | "dragOffsets" | "keepLabels">>;

function standingItems(
  markups: readonly Annotation[],
  labels: readonly PlacedLabel[],
  options: MeasureOverlayOptions,
): readonly DrawingItem[] {
  const ids = new Set(markups.map(({ id }) => id));
  const own = labels.filter(({ id }) => ids.has(id));
  return [...measureFigures(markups, options), ...labelDrawingItems(own, pixelUnits(options))];
}

function countLabelled(markups: readonly Annotation[]): number {
  return markups.filter((markup) => isMeasured(markup) && !isCountMarker(markup)).length;
}

function sourcesOf(markups: readonly Annotation[], options: LayoutOptions): readonly unknown[] {
  const { unitsPerPixel, viewRotation, bounds } = options;
  const { obstacles, viewports, dragOffsets, keepLabels, scaleText } = options;
  return [
    ...[unitsPerPixel, viewRotation, bounds?.x1, bounds?.y1, bounds?.x2, bounds?.y2],
    markups.some(isCountMarker) ? options.allForCounts : null,
    ...markups,
    ...obstacles.flatMap(({ x1, y1, x2, y2 }) => [x1, y1, x2, y2]),
    ...viewports.flatMap((viewport) => [viewport, scaleText?.(viewport.scale)]),
    ...Array.from(dragOffsets).flat(),
    ...keepLabels,
  ];
}

function isWithoutOwnPlace(markup: Annotation): markup is LineMarkup {
  if (markup.type !== "line" || !isMeasured(markup)) return false;
  const offset = markup.caption?.offset;
  return !offset || (offset.x === 0 && offset.y === 0);
}

function pastEndPatch(line: LineMarkup, { box, home }: PlacedLabel): MarkupPatch | null {
  const centre = rectCentre(box);
  const place = captionOffsetAt(line, centre);
  const isPastEnd =
    place !== null && Math.abs(place.y) <= ON_LINE && Math.abs(place.x) >= pointDistance(line.start, line.end) / 2;
  return isPastEnd ? labelOffsetPatch(line, centre, home) : null;
}

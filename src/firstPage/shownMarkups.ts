/*
 * Works out which markups and measure overlay a page shows, and keeps the result until something
 * it was made from changes. Drawing, overlay and label corners are all read from one ShownPage, so
 * they come from the same layout. To make it, the tool manager gives the markups as shown, the
 * measures are laid out from these, and only then are captions hidden and the markups fitted to
 * the placed labels. The overlay of the tools is added afresh at each call and isn't kept.
 */
import { boxCorners } from "@quorvel/annotations/geometry/bounds";
import { hideMeasureCaption } from "@quorvel/annotations/measuring/labels/movedLabels";
import { applyLabelFit, labelTextBox } from "@quorvel/annotations/measuring/labels/placement";
import type { Viewport } from "@quorvel/annotations/measuring/quantities";
import {
  type MeasureOverlay,
  type MeasureOverlayOptions,
  measureOverlayItems,
} from "@quorvel/annotations/measuring/takeoff";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store";
import { pageScaleFromMeasure } from "@quorvel/annotations/pdf/pageMeasures";
import type { PageRotation, Quad, Rect } from "@quorvel/core/geometry";
import { isSameList } from "@quorvel/core/isSameList";
import type { ToolManager } from "@quorvel/tools/drawing/toolManager";
import type { MarkupSource } from "@quorvel/viewer/layers/markup-and-highlight";

interface ShownPage {
  /** What it was made from. */
  readonly from: readonly unknown[];
  readonly markups: readonly Annotation[];
  readonly measures: MeasureOverlay;
}

interface Surroundings {
  boundsOf(page: number): Rect;
  /** How the page is shown. */
  rotationOf(page: number): PageRotation;
  viewportsOn(page: number): readonly Viewport[];
}

/** The markups as the pages show them: the labels of measurements stand where there is room, and lines open round them. */
export class ShownMarkups implements MarkupSource {
  readonly #pages = new Map<number, ShownPage>();
  /**
   * Keyed by the markup object, so a markup replaced by a new object is worked out again, and an
   * entry doesn't keep its markup alive.
   */
  readonly #withoutCaption = new WeakMap<Annotation, Annotation | null>();

  constructor(
    private readonly store: AnnotationStore,
    private readonly manager: ToolManager,
    private readonly surroundings: Surroundings,
  ) {}

  annotationsOn(page: number, unitsPerPixel: number): readonly Annotation[] {
    return this.#shown(page, unitsPerPixel).markups;
  }

  overlayOn(page: number, unitsPerPixel: number) {
    return [...this.#shown(page, unitsPerPixel).measures.ops, ...this.manager.overlay(page, unitsPerPixel)];
  }

  /** The corners of the label that a measured markup shows. */
  labelCorners({ id, page }: Annotation, zoom: number): Quad | null {
    // Zoom 2 asks for 0.5 units per pixel. Just one result is kept for a page, so asking with
    // another scale makes the page again and replaces it.
    const label = this.#shown(page, 1 / zoom).measures.labels.find((placed) => placed.id === id);
    if (!label || label.collapsed) return null;
    return boxCorners(labelTextBox(label), label.angle);
  }

  #shown(page: number, unitsPerPixel: number): ShownPage {
    const previews = this.manager.active?.previews ?? [];
    const viewports = this.surroundings.viewportsOn(page);
    const viewRotation = this.surroundings.rotationOf(page);
    // Previews and viewports are spread into the list, so one more, one less or another object
    // among them counts as a change.
    const from = [unitsPerPixel, viewRotation, this.store.onPage(page), ...previews, ...viewports];
    const known = this.#pages.get(page);
    if (known && isSameList(known.from, from)) return known;
    const made = { from, ...this.#make(page, { unitsPerPixel, viewRotation, viewports }) };
    this.#pages.set(page, made);
    return made;
  }

  #make(page: number, view: MeasureOverlayOptions): Pick<ShownPage, "markups" | "measures"> {
    const markups = this.manager.shownOn(page, this.store.onPage(page));
    const measures = measureOverlayItems(markups, {
      ...view,
      allForCounts: this.store.all(),
      scaleText: (scale) => pageScaleFromMeasure(scale)?.label ?? "",
      bounds: this.surroundings.boundsOf(page),
    });
    // The measures above needed the markups with their captions. A markup for which nothing
    // remains, given as null, isn't drawn at all.
    const drawn = markups.map((markup) => this.#hideCaption(markup)).filter((markup) => markup !== null);
    return { markups: applyLabelFit(drawn, measures.labels), measures };
  }

  /** One object for each markup, so that its drawing can be kept too. */
  #hideCaption(markup: Annotation): Annotation | null {
    const known = this.#withoutCaption.get(markup);
    // Null is a kept answer too; only undefined means that this markup hasn't been worked out yet.
    if (known !== undefined) return known;
    const hidden = hideMeasureCaption(markup);
    this.#withoutCaption.set(markup, hidden);
    return hidden;
  }
}

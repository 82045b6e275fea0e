import type { DrawingItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { markupDrawingList } from "@quorvel/annotations/drawing/drawing-lists/markupDrawingList";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Matrix, PageView, Point } from "@quorvel/core/geometry/geometry";
import { viewSize } from "@quorvel/core/geometry/page";
import { ORIGIN } from "@quorvel/core/geometry/point";
import { isSameList } from "@quorvel/core/isSameList";
import type { BackdropPainter, CanvasContext } from "../../painting/canvas";
import { paintDrawingList } from "../../painting/paintDrawingList";
import { DataImageCache, type PictureSource } from "../../painting/paintImage";
import { askedFontsSettled } from "../../painting/textMeasurer";
import { freeCanvas } from "../../rendering/picture-cache/freeCanvas";
import { remapPageMap } from "../../rendering/remapPageMap";
import type { PageImage } from "../../viewer/page-pictures/pictureSlot";
import { type OverlaySettings, PageOverlays } from "../pageOverlays";
import { DrawingLists } from "./drawingLists";
import { GradualPicture, LargeEdit, type MovedPicture, pixelShift } from "./largeEdit";
import { MarkupPainter, type Paint, pageArea, wholeCanvas } from "./markupPainter";
import type { LivePreview, MarkupPictures, MarkupSource } from "./markupSource";
import { isLongInk, paintingWork, piecesOf } from "./paintingWork";

export interface MarkupLayerSettings extends OverlaySettings {
  readonly draw?: typeof markupDrawingList;
  readonly images?: PictureSource;
}

/** The markups below and above those being edited, painted once for as long as the edit goes on. */
interface KeptCanvases {
  readonly ids: string;
  readonly key: readonly unknown[];
  readonly matrix: Matrix;
  readonly width: number;
  readonly height: number;
  readonly below: HTMLCanvasElement | null;
  readonly above: HTMLCanvasElement | null;
}

/** The markups of a page with thousands of them, without what the tools show over them. */
interface RestingPicture {
  readonly canvas: HTMLCanvasElement;
  readonly key: readonly unknown[];
  /** How many of its pixels are there by now. */
  pixels: number;
}

/** A resting picture that is still being painted. */
interface ComingPicture {
  readonly place: readonly unknown[];
  readonly markups: readonly Annotation[];
  /** What the source's key for them was. */
  readonly content: unknown;
  readonly picture: GradualPicture;
}

/** More are painted over several frames. */
const MARKUPS_A_STEP = 1000;
/** How long one frame goes on painting thousands. */
const SLICE_MS = 8;

/** Paints the markups of each page, what is being edited, and what the tools show over all of it. */
export class MarkupCanvasLayer extends PageOverlays {
  readonly id = "markup";
  readonly zIndex = 30;
  override readonly holdsOnZoom = true;

  #source: MarkupSource;
  #backdropOf: ((page: number) => readonly PageImage[]) | null = null;
  readonly #images: PictureSource;
  readonly #lists: DrawingLists;
  readonly #painter: MarkupPainter;
  readonly #kept = new Map<number, KeptCanvases>();
  /** The markups of pages with thousands of them, until they change. */
  readonly #painted = new Map<number, { readonly unitsPerPixel: number; readonly markups: readonly Annotation[] }>();
  /** Pages with thousands of markups that were just changed. */
  readonly #changed = new Set<number>();
  readonly #resting = new Map<number, RestingPicture>();
  /** The resting pictures that are still being painted. */
  readonly #coming = new Map<number, ComingPicture>();
  readonly #largeEdits = new Map<number, LargeEdit>();
  /** Pages whose last paint read the page picture. */
  #blended = new Set<number>();
  #awaitsFonts = false;

  constructor(source: MarkupSource, settings: MarkupLayerSettings = {}) {
    super(settings);
    this.#source = source;
    this.#lists = new DrawingLists(settings.draw ?? markupDrawingList, () => this.#repaintWithFonts());
    this.#images = settings.images ?? new DataImageCache(() => this.invalidate());
    this.#painter = new MarkupPainter(this.#lists, this.#images, (error) => this.reportError(error));
  }

  /** How many markups were skipped because they lie off their canvas. */
  get culled(): number {
    return this.#painter.culled;
  }

  get blendedPages(): number[] {
    return [...this.#blended];
  }

  /** The pages whose resting markups are kept painted. */
  get keptPages(): number[] {
    return [...this.#kept.keys()];
  }

  /** How many drawing lists were made, and how often one was used again. */
  get builds(): number {
    return this.#lists.builds;
  }

  get reused(): number {
    return this.#lists.reused;
  }

  setSource(source: MarkupSource): void {
    this.#source = source;
    this.#images.leaveDrawing?.();
    this.invalidate();
  }

  /** Gives the pictures under a page's markups, the topmost first, for what is blended with them. */
  setBackdrop(backdropOf: (page: number) => readonly PageImage[]): void {
    this.#backdropOf = backdropOf;
    this.invalidate();
  }

  /** Has markups painted with their own looks. */
  setPictures(pictures: MarkupPictures | null): void {
    this.#painter.pictures = pictures;
    this.invalidate();
  }

  /** Most pages have nothing to paint, and a canvas over each would cost as much as the page's own picture. */
  override hasContent(page: number): boolean {
    const source = this.#source;
    // Asked as for painting: a source may lay out labels for each zoom.
    const unitsPerPixel = 1 / (this.viewOf(page)?.zoom ?? 1);
    return (
      this.#markupsOn(page, unitsPerPixel).length > 0 ||
      !!source.liveOn?.(page, unitsPerPixel) ||
      (source.overlayOn?.(page, unitsPerPixel).length ?? 0) > 0
    );
  }

  protected override waitsAFrame(page: number): boolean {
    return this.#changed.delete(page);
  }

  /** Thousands of markups would hold up input, but what is being edited is painted at once. */
  protected override paintStepsOf(page: number): number {
    const unitsPerPixel = 1 / (this.viewOf(page)?.zoom ?? 1);
    if (this.#source.liveOn?.(page, unitsPerPixel) || this.#restingOn(page)) return 1;
    this.#dropResting(page);
    return Math.ceil(paintingWork(this.#markupsOn(page, unitsPerPixel)) / MARKUPS_A_STEP) || 1;
  }

  protected override prepare(page: number, view: PageView, matrix: Matrix, canvas: HTMLCanvasElement): boolean {
    const unitsPerPixel = 1 / view.zoom;
    if (this.#source.liveOn?.(page, unitsPerPixel) || this.#restingOn(page)) return true;
    const markups = this.#markupsOn(page, unitsPerPixel);
    if (piecesOf(markups) <= MARKUPS_A_STEP) return true;
    const place = this.#placeOf(page);
    let coming = this.#coming.get(page);
    if (coming?.markups !== markups || !isSameList(coming.place, place)) {
      // Single long lines can't be painted bit by bit, but part of the page by part.
      if (markups.some(isLongInk)) return true;
      this.#dropResting(page);
      const picture = this.#wholePicture(page, view, matrix, canvas, markups);
      coming = { place, markups, content: this.#source.keyOn?.(page), picture };
      this.#coming.set(page, coming);
    }
    const { picture, content } = coming;
    picture.paintUntil(performance.now() + SLICE_MS);
    if (!picture.isDone) return false;
    this.#coming.delete(page);
    this.#resting.set(page, {
      canvas: picture.canvas,
      key: [...place, content],
      pixels: canvas.width * canvas.height,
    });
    return true;
  }

  #wholePicture(
    page: number,
    view: PageView,
    matrix: Matrix,
    canvas: HTMLCanvasElement,
    markups: readonly Annotation[],
  ): GradualPicture {
    const paint = {
      matrix,
      canvas,
      shown: { unitsPerPixel: 1 / view.zoom, viewRotation: view.rotation },
      backdrop: this.#backdropPainter(page, canvas),
    };
    return this.#gradualPicture(paint, markups);
  }

  /** A source works them out anew each time, which takes long for thousands; a paint in steps needs them for each. */
  #markupsOn(page: number, unitsPerPixel: number): readonly Annotation[] {
    const known = this.#painted.get(page);
    if (known?.unitsPerPixel === unitsPerPixel) return known.markups;
    const markups = this.#source.annotationsOn(page, unitsPerPixel);
    if (paintingWork(markups) > MARKUPS_A_STEP) this.#painted.set(page, { unitsPerPixel, markups });
    return markups;
  }

  /** Has what the tools show painted anew. The markups under it are the same. */
  overlayChanged(page: number): void {
    const coming = this.#coming.get(page);
    const isComing = coming !== undefined && coming.content === this.#source.keyOn?.(page);
    if (this.#restingOn(page) || isComing || this.#largeEdits.has(page)) super.invalidate(page);
    else this.invalidate(page);
  }

  backdropChanged(page: number): void {
    if (!this.#blended.has(page)) return;
    this.#dropKept(page);
    this.invalidate(page);
  }

  override invalidate(page?: number): void {
    if (page === undefined) {
      for (const kept of [...this.keptPages, ...this.#largeEdits.keys()]) this.#dropKept(kept);
      for (const resting of [...this.#resting.keys(), ...this.#coming.keys()]) this.#dropResting(resting);
      this.#lists.clear();
    } else this.#dropResting(page);
    for (const changed of page === undefined ? this.#painted.keys() : [page]) {
      if (this.#painted.delete(changed)) this.#changed.add(changed);
    }
    super.invalidate(page);
  }

  override unmount(page: number): void {
    super.unmount(page);
    this.#dropResting(page);
    this.#painted.delete(page);
    this.#changed.delete(page);
    this.#dropKept(page);
    this.#blended.delete(page);
  }

  remapPages(oldToNew: ReadonlyMap<number, number>): void {
    for (const page of [...this.#resting.keys(), ...this.#coming.keys()]) this.#dropResting(page);
    this.#painted.clear();
    this.#changed.clear();
    this.rekeyMounted(oldToNew);
    const { held, dropped } = remapPageMap(this.#kept, oldToNew);
    for (const page of dropped) this.#dropKept(page);
    this.#kept.clear();
    for (const [page, kept] of held) this.#kept.set(page, kept);
    this.#blended = new Set([...this.#blended].flatMap((page) => oldToNew.get(page) ?? []));
  }

  protected override paintPage(
    context: CanvasContext,
    page: number,
    view: PageView,
    matrix: Matrix,
    canvas: HTMLCanvasElement,
  ): void {
    const unitsPerPixel = 1 / view.zoom;
    const wasBlended = this.#blended.delete(page);
    const backdrop = this.#backdropPainter(page, canvas);
    const shown = { unitsPerPixel, viewRotation: view.rotation };
    const cull = this.paintCull;
    // What another part of the canvas was blended with still shows.
    if (cull && wasBlended) this.#blended.add(page);
    const area = pageArea(matrix, cull && !cull.isOutside ? cull.rect : wholeCanvas(canvas));
    const paint: Paint = { context, matrix, canvas, shown, backdrop, cull, area };
    const markups = this.#markupsOn(page, unitsPerPixel);
    const live = this.#source.liveOn?.(page, unitsPerPixel);
    if (live && (live.shift || piecesOf(markups) > MARKUPS_A_STEP)) {
      this.#paintLargeEdit(page, paint, markups, live);
      if (wasBlended) this.#blended.add(page);
    } else if (live) {
      const { below, above } = this.#keptCanvases(page, paint, markups, live, wasBlended);
      if (below) context.drawImage(below, 0, 0);
      this.#painter.paint(paint, live.annotations);
      if (above) context.drawImage(above, 0, 0);
    } else {
      this.#dropKept(page);
      const resting = this.#restingOn(page) ?? this.#coming.get(page)?.picture.canvas;
      if (resting) {
        context.drawImage(resting, 0, 0);
        if (wasBlended) this.#blended.add(page);
      } else {
        this.#painter.paint(paint, markups);
        if (paintingWork(markups) > MARKUPS_A_STEP) this.#keepResting(page, paint);
      }
    }
    this.#paintOverlay(paint, page);
  }

  /** Lays texts out anew once their own fonts are there. */
  #repaintWithFonts(): void {
    if (this.#awaitsFonts) return;
    this.#awaitsFonts = true;
    void askedFontsSettled().then(() => {
      this.#awaitsFonts = false;
      this.invalidate();
    });
  }

  #paintOverlay(paint: Paint, page: number): void {
    try {
      this.#painter.paintOverlay(paint, this.#source.overlayOn?.(page, paint.shown.unitsPerPixel) ?? []);
    } catch (error) {
      this.reportError(error);
    }
  }

  /** Draws what the page shows, white where it shows nothing yet. */
  #backdropPainter(page: number, canvas: HTMLCanvasElement): BackdropPainter | null {
    const backdropOf = this.#backdropOf;
    if (!backdropOf) return null;
    return (context) => {
      this.#blended.add(page);
      const ratio = this.pixelRatioOf(page);
      const { x1 = 0, y1 = 0 } = this.areaOf(page) ?? {};
      for (const { image, x, y, width, height } of backdropOf(page)) {
        context.drawImage(image, (x - x1) * ratio, (y - y1) * ratio, width * ratio, height * ratio);
      }
      context.fillStyle = "#ffffff";
      context.fillRect(0, 0, canvas.width, canvas.height);
    };
  }

  #keptCanvases(
    page: number,
    paint: Paint,
    markups: readonly Annotation[],
    live: LivePreview,
    wasBlended: boolean,
  ): Pick<KeptCanvases, "below" | "above"> {
    const { matrix, canvas } = paint;
    const { width, height } = canvas;
    const ids = [...live.ids].sort().join("\n");
    const kept = this.#kept.get(page);
    const isSameCanvas = kept?.width === width && kept.height === height && isSameList(kept.matrix, matrix);
    if (kept && isSameCanvas && kept.ids === ids && isSameList(kept.key, live.key)) {
      if (wasBlended) this.#blended.add(page);
      return kept;
    }
    this.#dropKept(page);
    const firstLive = markups.findIndex(({ id }) => live.ids.has(id));
    const split = firstLive < 0 ? markups.length : firstLive;
    const resting = (part: readonly Annotation[]) => part.filter(({ id }) => !live.ids.has(id));
    const below = this.#paintedApart(paint, resting(markups.slice(0, split)));
    const above = this.#paintedApart(paint, resting(markups.slice(split)));
    this.#kept.set(page, { ids, key: [...live.key], matrix, width, height, below, above });
    return { below, above };
  }

  #paintedApart(paint: Paint, markups: readonly Annotation[]): HTMLCanvasElement | null {
    if (markups.length === 0) return null;
    const canvas = this.newCanvas();
    canvas.width = paint.canvas.width;
    canvas.height = paint.canvas.height;
    const context = canvas.getContext("2d");
    if (!context) return null;
    const area = pageArea(paint.matrix, wholeCanvas(canvas));
    this.#painter.paint({ ...paint, context, canvas, cull: null, area }, markups);
    return canvas;
  }

  /** Where the page's canvas lies, and what is on it. */
  #restingKey(page: number): readonly unknown[] {
    return [...this.#placeOf(page), this.#source.keyOn?.(page)];
  }

  #placeOf(page: number): readonly unknown[] {
    const { zoom, rotation } = this.viewOf(page) ?? {};
    const { x1, y1 } = this.areaOf(page) ?? {};
    const { width, height } = this.canvasOf(page) ?? {};
    return [zoom, rotation, x1, y1, width, height];
  }

  /** The picture of the page's markups, if there is a whole one that still holds. */
  #restingOn(page: number): HTMLCanvasElement | null {
    const resting = this.#resting.get(page);
    if (!resting || resting.pixels < resting.canvas.width * resting.canvas.height) return null;
    return isSameList(resting.key, this.#restingKey(page)) ? resting.canvas : null;
  }

  /** Takes over the part of a page that was just painted. */
  #keepResting(page: number, { canvas, cull }: Paint): void {
    const key = this.#restingKey(page);
    const before = this.#resting.get(page);
    if (!before || !isSameList(before.key, key)) this.#dropResting(page);
    const resting = this.#resting.get(page) ?? { canvas: this.#canvasLike(canvas), key, pixels: 0 };
    this.#resting.set(page, resting);
    if (cull?.isOutside) return;
    const { x1, y1, x2, y2 } = cull?.rect ?? wholeCanvas(canvas);
    const [across, down] = [x2 - x1, y2 - y1];
    if (across <= 0 || down <= 0) return;
    resting.canvas.getContext("2d")?.drawImage(canvas, x1, y1, across, down, x1, y1, across, down);
    resting.pixels += across * down;
  }

  #dropResting(page: number): void {
    for (const canvas of [this.#resting.get(page)?.canvas, this.#coming.get(page)?.picture.canvas]) {
      if (canvas) freeCanvas(canvas);
    }
    this.#resting.delete(page);
    this.#coming.delete(page);
  }

  /** Until all that the edit needs is painted, the page's markups are shown as they were before it. */
  #paintLargeEdit(page: number, paint: Paint, markups: readonly Annotation[], live: LivePreview): void {
    const { context, canvas, matrix } = paint;
    const edit = this.#largeEditOn(page, paint, markups, live);
    const shift = live.shift ? pixelShift(matrix, live.shift.by) : null;
    const reach = this.#isWhole(page) ? Number.POSITIVE_INFINITY : Math.min(canvas.width, canvas.height) / 8;
    const paintAt = (at: Point) => this.#movedPicture(page, paint, live, at);
    edit.advance(performance.now() + SLICE_MS, shift, reach, paintAt);
    const isShown = edit.rest?.isDone !== false && (!shift || edit.moved !== null);
    if (isShown) {
      if (edit.rest) context.drawImage(edit.rest.canvas, 0, 0);
      if (!shift) this.#painter.paint(paint, live.annotations);
      else if (edit.moved) {
        const { picture, at } = edit.moved;
        context.drawImage(picture.canvas, shift.x - at.x, shift.y - at.y);
      }
    } else {
      const before = this.#resting.get(page)?.canvas ?? edit.rest?.canvas;
      if (before) context.drawImage(before, 0, 0);
    }
    if (edit.isPending(shift)) super.invalidate(page);
  }

  #largeEditOn(page: number, paint: Paint, markups: readonly Annotation[], live: LivePreview): LargeEdit {
    const { width, height } = paint.canvas;
    const key = [...live.key, ...paint.matrix, width, height, live.ids.size, live.ids.values().next().value];
    const known = this.#largeEdits.get(page);
    if (known && isSameList(known.key, key)) return known;
    known?.dispose();
    const resting = markups.filter(({ id }) => !live.ids.has(id));
    const edit = new LargeEdit(key, resting.length > 0 ? this.#gradualPicture(paint, resting) : null);
    this.#largeEdits.set(page, edit);
    return edit;
  }

  #isWhole(page: number): boolean {
    const view = this.viewOf(page);
    const area = this.areaOf(page);
    if (!view || !area) return false;
    const { width, height } = viewSize(view);
    return area.x1 <= 0 && area.y1 <= 0 && area.x2 >= width && area.y2 >= height;
  }

  /** When everything moves, the picture of the page is theirs to begin with. */
  #movedPicture(page: number, paint: Paint, live: LivePreview, shift: Point): MovedPicture {
    const edit = this.#largeEdits.get(page);
    const all = edit?.moved || edit?.rest ? null : this.#restingOn(page);
    const at = all ? ORIGIN : shift;
    const content = { at, overlay: live.shift?.overlay, from: all };
    return { at, picture: this.#gradualPicture({ ...paint, backdrop: null }, all ? [] : live.annotations, content) };
  }

  #gradualPicture(
    paint: Pick<Paint, "matrix" | "canvas" | "shown" | "backdrop">,
    markups: readonly Annotation[],
    { at = ORIGIN, overlay = [], from = null }: MovedContent = {},
  ): GradualPicture {
    const canvas = this.#canvasLike(paint.canvas);
    const context = canvas.getContext("2d");
    if (!context) return new GradualPicture(canvas, 0, () => {});
    if (from) context.drawImage(from, 0, 0);
    const [a, b, c, d, e, f] = paint.matrix;
    const matrix: Matrix = [a, b, c, d, e + at.x, f + at.y];
    const apart: Paint = { ...paint, context, canvas, matrix, cull: null, area: pageArea(matrix, wholeCanvas(canvas)) };
    return new GradualPicture(canvas, markups.length + overlay.length, (index) => {
      if (index < markups.length) this.#painter.paint(apart, [markups[index]]);
      else paintDrawingList(context, [overlay[index - markups.length]], matrix, this.#images);
    });
  }

  #canvasLike({ width, height }: HTMLCanvasElement): HTMLCanvasElement {
    return Object.assign(this.newCanvas(), { width, height });
  }

  #dropKept(page: number): void {
    this.#largeEdits.get(page)?.dispose();
    this.#largeEdits.delete(page);
    const kept = this.#kept.get(page);
    if (kept?.below) freeCanvas(kept.below);
    if (kept?.above) freeCanvas(kept.above);
    this.#kept.delete(page);
  }
}

interface MovedContent {
  /** How far they have gone already, in pixels. */
  readonly at?: Point;
  readonly overlay?: readonly DrawingItem[];
  /** What is painted of them already. */
  readonly from?: HTMLCanvasElement | null;
}

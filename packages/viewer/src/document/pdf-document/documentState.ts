/*
 * Ties a renderer's document to its file, its list of pages and what drawing, text and widgets
 * remember. Questions about pages go on to the page list, and closing that list is what makes the
 * drawing count as destroyed. Held pages and widgets follow the list to each new order. The ending
 * runs once, and closes the list before the file, the widgets, the renderer and the worker go.
 */
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { dropDocumentFonts } from "@quorvel/fonts/pdf-fonts/document-fonts/fontCache";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { AdoptingDocument } from "../opening/adoptBytes";
import type { DocumentFile } from "../opening/documentFile";
import type { DocumentOptions } from "../opening/openingOptions";
import type { DrawnDocument } from "../page-render/drawnDocument";
import { RenderState } from "../page-render/renderState";
import { followStreams } from "../renderer/openStreams";
import type { MainWorker, OptionalContentConfig, RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import { TextFontMemory } from "../text-runs/textFontMemory";
import type { TextRunDocument } from "../textRuns";
import type { WidgetDocument } from "../widgets/widgetDocument";
import { WidgetState } from "../widgets/widgetState";
import { heedAutomaticLayers } from "./automaticLayers";
import { HeldPages } from "./heldPages";
import type { PageList } from "./pageList";
import type { PageOrder } from "./pageOrder";

/** All that belongs to one open drawing. The functions that draw and read its pages work on this. */
export class DocumentState implements AdoptingDocument, DrawnDocument, TextRunDocument, WidgetDocument {
  readonly cMapUrl?: string;
  readonly reportScripts: boolean;
  readonly glyphAdvances: boolean;
  readonly held = new HeldPages();
  readonly renderState = new RenderState();
  readonly textState = new TextFontMemory();
  readonly widgetState = new WidgetState();
  optionalContentConfig: Promise<OptionalContentConfig> | null = null;
  #worker: MainWorker | null = null;
  #ending: Promise<void> | null = null;
  readonly #endStreams: () => void;

  constructor(
    readonly rendererDocument: RendererDocument,
    readonly file: DocumentFile,
    readonly pages: PageList,
    { cMapUrl, reportScripts = true, glyphAdvances = true }: DocumentOptions,
  ) {
    this.cMapUrl = cMapUrl;
    this.reportScripts = reportScripts;
    this.glyphAdvances = glyphAdvances;
    this.#endStreams = followStreams(rendererDocument);
    // Wraps the renderer's message handler, so it has to come before the layers are asked for; an
    // earlier answer would pass unchanged.
    heedAutomaticLayers(rendererDocument, file);
  }

  get destroyed(): boolean {
    return this.pages.isClosed;
  }

  get geometry(): readonly PageGeometry[] {
    return this.pages.geometry;
  }

  get sourceMap(): readonly number[] | null {
    return this.pages.sourceMap;
  }

  readPage(page: number): Promise<RendererPage | null> {
    return this.pages.read(page);
  }

  unlessClosed<Result>(step: Promise<Result>): Promise<Result> {
    return this.pages.unlessClosed(step);
  }

  /**
   * Goes by the geometry: also true for a blank page, and for an unread one whose rotation was
   * set.
   */
  isRead(page: number): boolean {
    return this.pages.isCertain(page);
  }

  geometryFrom(objects: PdfObjects): Promise<readonly PageGeometry[] | null> {
    return this.pages.geometryFrom(objects);
  }

  takeGeometry(geometry: readonly PageGeometry[]): void {
    this.pages.takeGeometry(geometry);
  }

  /** False, with nothing changed, for an order that can't be taken, and while the file is read by ranges. */
  reorderPages(order: PageOrder): boolean {
    if (this.destroyed || this.file.ranged) return false;
    const newPlaces = this.pages.reorder(order);
    if (!newPlaces) return false;
    // Read after the reorder, so it has the new order's pages. A held page without a new place
    // that is still among them is no longer held, but isn't cleaned up.
    const remaining = new Set(this.pages.known);
    this.held.movePages(newPlaces, (rendererPage) => !remaining.has(rendererPage));
    this.widgetState.movePages(newPlaces);
    return true;
  }

  /** Takes over the worker that the drawing was opened with. */
  adoptWorker(worker: MainWorker): void {
    // The ending may already be past the point where it destroys the worker, so one that comes
    // late is destroyed here.
    if (this.destroyed) worker.destroy();
    else this.#worker = worker;
  }

  destroy(): Promise<void> {
    this.#ending ??= this.#end();
    return this.#ending;
  }

  async #end(): Promise<void> {
    // First, so that waiting steps fail and new reads are refused before what they use goes away.
    this.pages.close();
    this.renderState.recycler?.destroy();
    if (this.file.objects) dropDocumentFonts(this.file.objects);
    this.file.destroy();
    // A failure of the widgets doesn't keep the renderer from ending, nor does one of the renderer
    // keep the worker and the streams; the caller still gets the error.
    try {
      await this.widgetState.destroy();
    } finally {
      await this.rendererDocument.loadingTask.destroy().finally(() => {
        this.#worker?.destroy();
        this.#endStreams();
      });
    }
  }
}

import type { PageGeometry, PageRotation, Rect, Size } from "@quorvel/core/geometry/geometry";
import { makePageView, viewSize } from "@quorvel/core/geometry/page";
import { loadDocumentCMaps } from "@quorvel/fonts/pdf-fonts/cmaps/documentCMaps";
import type { ByteRangeReader } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { clampZoom, fitZoom } from "../../layout/fitZoom";
import { heldPagesLimit } from "../../rendering/memoryBudget";
import { clampPixelRatio } from "../../rendering/planning/planRenders";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { OperatorListTransfer } from "../../rendering/recycling/operatorListTransfer";
import type { RecyclePlan, RendererRecycler } from "../../rendering/recycling/rendererRecycler";
import type { RenderStats } from "../../rendering/recycling/renderStats";
import { adoptBytes } from "../opening/adoptBytes";
import { cMapLoader } from "../opening/dataFolders";
import { DocumentFile } from "../opening/documentFile";
import { readWholeBytes } from "../opening/wholeBytes";
import { hasBrokenContent } from "../page-render/brokenContent";
import { loadAnnotationFaces } from "../page-render/cjkFaces";
import { walkContent } from "../page-render/contentWalk";
import type { RenderProgressOptions } from "../page-render/drawnDocument";
import { heavyPage } from "../page-render/heavyPages";
import { type DecodedImageSize, decodedImageSizes, drawingListPages } from "../page-render/operatorLists";
import { listTransferStats, startRecycling } from "../page-render/recycling";
import { drawAhead, render } from "../page-render/render";
import type {
  MainWorker,
  OptionalContentConfig,
  RenderContext,
  RendererDocument,
  RendererPage,
} from "../renderer/rendererLibrary";
import type { RendererWorker } from "../renderer/workers";
import type { TextRun, TextRunOptions } from "../textRun";
import { textRuns } from "../textRuns";
import type {
  AppearancePicture,
  FoundAnnotation,
  MarkupAppearance,
  PageWidget,
  PlacedLook,
  WidgetAppearance,
} from "../widgets/widgetRecords";
import { DocumentState } from "./documentState";
import { type NewDocumentOptions, readFirstPages } from "./firstPages";
import { PageList } from "./pageList";
import type { PageSlot } from "./pageOrder";

/** The first page as it is drawn ahead, and its size in the window in CSS pixels. */
export interface FirstPage {
  readonly size: Size;
  readonly picture: Promise<RenderResult>;
}

/** What reads fields and draws annotations. The first picture needs none of it, and doesn't wait for it. */
const loadWidgets = () => import("../widgets");

/** An open drawing, as the rest of the system sees it. Pages are counted from 0, in their present order. */
export class PdfDocument {
  readonly #state: DocumentState;
  /** What the file calls its pages, as it was opened. Empty where it doesn't say, null where that takes long to read. */
  readonly labels: readonly string[] | null;

  private constructor(state: DocumentState, labels: readonly string[] | null) {
    this.#state = state;
    this.labels = labels;
  }

  /** Owns the renderer's document from then on. */
  static async create(rendererDocument: RendererDocument, options: NewDocumentOptions = {}): Promise<PdfDocument> {
    const { cMapUrl, blob, password, fileLength } = options;
    const bytes = options.bytes ?? (await readWholeBytes(rendererDocument, options));
    const reader = options.objects ?? (bytes && PdfObjects.open(bytes, { password }));
    const objects = reader?.trailer ? reader : null;
    const [firstPages, labels] = await Promise.all([
      readFirstPages(rendererDocument, objects, options),
      objects &&
        rendererDocument.getPageLabels().then(
          (names) => names ?? [],
          () => null,
        ),
      objects && cMapUrl && loadDocumentCMaps(objects, cMapLoader(cMapUrl)),
    ]);
    const file = new DocumentFile(objects, bytes, options);
    const state = new DocumentState(rendererDocument, file, new PageList(rendererDocument, file, firstPages), options);
    const size = blob?.size ?? bytes?.length ?? fileLength;
    if (size !== undefined) state.held.limitTo(heldPagesLimit(size));
    else void limitHeldPagesLater(state);
    if (!options.staysRanged) void state.pages.readInBackground();
    return new PdfDocument(state, labels);
  }

  /** For what only the renderer itself can tell. */
  get rendererDocument(): RendererDocument {
    return this.#state.rendererDocument;
  }

  get pageCount(): number {
    return this.#state.geometry.length;
  }

  geometry(page: number): PageGeometry {
    this.#state.pages.checkIndex(page);
    return this.#state.geometry[page];
  }

  /** Turns a page for as long as the drawing is open. Listeners aren't told. */
  setPageRotation(page: number, rotation: PageRotation): void {
    this.#state.pages.setRotation(page, rotation);
  }

  /** Tells of pages that turn out to look otherwise than `geometry` said; the answer ends that. */
  onGeometryChange(listener: (pages: readonly number[]) => void): () => void {
    return this.#state.pages.onGeometryChange(listener);
  }

  /** Takes the look of pages not read yet from a small file with the same pages, when the whole one isn't at hand. */
  takeGeometryFrom(objects: PdfObjects): Promise<void> {
    return this.#state.pages.takeGeometryFrom(objects);
  }

  readAllPages(): Promise<void> {
    return this.#state.pages.readAll();
  }

  /** The renderer's own page, for what only it can tell; null for a blank one. */
  readPage(page: number): Promise<RendererPage | null> {
    return this.#state.readPage(page);
  }

  /**
   * Draws a page's paths on a context in page space, straight from the file and without what these layers hide. False when
   * only the renderer's drawing list tells what is seen; some paths may be drawn then.
   */
  async walkContent(page: number, context: RenderContext, layers: OptionalContentConfig | null): Promise<boolean> {
    const rendererPage = await this.readPage(page);
    return rendererPage !== null && walkContent(this.#state.file.objects, rendererPage, context, layers);
  }

  /** A token that brings the page back after it was removed; null for a blank page and for one that there isn't. */
  pageSlot(page: number): PageSlot | null {
    return this.#state.pages.slot(page);
  }

  /**
   * Takes a new order of pages: for each, its old place, or null for a blank one and for one that the slot under its
   * new place brings back. False, with nothing changed, when that can't be done; else all geometry has to be asked anew.
   */
  remapPages(
    newToOld: readonly (number | null)[],
    blankSize?: Size | null,
    slots?: ReadonlyMap<number, PageSlot>,
  ): boolean {
    return this.#state.reorderPages({ newToOld, blankSize: blankSize ?? undefined, slots });
  }

  removePages(pages: readonly number[]): boolean {
    const all = this.#state.geometry.map(({ index }) => index);
    if (pages.length === 0 || !pages.every((page) => page in all)) return false;
    const removed = new Set(pages);
    return this.remapPages(all.filter((page) => !removed.has(page)));
  }

  /** What layers are shown; null for the file's own choice. Every drawing of a page follows it. */
  get optionalContentConfig(): Promise<OptionalContentConfig> | null {
    return this.#state.optionalContentConfig;
  }

  set optionalContentConfig(config: Promise<OptionalContentConfig> | null) {
    this.#state.optionalContentConfig = config;
  }

  /** Draws a page or a part of it. Fails with `AbortError` when the signal aborts or the drawing closes meanwhile. */
  render(request: RenderRequest, signal?: AbortSignal, progress?: RenderProgressOptions): Promise<RenderResult> {
    return render(this.#state, request, signal, progress);
  }

  /** Begins to draw the first page before anybody asks for it, in a window that leaves it this much room. */
  drawFirstPage(room: Size, margin: number, isPageIdle?: boolean): FirstPage {
    const geometry = this.geometry(0);
    const zoom = clampZoom(fitZoom([geometry], room, 0, margin));
    const ratio = clampPixelRatio(globalThis.devicePixelRatio);
    const { rotation } = geometry;
    const request = { page: 0, zoom, rotation, region: null, devicePixelRatio: ratio, role: "page" } as const;
    return { size: viewSize(makePageView(geometry, { zoom })), picture: drawAhead(this.#state, request, isPageIdle) };
  }

  /** Whether a page takes so long to draw that it can't be drawn ahead; false as well while that isn't known. */
  isHeavy(page: number): boolean {
    const { pages, file } = this.#state;
    const rendererPage = pages.known[page];
    return !!rendererPage && heavyPage(file.objects, rendererPage) !== null;
  }

  /** Whether the file has more for a page than can be read. Of damaged pictures is only known once the page was drawn. */
  async isDamaged(page: number): Promise<boolean> {
    const { file, renderState } = this.#state;
    const rendererPage = await this.readPage(page);
    if (!rendererPage) return false;
    const known = renderState.isDamaged.get(rendererPage);
    if (known || !file.objects) return known ?? false;
    const found = hasBrokenContent(file.objects, rendererPage);
    renderState.isDamaged.set(rendererPage, found);
    return found;
  }

  /** Has the renderer worker replaced between renders, so that the memory of huge files is given back. */
  useRendererRecycling(
    makeWorker: (oldWorker: RendererWorker) => RendererWorker | null,
    plan?: Partial<RecyclePlan>,
  ): void {
    startRecycling(this.#state, makeWorker, plan);
  }

  textRuns(page: number, options?: TextRunOptions): Promise<readonly TextRun[]> {
    return this.#state.unlessClosed(textRuns(this.#state, page, options));
  }

  widgets(page: number): Promise<readonly PageWidget[]> {
    return this.#state.unlessClosed(loadWidgets().then(({ widgets }) => widgets(this.#state, page)));
  }

  /** The pages that have form fields; null without a form. */
  fieldPages(): Promise<readonly number[] | null> {
    return this.#state.unlessClosed(loadWidgets().then(({ fieldPages }) => fieldPages(this.#state)));
  }

  /** The names of the calculated fields, in the order in which they are calculated. */
  async calculationOrder(): Promise<readonly string[]> {
    this.#state.pages.checkOpen();
    return this.#state.unlessClosed(loadWidgets().then(({ calculationOrder }) => calculationOrder(this.#state)));
  }

  /** One annotation as the file itself draws it, at so many pixels per page unit; null when it draws nothing. */
  async markupAppearance(
    page: number,
    annotationId: string,
    rect: Rect,
    scale: number,
  ): Promise<MarkupAppearance | null> {
    return (await this.#annotationDrawing(page)).markupAppearance(this.#state, page, annotationId, rect, scale);
  }

  /** Several annotations of one page, by their ids. Those that draw nothing are missing. */
  async markupAppearances(
    page: number,
    annotations: readonly FoundAnnotation[],
    scale: number,
  ): Promise<ReadonlyMap<string, MarkupAppearance>> {
    return (await this.#annotationDrawing(page)).markupAppearances(this.#state, page, annotations, scale);
  }

  /** The pictures of a page's widgets, by widget id. */
  async widgetAppearances(page: number, scale: number): Promise<ReadonlyMap<string, WidgetAppearance>> {
    return (await this.#annotationDrawing(page)).widgetAppearances(this.#state, page, scale);
  }

  /** The pictures of a page's push buttons, by widget id. */
  async buttonAppearances(page: number, scale: number): Promise<ReadonlyMap<string, AppearancePicture>> {
    return (await this.#annotationDrawing(page)).buttonAppearances(this.#state, page, scale);
  }

  /** What the file shows of a page's annotations besides markups: fields with what they hold, links, films and such. */
  fixedLooks(page: number, scale: number): Promise<readonly PlacedLook[]> {
    const looks = this.#annotationDrawing(page).then(({ fixedLooks }) => fixedLooks(this.#state, page, scale));
    return this.#state.unlessClosed(looks);
  }

  /** What draws the annotations of a page, once there are faces for their letters. */
  async #annotationDrawing(page: number): ReturnType<typeof loadWidgets> {
    const loadFaces = async () => {
      const rendererPage = await this.#state.readPage(page);
      if (rendererPage) await loadAnnotationFaces(this.#state, rendererPage);
    };
    const [widgets] = await Promise.all([loadWidgets(), loadFaces().catch(() => {})]); // whoever draws hears of it
    return widgets;
  }

  /** Takes the whole file that a preview shows; false, with nothing changed, when its pages aren't those shown. */
  adoptBytes(bytes: Uint8Array, password?: string): Promise<boolean> {
    return adoptBytes(this.#state, bytes, password);
  }

  /** Takes a way to read the file piece by piece; false when there is one, or while pages are still to be read. */
  adoptRanged(source: ByteRangeReader, password?: string): boolean {
    const { destroyed, pages, file } = this.#state;
    return !destroyed && pages.isAllRead && file.adoptRanged(source, password);
  }

  /** The objects of the file, and which of them is a page; null while that isn't known. */
  fileObjects(page: number): { readonly objects: PdfObjects; readonly page: PdfDict } | null {
    const { file, pages } = this.#state;
    const { objects } = file;
    const ref = pages.known[page]?.ref;
    const found = ref && objects?.dict(objects.get(ref.num));
    return objects && found ? { objects, page: found } : null;
  }

  /** The bytes of a picked file that is kept until its objects are known; null without one. */
  wholeFileBytes(): Promise<Uint8Array> | null {
    return this.#state.file.wholeFileBytes();
  }

  /** A reader of the file's objects by ranges; null without a source for them, or when it can't read them. */
  rangedObjects(): Promise<RangedPdfReader | null> {
    return this.#state.file.rangedObjects();
  }

  /** Takes over the worker that the drawing was opened with. */
  adoptWorker(worker: MainWorker): void {
    this.#state.adoptWorker(worker);
  }

  /** Ends all that the drawing started. What is still under way fails. */
  destroy(): Promise<void> {
    return this.#state.destroy();
  }

  /** The pages whose parsed state the renderer keeps. */
  get heldPages(): readonly number[] {
    return this.#state.held.places;
  }

  /** Tells which page the user looks at: it is drawn first, and memory is kept for it. */
  setFocus(page: number): void {
    this.#state.held.focus = page;
    this.#state.renderState.heavyTurns.lookAt(page);
  }

  setHeldPages(most: number): void {
    this.#state.held.limitTo(most);
  }

  /** What the drawing lists of held pages take, in bytes. */
  get instructionBytes(): ReadonlyMap<number, number> {
    return this.#state.held.instructionBytes;
  }

  /** From which size on a page's drawing lists are let go of when another page is looked at. */
  setVectorPageBytes(bytes: number): void {
    this.#state.held.setVectorPageBytes(bytes);
  }

  /** The pictures that a page's drawing lists paint, once each. */
  decodedImageSizes(page: number): readonly DecodedImageSize[] {
    return decodedImageSizes(this.#state.pages.known[page] ?? null);
  }

  /** Pages read when the drawing opened, and reads begun since. */
  get openReads(): number {
    return this.#state.pages.openReads;
  }

  get lateReads(): number {
    return this.#state.pages.lateReads;
  }

  get renderStats(): RenderStats["counts"] {
    return this.#state.renderState.stats.counts;
  }

  /** The picture area that the parsing worker was told last, in bytes; −1 before any. */
  get imageAreaSent(): number {
    return this.#state.renderState.imageAreas.sent;
  }

  get rendererRecycler(): RendererRecycler | null {
    return this.#state.renderState.recycler;
  }

  /** Counts what is handed to the renderer worker, from the first call on; null without recycling. */
  listTransferStats(): OperatorListTransfer["stats"] | null {
    return listTransferStats(this.#state);
  }

  /** The pages that hold a drawing list. */
  drawingListPages(): readonly number[] {
    return drawingListPages(this.#state.pages.known);
  }
}

/** The renderer may tell the length of the file much later, or never. */
async function limitHeldPagesLater({ rendererDocument, held }: DocumentState): Promise<void> {
  try {
    const { length } = await rendererDocument.getDownloadInfo();
    held.limitTo(heldPagesLimit(length));
  } catch {
    // The drawing was closed before.
  }
}

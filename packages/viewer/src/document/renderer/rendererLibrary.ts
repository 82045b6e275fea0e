/**
 * The PDF renderer as the viewer relies on it, in the renderer's own names. These types hold its public members
 * only; what lies deeper is read by `innerState.ts`.
 */

export interface RendererLibrary {
  getDocument(options: RendererOptions): LoadingTask;
  readonly GlobalWorkerOptions: WorkerScripts;
  /** Makes a worker ahead of the drawing that will use it. */
  readonly PDFWorker: new (options?: {
    readonly port: Worker;
  }) => MainWorker;
  readonly PDFDataRangeTransport?: new (length: number, initialData: Uint8Array | null) => RendererRangeTransport;
}

/** Addresses of the scripts that the renderer starts its workers from. */
export interface WorkerScripts {
  workerSrc: string;
  rendererSrc: string;
}

/** The worker that parses files. */
export interface MainWorker {
  /** Null until the worker has started, unless it was given one. */
  readonly port?: Worker | null;
  /** Settles when the worker has started. */
  readonly promise: Promise<void>;
  readonly destroyed: boolean;
  destroy(): void;
}

/** Whoever makes one answers `requestDataRange` through `onDataRange`. */
export interface RendererRangeTransport {
  onDataRange(begin: number, chunk: Uint8Array | null): void;
  requestDataRange(begin: number, end: number): void;
  abort(): void;
}

export interface RendererOptions {
  url?: string;
  /** The renderer takes the buffer away: pass a copy. */
  data?: Uint8Array;
  range?: RendererRangeTransport;
  rangeChunkSize?: number;
  disableRange?: boolean;
  disableStream?: boolean;
  disableAutoFetch?: boolean;
  httpHeaders?: Readonly<Record<string, string>>;
  withCredentials?: boolean;
  password?: string;
  worker?: MainWorker;
  enableXfa?: boolean;
  fontExtraProperties?: boolean;
  canvasMaxAreaInBytes?: number;
  isImageDecoderSupported?: boolean;
  standardFontDataUrl?: string;
  cMapUrl?: string;
  cMapPacked?: boolean;
  wasmUrl?: string;
  iccUrl?: string;
  /** Draws on the page's thread only. */
  disableWorkerRendering?: boolean;
}

export interface LoadingTask {
  readonly promise: Promise<RendererDocument>;
  onPassword: ((answer: (password: string | Error) => void, reason: number) => void) | null;
  onProgress: ((progress: { readonly loaded: number; readonly total?: number }) => void) | null;
  destroy(): Promise<void>;
}

/** The reason given to `onPassword` when the password before was wrong. */
export const INCORRECT_PASSWORD = 2;

export interface RendererDocument {
  readonly numPages: number;
  readonly loadingTask: LoadingTask;
  readonly canvasFactory: CanvasFactory;
  /** What is to be drawn otherwise than the file tells, by annotation id. */
  readonly annotationStorage: { setValue(id: string, value: { readonly noView: boolean }): void };
  /** Counted from 1. */
  getPage(pageNumber: number): Promise<RendererPage>;
  getData(): Promise<Uint8Array>;
  /** Writes a new file. Null stands for this document itself. */
  extractPages(pages: readonly { readonly document: null }[]): Promise<Uint8Array | null>;
  getDownloadInfo(): Promise<{ readonly length: number }>;
  getDestination(name: string): Promise<readonly unknown[] | null>;
  /** Counted from 0. */
  getPageIndex(reference: ObjectReference): Promise<number>;
  /** Null for a file without bookmarks. */
  getOutline(): Promise<readonly RendererBookmark[] | null>;
  /** Null for a file that doesn't name its pages. */
  getPageLabels(): Promise<readonly string[] | null>;
  getFieldObjects(): Promise<ReadonlyMap<string, readonly FieldObject[]> | null>;
  getCalculationOrderIds(): Promise<readonly string[] | null>;
  getOptionalContentConfig(options?: { readonly intent?: string }): Promise<OptionalContentConfig>;
  getMetadata(): Promise<{ readonly info: Readonly<Record<string, unknown>> }>;
  getJSActions(): Promise<ScriptActions | null>;
  getAttachments(): Promise<ReadonlyMap<string, RendererAttachment> | null>;
  getAttachmentContent(key: string): Promise<Uint8Array | null>;
  cleanup(keepLoadedFonts?: boolean): Promise<void>;
}

export interface RendererBookmark {
  readonly title: string;
  /** A name or a place that begins with its page; null for one that leads elsewhere, or nowhere. */
  readonly dest: string | readonly unknown[] | null;
  readonly items: readonly RendererBookmark[];
}

/** The texts of scripts, by what would start them. */
export type ScriptActions = ReadonlyMap<string, string | readonly string[]>;

export interface RendererAttachment {
  readonly filename: string;
  readonly description?: string;
  /** Missing until it is asked for. */
  readonly content?: Uint8Array | null;
}

export interface ObjectReference {
  readonly num: number;
  readonly gen: number;
}

export interface FieldObject {
  readonly id?: string;
  /** Counted from 0. */
  readonly page?: number | null;
  readonly kidIds?: readonly string[] | null;
}

export interface OptionalContentGroup {
  readonly name: string | null;
  readonly visible: boolean;
}

/** Iterates as pairs of group id and group. */
export interface OptionalContentConfig extends Iterable<[string, OptionalContentGroup]> {
  getOrder(): readonly unknown[] | null;
  getGroup(id: string): OptionalContentGroup | null;
  setVisibility(id: string, visible?: boolean, preserveRadioButtons?: boolean): void;
  /** For the properties of marked content, as drawing lists hold them. */
  isVisible(properties: unknown): boolean;
}

export type RenderCanvas = HTMLCanvasElement | OffscreenCanvas;
export type RenderContext = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

export interface CanvasAndContext {
  readonly canvas: HTMLCanvasElement;
  readonly context: CanvasRenderingContext2D;
}

export interface CanvasFactory {
  create(width: number, height: number): CanvasAndContext;
  destroy(canvasAndContext: { canvas: RenderCanvas | null; context: RenderContext | null }): void;
}

export interface RendererPage {
  readonly ref: ObjectReference | null;
  readonly view: readonly number[];
  readonly rotate: number;
  readonly userUnit: number;
  readonly objs: LoadedObjects;
  /** Shared by all pages of the document: fonts, and pictures whose id begins "g_". */
  readonly commonObjs: LoadedObjects;
  /** Left by the last render that recorded them; null asks the next one to record again. */
  recordedBBoxes: OperationBoxes | null;
  getViewport(options: ViewportOptions): PageViewport;
  getTextContent(options?: { readonly includeMarkedContent?: boolean }): Promise<TextContent>;
  /** As `getTextContent`, piece by piece as it is read. */
  streamTextContent(options?: { readonly includeMarkedContent?: boolean }): ReadableStream<TextContent>;
  getOperatorList(options?: { readonly intent?: string; readonly annotationMode?: number }): Promise<OperatorList>;
  getAnnotations(options?: { readonly intent?: string }): Promise<readonly AnnotationData[]>;
  getJSActions(): Promise<ScriptActions | null>;
  render(options: PageRenderOptions): RenderTask;
  /** False while the page is still drawn; the renderer then cleans up when that ends. */
  cleanup(): boolean;
}

export interface LoadedObjects {
  has(id: string): boolean;
  /** Throws when the object is not there yet. */
  get(id: string): unknown;
  /** Calls back as soon as the object is there, and answers null. */
  get(id: string, callback: (value: unknown) => void): null;
}

export interface ViewportOptions {
  readonly scale: number;
  readonly rotation?: number;
  readonly offsetX?: number;
  readonly offsetY?: number;
}

export interface PageViewport {
  readonly width: number;
  readonly height: number;
  readonly transform: readonly number[];
  convertToViewportPoint(x: number, y: number): readonly number[];
}

export interface OperatorList {
  readonly fnArray: readonly number[];
  /**
   * Null for an operation without arguments, and where the renderer worker has the only copy left. A list that was asked
   * for with packed paths holds these as `packPaths` tells.
   */
  readonly argsArray: (readonly unknown[] | null)[];
}

export const ANNOTATION_MODE = {
  none: 0,
  appearances: 1,
  /** The on and off pictures of check boxes and radio buttons go to canvases of their own. */
  separateButtonStates: 2,
  /** As `annotationStorage` tells. */
  withStorage: 3,
} as const;

export interface PageRenderOptions {
  /** Given alone, the page is drawn in the renderer worker; with a context, on the page's thread. */
  readonly canvas?: RenderCanvas | null;
  readonly canvasContext?: RenderContext;
  readonly viewport: PageViewport;
  readonly transform?: readonly number[];
  readonly annotationMode?: number;
  /** "display" unless it is given. */
  readonly intent?: "display" | "print";
  readonly annotationCanvasMap?: Map<string, AnnotationCanvas | AnnotationCanvas[]>;
  readonly background?: string;
  readonly optionalContentConfigPromise?: Promise<OptionalContentConfig>;
  readonly partialFrames?: boolean;
  readonly recordOperations?: boolean;
  /** False skips the operation. */
  readonly operationsFilter?: (index: number, operatorList: OperatorList) => boolean;
}

export interface RenderTask {
  readonly promise: Promise<void>;
  readonly isWorkerRendering: boolean;
  /** Called for each intermediate frame that the renderer worker sends. */
  onFrame: (() => void) | null;
  /** The page is parsed on for 100 ms and as many more as given, up to 999, in case another render of it follows. */
  cancel(extraDelay?: number): void;
}

/** Fails a cancelled render. */
export const CANCELLED_ERROR_NAME = "RenderingCancelledException";

/** What each operation of a drawing list painted, in fractions of the drawn page. */
export interface OperationBoxes {
  readonly length: number;
  isEmpty(index: number): boolean;
  minX(index: number): number;
  minY(index: number): number;
  maxX(index: number): number;
  maxY(index: number): number;
}

export type AnnotationCanvas = HTMLCanvasElement;

export interface RendererTextItem {
  readonly str: string;
  readonly dir: string;
  readonly transform: readonly number[];
  readonly width: number;
  readonly height: number;
  readonly fontName: string;
  readonly hasEOL: boolean;
}

interface RendererFontStyle {
  readonly ascent: number;
  readonly descent: number;
  readonly vertical: boolean;
  readonly fontFamily: string;
}

export interface TextContent {
  /** Marks of marked content, which come when they are asked for, have no `str`. */
  readonly items: readonly (RendererTextItem | { readonly type: string; readonly tag?: string | null })[];
  readonly styles: Readonly<Record<string, RendererFontStyle>>;
}

/** A font among the common objects. */
export interface FontObject {
  readonly name?: string;
  readonly bold?: boolean;
  readonly black?: boolean;
  readonly italic?: boolean;
  readonly bbox?: readonly number[];
  /** From the units of the glyphs' widths to an em; thousandths without it. */
  readonly fontMatrix?: readonly number[];
  /** Its lines run downwards. */
  readonly vertical?: boolean;
  /** Its glyphs are drawings of their own. */
  readonly isType3Font?: boolean;
}

/** An entry of the list that `showText` draws; plain numbers between them move the pen. */
export interface GlyphRecord {
  readonly unicode: string;
  readonly width: number;
  readonly vmetric?: readonly number[];
}

/** A decoded picture among the objects of a page or the common ones. */
export interface RendererPicture {
  readonly width?: number;
  readonly height?: number;
  readonly bitmap?: { readonly width: number; readonly height: number } | null;
}

/** One annotation of a page; a member that doesn't apply to its kind is missing or null. */
export interface AnnotationData {
  readonly id: string;
  readonly subtype: string;
  readonly rect: readonly number[];
  readonly annotationFlags: number;
  /** The layers it belongs to, for `OptionalContentConfig.isVisible`. */
  readonly oc?: unknown;
  readonly fieldType?: string | null;
  readonly fieldName?: string;
  readonly fieldValue?: unknown;
  readonly defaultFieldValue?: unknown;
  readonly fieldFlags?: number;
  readonly options?: readonly { readonly exportValue?: string | null; readonly displayValue?: string | null }[];
  readonly checkBox?: boolean;
  readonly radioButton?: boolean;
  readonly pushButton?: boolean;
  /** A list that opens. */
  readonly combo?: boolean;
  readonly buttonValue?: string | null;
  readonly exportValue?: string | null;
  readonly defaultAppearanceData?: {
    readonly fontName?: string;
    readonly fontSize?: number;
    readonly fontColor?: ArrayLike<number>;
  };
  readonly maxLen?: number | null;
  readonly textAlignment?: number | null;
  readonly rotation?: number;
  readonly alternativeText?: string;
  readonly hasAppearance?: boolean;
  /** The lines of text in the appearance of a text field; absent where there are none. */
  readonly textContent?: readonly string[];
  readonly backgroundColor?: ArrayLike<number> | null;
  readonly borderColor?: ArrayLike<number> | null;
  readonly borderStyle?: { readonly width: number };
  readonly url?: string;
  readonly newWindow?: boolean;
  readonly dest?: string | readonly unknown[] | null;
  readonly action?: string;
  /** The fields by name, and by object id those that the file refers to. */
  readonly resetForm?: {
    readonly fields: readonly string[];
    readonly refs?: readonly string[];
    readonly include: boolean;
  };
  /** Script texts by trigger name, such as "Mouse Up". */
  readonly actions?: ReadonlyMap<string, readonly string[]> | null;
}

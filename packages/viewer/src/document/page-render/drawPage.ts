import { rectFromArray, type Size } from "@quorvel/core/geometry";
import { type HiddenGroups, hiddenGroupsOf } from "../../rendering/coarse-pass";
import {
  type AllocatedCanvas,
  allocateRenderCanvas,
  type CullCounter,
  cullFilter,
  type PixelRect,
  pixelRect,
  type RenderRequest,
  type RenderResult,
  regionCullBox,
} from "../../rendering/planning";
import { releasesAfterWorkerDraw } from "../../rendering/recycling";
import { AbortError } from "../abortError";
import { logEvent } from "../eventLog";
import {
  ANNOTATION_MODE,
  CANCELLED_ERROR_NAME,
  type CanvasAndContext,
  type PageRenderOptions,
  pageProxyId,
  type RendererDocument,
  type RendererPage,
  type RenderTask,
  renderProgress,
} from "../renderer";
import { loadCjkFaces } from "./cjkFaces";
import { drawingListBytes } from "./drawingLists";
import { EarlyPictures } from "./earlyPictures";
import { boxKind } from "./recordedBoxes";
import type { RecyclerTurn } from "./render";
import type { DrawnDocument, RenderProgressOptions } from "./types";

export interface DrawOptions {
  readonly signal?: AbortSignal;
  readonly progress?: RenderProgressOptions;
  /** When the drawing's renderer worker is replaced now and then. */
  readonly turn?: RecyclerTurn;
}

type Canvas = AllocatedCanvas<CanvasAndContext>;

/** What is drawn, and where. */
interface Scene {
  readonly document: DrawnDocument;
  readonly rendererPage: RendererPage;
  readonly request: RenderRequest;
  readonly canvas: Canvas;
  /** Of the whole page's pixels, the part that is drawn; before the canvas was made smaller. */
  readonly part: PixelRect;
  readonly wholeSize: Size;
  readonly hiddenGroups: HiddenGroups | null;
  readonly needsPageFonts: boolean;
}

/** Draws what is asked for, once. */
export async function drawPage(
  document: DrawnDocument,
  request: RenderRequest,
  options: DrawOptions,
): Promise<RenderResult> {
  const { rendererDocument, geometry, optionalContentConfig } = document;
  const stopIfOver = () => {
    if (options.signal?.aborted || document.destroyed) throw new AbortError();
  };
  const blankBox = geometry[request.page]?.cropBox;
  const rendererPage = await document.readPage(request.page);
  const needsPageFonts = rendererPage !== null && (await loadCjkFaces(document, rendererPage));
  const hiddenGroups = hiddenGroupsOf(await optionalContentConfig);
  stopIfOver();

  document.held.hold(request.page, rendererPage, focusOf(document, request));
  const cropBox = rendererPage ? rectFromArray(rendererPage.view) : blankBox;
  const part = pixelRect(cropBox, request);
  const canvas = allocateCanvas(rendererDocument, part);
  if (!rendererPage) {
    fillWhite(canvas);
    return pictureOf(rendererDocument, request, canvas);
  }
  const wholeSize = pixelRect(cropBox, { ...request, region: null });
  const scene = { document, rendererPage, request, canvas, part, wholeSize, hiddenGroups, needsPageFonts };
  try {
    await drawScene(scene, options);
    stopIfOver();
    return pictureOf(rendererDocument, request, canvas);
  } catch (error) {
    rendererDocument.canvasFactory.destroy(canvas.target);
    throw error;
  }
}

/** The page that the user looks at; the one drawn when that isn't told. */
function focusOf({ geometry }: DrawnDocument, { page, focusPage = page }: RenderRequest): number {
  return focusPage in geometry ? focusPage : page;
}

function allocateCanvas({ canvasFactory }: RendererDocument, { width, height }: Size): Canvas {
  const canvas = allocateRenderCanvas(
    width,
    height,
    (...size) => canvasFactory.create(...size),
    ({ context }) => context,
    (target) => canvasFactory.destroy(target),
  );
  if (!canvas) throw new Error(`no canvas of ${width} x ${height} pixels could be drawn on`);
  return canvas;
}

function fillWhite({ target, width, height }: Canvas): void {
  target.context.fillStyle = "#ffffff";
  target.context.fillRect(0, 0, width, height);
}

function pictureOf(
  { canvasFactory }: RendererDocument,
  request: RenderRequest,
  { target, width, height }: Canvas,
): RenderResult {
  if (isRealCanvas(target)) return { request, width, height, pixels: target.canvas, partial: false };
  const pixels = target.context.getImageData(0, 0, width, height);
  canvasFactory.destroy(target);
  return { request, width, height, pixels, partial: false };
}

/** Only a canvas of the browser can be shown, or handed to the renderer worker. */
function isRealCanvas({ canvas }: CanvasAndContext): boolean {
  return typeof HTMLCanvasElement !== "undefined" && canvas instanceof HTMLCanvasElement;
}

async function drawScene(scene: Scene, { signal, progress, turn }: DrawOptions): Promise<void> {
  const { document, rendererPage, request, canvas, wholeSize } = scene;
  const { stats, firstClaim, imageAreas } = document.renderState;
  const isPagePicture = !request.region && request.role !== "backdrop";
  const isReal = isRealCanvas(canvas.target);
  const isFirst = firstClaim.claim(isReal, request.role === "backdrop");
  const isOnPage = isFirst || !isReal || scene.needsPageFonts;
  const boxes = planBoxes(scene, isReal);
  const everyMs = (isReal && progress?.everyMs) || 0;
  const viewport = rendererPage.getViewport({
    scale: (request.zoom * request.devicePixelRatio * canvas.scale) / rendererPage.userUnit,
    rotation: request.rotation,
  });

  const leaveArea = imageAreas.enter(document, rendererPage, request, wholeSize.width * wholeSize.height);
  const statsId = stats.start();
  const task = rendererPage.render({
    ...(isOnPage ? { canvasContext: canvas.target.context } : { canvas: canvas.target.canvas }),
    viewport,
    partialFrames: everyMs > 0,
    ...contentOptions(scene),
    ...boxes.options,
  });
  const cancel = () => task.cancel();
  signal?.addEventListener("abort", cancel, { once: true });
  turn?.recycler.onCut(turn.ticket, cancel);
  // From a list with annotations the page draws their appearances too.
  const endTransfer = beginTransfer(scene, task, isPagePicture && !request.includeAnnotations, turn);
  const running = { ...scene, viewport, canvas: canvas.target.canvas, size: sizeOf(canvas), task, statsId };
  const earlyPictures = progress && everyMs > 0 ? new EarlyPictures(running, progress, everyMs) : null;

  let isCancelled = false;
  try {
    await task.promise;
    stats.finish(statsId, task.isWorkerRendering);
    boxes.finish();
    if (isPagePicture) noteDrawingLists(scene, task, turn);
  } catch (error) {
    isCancelled = signal?.aborted === true || (error as Error | null)?.name === CANCELLED_ERROR_NAME;
    if (!isCancelled) throw error;
    firstClaim.cancelled(isFirst);
    stats.cancel(statsId);
    throw new AbortError();
  } finally {
    signal?.removeEventListener("abort", cancel);
    leaveArea();
    earlyPictures?.end(isCancelled);
    if (endTransfer()) document.held.release(rendererPage);
  }
}

function contentOptions({ document, request, part, canvas }: Scene): Partial<PageRenderOptions> {
  const { optionalContentConfig } = document;
  return {
    annotationMode: request.includeAnnotations ? ANNOTATION_MODE.appearances : ANNOTATION_MODE.none,
    ...(request.region && { transform: [1, 0, 0, 1, -part.x * canvas.scale, -part.y * canvas.scale] }),
    ...(optionalContentConfig && { optionalContentConfigPromise: optionalContentConfig }),
  };
}

function sizeOf({ width, height }: Canvas): Size {
  return { width, height };
}

interface BoxPlan {
  readonly options: Pick<PageRenderOptions, "recordOperations" | "operationsFilter">;
  readonly finish: () => void;
}

/** A render of a whole page records what each operation paints; that of a part skips those that paint elsewhere. */
function planBoxes(scene: Scene, isReal: boolean): BoxPlan {
  const { document, rendererPage, request, part, wholeSize, hiddenGroups } = scene;
  const { boxes, stats } = document.renderState;
  const kind = boxKind(request, hiddenGroups);
  const recorded = boxes.get(rendererPage, kind);
  if (!request.region && !recorded && isReal) {
    rendererPage.recordedBBoxes = null;
    return {
      options: { recordOperations: true },
      finish() {
        if (rendererPage.recordedBBoxes) boxes.add({ page: rendererPage, kind, boxes: rendererPage.recordedBBoxes });
        rendererPage.recordedBBoxes = null;
      },
    };
  }
  const cullBox = request.region && recorded && regionCullBox(part, wholeSize);
  if (!cullBox) return { options: {}, finish() {} };
  const counter: CullCounter = { kept: 0, skipped: 0 };
  return {
    options: { operationsFilter: cullFilter(recorded!, cullBox, counter) },
    finish: () => stats.culled(counter.kept, counter.skipped),
  };
}

/** Lets the page give its drawing list away while the renderer worker draws it. The answer ends that. */
function beginTransfer(
  { rendererPage }: Scene,
  task: RenderTask,
  givesListAway: boolean,
  turn: RecyclerTurn | undefined,
): () => boolean {
  const pageId = pageProxyId(rendererPage);
  if (!turn?.transfer || pageId === null) return () => false;
  return turn.transfer.begin(pageId, givesListAway, () => renderProgress(task)?.operatorList ?? null);
}

function noteDrawingLists({ document, rendererPage, request }: Scene, task: RenderTask, turn?: RecyclerTurn): void {
  const bytes = drawingListBytes(rendererPage);
  document.held.noteInstructions(rendererPage, bytes, focusOf(document, request));
  const onWorker = task.isWorkerRendering;
  if (!turn || !releasesAfterWorkerDraw({ recycling: true, onWorker, bytes })) return;
  turn.drawnBytes = bytes;
  logEvent("__rendererLog", `p${request.page} drawn worker=${onWorker} bytes=${bytes}`);
  rendererPage.cleanup();
  logEvent("__rendererLog", `p${request.page} list released`);
}

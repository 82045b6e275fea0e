import { wait } from "@quorvel/core/events/wait";
import type { Size } from "@quorvel/core/geometry/geometry";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { type HiddenGroups, hiddenGroupsOf } from "../../rendering/coarse-pass/hiddenGroups";
import { type CullCounter, cullFilter, regionCullBox } from "../../rendering/planning/culling";
import { type PixelRect, pixelRect } from "../../rendering/planning/renderCanvas";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { OperatorListTransfer } from "../../rendering/recycling/operatorListTransfer";
import { type RendererRecycler, releasesAfterWorkerDraw } from "../../rendering/recycling/rendererRecycler";
import { AbortError } from "../abortError";
import { logEvent } from "../eventLog";
import { takePaths } from "../renderer/answers-ahead/pathTexts";
import { pageProxyId, rendererWorkerOf, renderProgress, stopParsing } from "../renderer/innerState";
import {
  ANNOTATION_MODE,
  CANCELLED_ERROR_NAME,
  type PageRenderOptions,
  type RendererPage,
  type RenderTask,
} from "../renderer/rendererLibrary";
import { loadAnnotationFaces, loadCjkFaces } from "./cjkFaces";
import type { DrawnDocument, RenderProgressOptions } from "./drawnDocument";
import { EarlyPictures } from "./earlyPictures";
import { heavyPage, mayBlock } from "./heavyPages";
import { drawingListBytes, givenListBytes, lacksPicture } from "./operatorLists";
import { boxKind, reachingPictures } from "./recordedBoxes";
import { CanvasSurface, FrameSurface, hasBrowserCanvases, type Surface } from "./surfaces";

/** A render's leave to use the renderer worker, which is replaced only when nobody has one. */
export interface RecyclerTurn {
  readonly recycler: RendererRecycler;
  readonly transfer: OperatorListTransfer | null;
  readonly ticket: number;
  /** The size of the drawing lists of a whole page that the worker drew; −1 for any other render. */
  drawnBytes: number;
}

export interface DrawOptions {
  readonly signal?: AbortSignal;
  readonly progress?: RenderProgressOptions;
  /** When the drawing's renderer worker is replaced now and then. */
  readonly turn?: RecyclerTurn;
}

/** Who zooms on wants the same page again in a moment, and a heavy one takes seconds to parse. */
const PARSE_ON_MS = 900;

/** How often to ask whether a drawing list can be taken back from the renderer worker. */
const TAKE_BACK_MS = 50;

/** What is drawn. */
interface Scene {
  readonly document: DrawnDocument;
  readonly rendererPage: RendererPage;
  readonly request: RenderRequest;
  /** Of the whole page's pixels, the part that is drawn; before it is made smaller for want of a large canvas. */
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
  const blankBox = geometry[request.page]?.cropBox;
  const rendererPage = await document.readPage(request.page);
  const needsPageFonts = rendererPage !== null && (await needsFaces(document, rendererPage, request));
  const hiddenGroups = hiddenGroupsOf(await optionalContentConfig);
  stopIfOver(document, options);

  document.held.hold(request.page, rendererPage, focusOf(document, request));
  const cropBox = rendererPage ? rectFromArray(rendererPage.view) : blankBox;
  const part = pixelRect(cropBox, request);
  if (!rendererPage) {
    const paper = new CanvasSurface(rendererDocument.canvasFactory, part, true);
    paper.fillWhite();
    return pictureOf(request, paper);
  }
  const wholeSize = pixelRect(cropBox, { ...request, region: null });
  return drawScene({ document, rendererPage, request, part, wholeSize, hiddenGroups, needsPageFonts }, options);
}

async function needsFaces(document: DrawnDocument, page: RendererPage, { includeAnnotations }: RenderRequest) {
  const annotationsNeedThem = includeAnnotations === true && (await loadAnnotationFaces(document, page));
  return (await loadCjkFaces(document, page)) || annotationsNeedThem;
}

function stopIfOver(document: DrawnDocument, { signal }: DrawOptions): void {
  if (signal?.aborted || document.destroyed) throw new AbortError();
}

/** The page that the user looks at; the one drawn when that isn't told. */
function focusOf({ geometry }: DrawnDocument, { page, focusPage = page }: RenderRequest): number {
  return focusPage in geometry ? focusPage : page;
}

function pictureOf(request: RenderRequest, surface: Surface): RenderResult {
  const { width, height } = surface;
  return { request, width, height, pixels: surface.take(), partial: false };
}

/** Draws in the renderer worker where that can be, and on the page's thread otherwise. */
async function drawScene(scene: Scene, options: DrawOptions): Promise<RenderResult> {
  const { document, request, part, needsPageFonts } = scene;
  const { rendererDocument, renderState } = document;
  const isFirst =
    renderState.firstClaim.claim(hasBrowserCanvases(), request.role === "backdrop") &&
    (options.progress?.isPageIdle || !mayBlock(document.file.objects, scene.rendererPage));
  const isOnPage = isFirst || needsPageFonts || !hasBrowserCanvases();
  try {
    if (!isOnPage && rendererWorkerOf(rendererDocument) && FrameSurface.fits(part)) {
      const picture = await drawInWorker(scene, options);
      if (picture) return picture;
    }
    while (!renderState.givenLists.takeBack(scene.rendererPage)) {
      await wait(TAKE_BACK_MS);
      stopIfOver(document, options);
    }
    return await drawOn(new CanvasSurface(rendererDocument.canvasFactory, part, isOnPage), scene, options);
  } catch (error) {
    if (error instanceof AbortError) renderState.firstClaim.cancelled(isFirst);
    throw error;
  }
}

/** Also a page whose weight isn't known yet. */
function mayBeHeavy({ document, rendererPage }: Scene): boolean {
  const { objects } = document.file;
  return !objects || heavyPage(objects, rendererPage) !== null;
}

/** Whose drawing list is worth keeping in one place only. With annotations the page draws from it too. */
function givesList(scene: Scene): boolean {
  return !scene.request.includeAnnotations && mayBeHeavy(scene);
}

/** Null when the worker fails, which may not have started, or have no memory for the picture. */
async function drawInWorker(scene: Scene, options: DrawOptions): Promise<RenderResult | null> {
  try {
    return await drawOn(new FrameSurface(scene.part), scene, options);
  } catch (error) {
    if (error instanceof AbortError) throw error;
    stopIfOver(scene.document, options);
    logEvent("__rendererLog", `p${scene.request.page} failed in the worker: ${error}`);
    return null;
  }
}

async function drawOn(surface: Surface, scene: Scene, options: DrawOptions): Promise<RenderResult> {
  try {
    await renderOn(surface, scene, options);
    stopIfOver(scene.document, options);
    return pictureOf(scene.request, surface);
  } catch (error) {
    surface.free();
    throw error;
  }
}

async function renderOn(surface: Surface, scene: Scene, { signal, progress, turn }: DrawOptions): Promise<void> {
  const { document, rendererPage, request, wholeSize } = scene;
  const { stats, imageAreas, givenLists, isDamaged } = document.renderState;
  const isPagePicture = !request.region && request.role !== "backdrop";
  const boxes = planBoxes(scene, progress?.isPageIdle);
  const everyMs = (hasBrowserCanvases() && progress?.everyMs) || 0;
  const viewport = rendererPage.getViewport({
    scale: (request.zoom * request.devicePixelRatio * surface.scale) / rendererPage.userUnit,
    rotation: request.rotation,
  });

  const leaveArea = imageAreas.enter(document, rendererPage, request, wholeSize.width * wholeSize.height);
  const statsId = stats.start();
  const render = () =>
    rendererPage.render({
      ...surface.target,
      viewport,
      partialFrames: everyMs > 0 && progress?.wantsPartial?.(request) !== false,
      ...contentOptions(scene, surface.scale),
      ...boxes.options,
    });
  const isGiven = surface instanceof FrameSurface && givesList(scene);
  const task = isGiven ? givenLists.start(document.rendererDocument, rendererPage, render) : render();
  takePaths(rendererPage, task);
  const abort = () => task.cancel(PARSE_ON_MS);
  signal?.addEventListener("abort", abort, { once: true });
  turn?.recycler.onCut(turn.ticket, () => task.cancel());
  // From a list with annotations the page draws their appearances too.
  const endTransfer = beginTransfer(scene, task, isPagePicture && !request.includeAnnotations, turn);
  const endGiving = isGiven && !turn ? givenLists.begin(document.rendererDocument, rendererPage, task) : null;
  const running = { ...scene, viewport, surface, task, statsId };
  const earlyPictures = progress && everyMs > 0 ? new EarlyPictures(running, progress, everyMs) : null;

  let isPageDrawn = false;
  let isCancelled = false;
  try {
    await task.promise;
    stats.finish(statsId, task.isWorkerRendering);
    boxes.finish(task);
    isPageDrawn = isPagePicture;
    if (isPagePicture && lacksPicture(rendererPage)) isDamaged.set(rendererPage, Promise.resolve(true));
  } catch (error) {
    isCancelled = signal?.aborted === true || (error as Error | null)?.name === CANCELLED_ERROR_NAME;
    if (!isCancelled) throw error;
    if ((document.held.focus ?? request.page) !== request.page) stopParsing(rendererPage);
    stats.cancel(statsId);
    throw new AbortError();
  } finally {
    // A heavy page that was cut short may be parsed on, or be parsed already.
    if (isPageDrawn || isGiven) noteDrawingLists(scene, task, isGiven, isPageDrawn ? turn : undefined);
    signal?.removeEventListener("abort", abort);
    leaveArea();
    earlyPictures?.end(isCancelled);
    endGiving?.();
    if (endTransfer()) document.held.release(rendererPage);
  }
}

function contentOptions({ document, request, part }: Scene, scale: number): Partial<PageRenderOptions> {
  const { optionalContentConfig } = document;
  return {
    annotationMode: request.includeAnnotations ? ANNOTATION_MODE.appearances : ANNOTATION_MODE.none,
    ...(request.region && { transform: [1, 0, 0, 1, -part.x * scale, -part.y * scale] }),
    ...(optionalContentConfig && { optionalContentConfigPromise: optionalContentConfig }),
  };
}

interface BoxPlan {
  readonly options: Pick<PageRenderOptions, "recordOperations" | "operationsFilter">;
  readonly finish: (task: RenderTask) => void;
}

/**
 * A render of a whole page records what each operation paints; that of a part skips those that paint elsewhere. Recording
 * takes a fifth of the time: the sheet that the page begins with leaves it to the next render of it, in the worker. That is
 * its thumbnail's, a moment later.
 */
function planBoxes(scene: Scene, isWaitedFor = false): BoxPlan {
  const { document, rendererPage, request, part, wholeSize, hiddenGroups } = scene;
  const { boxes, stats } = document.renderState;
  const kind = boxKind(request, hiddenGroups);
  const recorded = boxes.get(rendererPage, kind);
  if (!request.region && !recorded && !isWaitedFor && hasBrowserCanvases()) {
    rendererPage.recordedBBoxes = null;
    return {
      options: { recordOperations: true },
      finish(task) {
        const found = rendererPage.recordedBBoxes;
        const codes = renderProgress(task)?.operatorList.fnArray ?? [];
        if (found) boxes.add({ page: rendererPage, kind, boxes: reachingPictures(found, codes) });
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

/** With a turn the lists go at once, since the worker that drew them is about to be replaced. */
function noteDrawingLists(
  { document, rendererPage, request }: Scene,
  { isWorkerRendering: onWorker }: RenderTask,
  isGiven: boolean,
  turn?: RecyclerTurn,
): void {
  const bytes = isGiven ? givenListBytes(rendererPage) : drawingListBytes(rendererPage);
  document.held.noteInstructions(rendererPage, bytes, focusOf(document, request));
  if (!turn || !releasesAfterWorkerDraw({ recycling: true, onWorker, bytes })) return;
  turn.drawnBytes = bytes;
  logEvent("__rendererLog", `p${request.page} drawn worker=${onWorker} bytes=${bytes}`);
  rendererPage.cleanup();
  logEvent("__rendererLog", `p${request.page} list released`);
}

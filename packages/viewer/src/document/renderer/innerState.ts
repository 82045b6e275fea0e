import type {
  LoadingTask,
  MainWorker,
  OperatorList,
  RenderCanvas,
  RendererDocument,
  RendererPage,
  RenderTask,
} from "./rendererLibrary";
import type { MessageChannelHandler, RendererWorker } from "./workers";

/**
 * What we read of the renderer beneath its public members. Another version may lack any of it, so each reader has an
 * answer for a missing field, and drawing goes on without the refinement that wanted it.
 */

/** Between the page and the two workers of one document. */
export interface Transport {
  readonly destroyed: boolean;
  readonly messageHandler: MessageChannelHandler | null;
  rendererWorker: RendererWorker | null;
}

interface InnerDocument {
  readonly _transport: Transport | null;
}

interface InnerLoadingTask {
  readonly _worker: MainWorker | null;
  _rendererWorker: RendererWorker | null;
}

/** What a page was asked for with one purpose. */
interface PageIntent {
  readonly operatorList?: OperatorList;
  readonly renderTasks?: ReadonlySet<unknown>;
}

interface InnerPage {
  readonly _id: number;
  readonly _intentStates: ReadonlyMap<string, PageIntent>;
  _abortOperatorList(abort: {
    readonly intentState: PageIntent;
    readonly reason: Error;
    readonly force: boolean;
  }): void;
}

interface InnerRenderTask {
  readonly _internalRenderTask: {
    readonly operatorList: OperatorList;
    readonly operatorListIdx: number | null;
    readonly gfx?: { readonly transparentCanvas?: RenderCanvas | null };
  };
}

/** Reads the inner members of one of the renderer's objects, any of which may be missing. */
function innerOf<Inner>(object: object): Partial<Inner> {
  return object as Partial<Inner>;
}

export function transportOf(document: RendererDocument): Transport | null {
  return innerOf<InnerDocument>(document)._transport ?? null;
}

/** The worker that the renderer started to parse the file; undefined when it was given one. */
export function parsingWorkerOf(task: LoadingTask): MainWorker | undefined {
  return innerOf<InnerLoadingTask>(task)._worker ?? undefined;
}

/** The loading task destroys the worker that it refers to, so a swap tells it of the new one. */
export function replaceWorkerOfTask(task: LoadingTask, from: RendererWorker, to: RendererWorker): void {
  const inner = innerOf<InnerLoadingTask>(task);
  if (inner._rendererWorker === from) inner._rendererWorker = to;
}

/** The worker that draws the document's pages; null when they are drawn on the page's thread. */
export function rendererWorkerOf(document: RendererDocument): RendererWorker | null {
  const worker = transportOf(document)?.rendererWorker;
  return worker && !worker.destroyed ? worker : null;
}

/** The number that messages about the page carry. */
export function pageProxyId(page: RendererPage): number | null {
  return innerOf<InnerPage>(page)._id ?? null;
}

/** The drawing lists that the page holds now, one for each purpose it was rendered for. */
export function builtOperatorLists(page: RendererPage): OperatorList[] {
  const states = innerOf<InnerPage>(page)._intentStates;
  if (!states) return [];
  return [...states.values()].flatMap(({ operatorList }) => operatorList ?? []);
}

/** Has a page parsed no further for renders that were cancelled. The renderer would go on for a while: see `cancel`. */
export function stopParsing(page: RendererPage): void {
  const inner = innerOf<InnerPage>(page);
  for (const intentState of [...(inner._intentStates?.values() ?? [])]) {
    if (intentState.renderTasks?.size !== 0) continue;
    inner._abortOperatorList?.({ intentState, reason: new Error("no longer drawn"), force: true });
  }
}

export interface RenderProgress {
  readonly operatorList: OperatorList;
  /** Operations drawn so far. */
  readonly position: number;
  /** Holds what belongs on top of the target until a page with transparency is done; only on the page's thread. */
  readonly overlay: RenderCanvas | null;
}

export function renderProgress(task: RenderTask): RenderProgress | null {
  const inner = innerOf<InnerRenderTask>(task)._internalRenderTask;
  if (!inner?.operatorList) return null;
  return {
    operatorList: inner.operatorList,
    position: inner.operatorListIdx ?? 0,
    overlay: inner.gfx?.transparentCanvas ?? null,
  };
}

/** Which picture of a check box or radio button the renderer drew on an annotation canvas: "checked" or "unchecked". */
export function buttonStateOf(canvas: RenderCanvas): string | null {
  return innerOf<{ _pdfjsCanvasName: string }>(canvas)._pdfjsCanvasName ?? null;
}

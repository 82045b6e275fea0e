import { OperatorListTransfer } from "../../rendering/recycling/operatorListTransfer";
import { pageProxyId, rendererWorkerOf, renderProgress } from "../renderer/innerState";
import { withPackedPaths } from "../renderer/listPacking";
import type { RendererDocument, RendererPage, RenderTask } from "../renderer/rendererLibrary";
import type { RendererWorker } from "../renderer/workers";

/** In bytes. The packed paths of a page are moved to the worker, and what is smaller is copied. */
const LEAST_MOVED = 4096;

/**
 * Leaves the drawing lists of heavy pages to the renderer worker alone, which draws them again and again from what it
 * was sent once. The page's own copy would take as much memory again.
 */
export class GivenLists {
  readonly #transfer = new OperatorListTransfer(LEAST_MOVED);
  readonly #given = new WeakSet<RendererPage>();

  /** Starts a render whose list only the worker will be able to draw. */
  start(document: RendererDocument, page: RendererPage, render: () => RenderTask): RenderTask {
    this.#given.add(page);
    return withPackedPaths(document, render);
  }

  /** Lets go of the list while the worker draws it. The answer ends that. */
  begin(document: RendererDocument, page: RendererPage, task: RenderTask): () => void {
    const pageId = pageProxyId(page);
    if (pageId === null || !task.isWorkerRendering) return () => {};
    installOn(rendererWorkerOf(document), this.#transfer);
    return this.#transfer.begin(pageId, true, () => renderProgress(task)?.operatorList ?? null);
  }

  /**
   * To be called before the page's thread draws: it needs a whole list, which is then built anew. False while another
   * render uses the one that was given away.
   */
  takeBack(page: RendererPage): boolean {
    if (this.#given.has(page) && !page.cleanup()) return false;
    this.#given.delete(page);
    return true;
  }
}

/** A worker can be sent to once it has started. */
export function installOn(worker: RendererWorker | null, transfer: OperatorListTransfer): void {
  worker?.promise.then(
    () => transfer.install(worker.messageHandler),
    () => {}, // the renderer then draws on the page's thread
  );
}

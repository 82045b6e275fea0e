import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { HiddenGroups } from "../../rendering/coarse-pass/hiddenGroups";
import { startPartialCopies } from "../../rendering/coarse-pass/partialCopies";
import { runCoarsePass } from "../../rendering/coarse-pass/runCoarsePass";
import { transparentCanvasOf } from "../../rendering/planning/renderCanvas";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import { logEvent } from "../eventLog";
import { renderProgress } from "../renderer/innerState";
import type { PageViewport, RendererPage, RenderTask } from "../renderer/rendererLibrary";
import type { DrawnDocument, RenderProgressOptions } from "./drawnDocument";
import { heavyPage } from "./heavyPages";
import type { Surface } from "./surfaces";

/** Of a coarse picture. What a slice draws is painted by the browser when it ends, which takes three times as long. */
const SLICE_MS = 8;

/** A render in progress, and what it draws on. */
export interface RunningRender {
  readonly document: DrawnDocument;
  readonly rendererPage: RendererPage;
  readonly request: RenderRequest;
  readonly viewport: PageViewport;
  readonly hiddenGroups: HiddenGroups | null;
  readonly surface: Surface;
  readonly task: RenderTask;
  /** In the drawing's statistics. */
  readonly statsId: number;
}

/** The pictures that a render shows before it is done: first a coarse one, then what it has drawn so far. */
export class EarlyPictures {
  readonly #render: RunningRender;
  readonly #progress: RenderProgressOptions;
  readonly #stopCopies: () => void;
  readonly #ending = new AbortController();
  /** Sent by the renderer worker, which tells of its position only when it has drawn all that it was given. */
  #frames = 0;
  /** How many operations the picture shown last covers, of either kind. */
  #coarseOperations = 0;
  #copiedOperations = 0;

  constructor(render: RunningRender, progress: RenderProgressOptions, everyMs: number) {
    const { task } = render;
    this.#render = render;
    this.#progress = progress;
    task.onFrame = () => {
      this.#frames++;
    };
    this.#stopCopies = startPartialCopies({
      everyMs,
      ready: () => this.#position() >= this.#coarseOperations,
      state: () => ({ position: task.isWorkerRendering ? this.#frames : this.#position() }),
      copy: () => this.#showCopy(),
    });
    if (render.request.role !== "backdrop" && !render.request.region) this.#tryCoarsely();
  }

  /** When the render was cancelled, its coarse picture is gone too by the time that the page is drawn again. */
  end(isCancelled: boolean): void {
    this.#stopCopies();
    this.#ending.abort();
    const { document, rendererPage } = this.#render;
    if (isCancelled) document.renderState.triedCoarsely.delete(rendererPage);
  }

  #position(): number {
    return renderProgress(this.#render.task)?.position ?? 0;
  }

  #showCopy(): void {
    if (!this.#isWanted()) return;
    const { surface, task } = this.#render;
    const copy = surface.copy(transparentCanvasOf(renderProgress(task)));
    if (!copy) return;
    this.#copiedOperations = this.#position();
    this.#show(copy);
  }

  #isWanted(): boolean {
    return this.#progress.wantsPartial?.(this.#render.request) !== false;
  }

  #show(pixels: HTMLCanvasElement): void {
    const { request, surface } = this.#render;
    const { width, height } = surface;
    this.#progress.onPartial({ request, width, height, pixels, partial: true });
  }

  async #tryCoarsely(): Promise<void> {
    const { document, rendererPage, request } = this.#render;
    const { triedCoarsely } = document.renderState;
    await this.#progress.whenWanted;
    if (triedCoarsely.has(rendererPage) || !this.#isWanted()) return;
    triedCoarsely.add(rendererPage);
    const note = (text: string) => logEvent("__coarseLog", `p${request.page} ${text}`);
    try {
      note((await this.#showCoarsePicture()) ? "shown coarsely" : "not shown coarsely");
    } catch (error) {
      note(`failed coarsely: ${error}`); // the render itself goes on
    }
  }

  async #showCoarsePicture(): Promise<boolean> {
    const { document, rendererPage, viewport, hiddenGroups, surface, statsId } = this.#render;
    const { signal } = this.#ending;
    const objects = await document.file.whenObjects(signal);
    const page = objects && !signal.aborted && heavyPage(objects, rendererPage);
    if (!page) return false;

    const { canvasFactory } = document.rendererDocument;
    const picture = canvasFactory.create(surface.width, surface.height);
    const matrix = viewport.transform as Matrix;
    const stopped = () => signal.aborted;
    const outcome = await runCoarsePass(objects, page, picture.context, matrix, stopped, SLICE_MS, undefined, {
      hiddenGroups,
    });
    const isLate = !outcome?.painted || this.#copiedOperations >= outcome.operators;
    if (isLate || !this.#isWanted()) {
      canvasFactory.destroy(picture);
      return false;
    }
    this.#coarseOperations = outcome.operators;
    document.renderState.stats.coarseShown(statsId);
    this.#show(picture.canvas);
    return true;
  }
}

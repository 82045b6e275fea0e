import { Emitter } from "@quorvel/core/events/emitter";
import type { RenderProgressOptions } from "../document/page-render/drawnDocument";
import type { PdfDocument } from "../document/pdf-document/pdfDocument";
import { PARTIAL_EVERY_MS } from "./coarse-pass/partialCopies";
import { freePixels } from "./picture-cache/freeCanvas";
import { PictureCache } from "./picture-cache/pictureCache";
import { coverageFraction, covers, regionKey, requestKey } from "./planning/comparing";
import type { RenderRequest, RenderResult } from "./planning/renderRequest";

export interface PageRendererEvents {
  rendered: RenderResult;
  /** An intermediate picture, whose pixels are gone after the event. */
  progress: RenderResult;
  failed: { readonly request: RenderRequest; readonly error: unknown };
  /** All that was wanted is drawn. */
  idle: Record<never, never>;
}

export interface PageRendererOptions {
  /** How long wish lists are gathered before drawing starts. */
  readonly startDelayMs?: number;
  /** A region's render goes on while at least this share of it is still wanted. */
  readonly keepOverlap?: number;
  /** The time between intermediate pictures; 0 for none. */
  readonly progressiveMs?: number;
  /** A cache that outlives this renderer. */
  readonly cache?: PictureCache;
  /** The budget of the renderer's own cache. */
  readonly cacheBytes?: number;
  readonly timers?: PageTimers;
}

export interface PageTimers {
  setTimeout(action: () => void, ms: number): unknown;
  clearTimeout(timer: unknown): void;
}

const PAGE_TIMERS: PageTimers = {
  setTimeout: (action, ms) => setTimeout(action, ms),
  clearTimeout: (timer) => clearTimeout(timer as ReturnType<typeof setTimeout>),
};

/** A render that goes on. */
interface Render {
  readonly request: RenderRequest;
  readonly controller: AbortController;
}

/** How many renders go on at a time. Hundreds of small pages that all begin at once would hold up the page for seconds. */
const MAX_RENDERS = 8;

/**
 * Turns wish lists into pictures. Each list replaces the one before it: a pass aborts what is no longer wanted and
 * draws what is missing, the most urgent first. It doesn't wait for what the pass before it still draws.
 */
export class PageRenderer {
  readonly cache: PictureCache;
  /** A listener that fails doesn't disturb the drawing; its error still surfaces. */
  readonly events = new Emitter<PageRendererEvents>({
    onListenerError: (error) =>
      queueMicrotask(() => {
        throw error;
      }),
  });
  /** Tells whether intermediate pictures of a request are of use; null when they always are. */
  partialWanted: ((request: RenderRequest) => boolean) | null = null;

  readonly #document: Pick<PdfDocument, "render">;
  readonly #ownsCache: boolean;
  readonly #startDelayMs: number;
  readonly #keepOverlap: number;
  readonly #progressiveMs: number;
  readonly #timers: PageTimers;

  #wanted: readonly RenderRequest[] = [];
  #wantedKeys: ReadonlySet<string> = new Set();
  /** By request key: one at a time for each, since the cache keeps one picture for it. Aborted ones are out at once. */
  readonly #renders = new Map<string, Render>();
  /** How many renders the document is busy with, aborted ones too until it has let go of them. */
  #unsettled = 0;
  /** Region keys of what failed since the last wish list. */
  readonly #failed = new Set<string>();
  /**
   * By request key, what was drawn for this wish list, and what is still on screen from those before. The cache may
   * have no room for all of it, and none of it is drawn again.
   */
  readonly #drawn = new Map<string, RenderResult>();
  /** What the present pass has yet to draw. */
  #waiting: RenderRequest[] = [];
  #startTimer: unknown = null;
  #passCount = 0;
  #passTime = Number.NEGATIVE_INFINITY;
  #disposed = false;

  constructor(document: Pick<PdfDocument, "render">, options: PageRendererOptions = {}) {
    const { startDelayMs = 80, keepOverlap = 0.7, progressiveMs = PARTIAL_EVERY_MS, timers = PAGE_TIMERS } = options;
    this.#document = document;
    this.#startDelayMs = Math.max(startDelayMs, 0);
    this.#keepOverlap = keepOverlap;
    this.#progressiveMs = Math.max(progressiveMs, 0);
    this.#timers = timers;
    this.#ownsCache = !options.cache;
    this.cache = options.cache ?? new PictureCache({ maxBytes: options.cacheBytes });
  }

  get wanted(): readonly RenderRequest[] {
    return this.#wanted;
  }

  /** The requests that are being drawn. */
  get inFlight(): RenderRequest[] {
    return [...this.#renders.values()].map(({ request }) => request);
  }

  get passCount(): number {
    return this.#passCount;
  }

  /** When the last pass began, by the page's clock. */
  get passTime(): number {
    return this.#passTime;
  }

  /** Whether a pass waits for its start. */
  get pending(): boolean {
    return this.#startTimer !== null;
  }

  /** Takes all that is wanted from now on, the most urgent first. What failed before is tried again. */
  request(requests: readonly RenderRequest[], { immediate = false } = {}): void {
    if (this.#disposed) return;
    this.#want(requests);
    this.#failed.clear();
    for (const [key, picture] of this.#drawn) if (!this.cache.isShown(picture)) this.#drawn.delete(key);
    const focus = requests.find(({ role }) => role !== "backdrop");
    if (focus) this.cache.setFocus(focus.page, this.#wantedPages());
    if (!this.#hasWork()) return;
    if (immediate) this.#startPass();
    else this.#schedulePass();
  }

  /** A picture that can stand for the request: one in the cache, or one that had to leave it while it is on screen. */
  cachedFor(request: RenderRequest): RenderResult | null {
    const key = requestKey(request);
    const drawn = this.#drawn.get(key);
    const picture = this.cache.get(key) ?? (drawn && this.cache.isShown(drawn) ? drawn : null);
    return picture && covers(picture.request, request) ? picture : null;
  }

  /** Draws one page anew, or all, because what they show has changed. */
  invalidate(page?: number): void {
    if (this.#disposed) return;
    this.#abort((request) => page === undefined || request.page === page);
    this.cache.invalidate(page);
    this.#drawn.clear();
    if (this.#hasWork()) this.#schedulePass();
  }

  cancelAll(): void {
    this.#clearStartTimer();
    this.#want([]);
    this.#abort(() => true);
  }

  /** Follows pages to their new places, like the cache, whose answer it gives. */
  remapPages(oldIndexOfNewPage: readonly (number | null)[]): Map<RenderRequest, RenderRequest> {
    this.cancelAll();
    this.#drawn.clear();
    return this.cache.remap(oldIndexOfNewPage);
  }

  dispose(): void {
    this.cancelAll();
    this.#disposed = true;
    if (this.#ownsCache) this.cache.clear();
  }

  #want(requests: readonly RenderRequest[]): void {
    this.#wanted = [...requests];
    this.#wantedKeys = new Set(requests.map(requestKey));
    this.#waiting = [];
  }

  #wantedPages(): Set<number> {
    return new Set(this.#wanted.map(({ page }) => page));
  }

  #hasWork(): boolean {
    return (
      this.#wanted.some((request) => this.#isMissing(request)) ||
      this.inFlight.some((request) => !this.#isStillWanted(request))
    );
  }

  #isMissing(request: RenderRequest): boolean {
    const key = requestKey(request);
    const sources = [this.#renders.get(key), this.#drawn.get(key), this.cache.get(key)];
    return (
      !this.#failed.has(regionKey(request)) && !sources.some((source) => source && covers(source.request, request))
    );
  }

  #isStillWanted(request: RenderRequest): boolean {
    const { region } = request;
    const key = requestKey(request);
    if (!region || !this.#wantedKeys.has(key)) return this.#wantedKeys.has(key);
    return this.#wanted.some(
      (wanted) =>
        wanted.region !== null &&
        requestKey(wanted) === key &&
        coverageFraction(region, wanted.region) >= this.#keepOverlap,
    );
  }

  #abort(isMeant: (request: RenderRequest) => boolean): void {
    for (const [key, { request, controller }] of [...this.#renders]) {
      if (!isMeant(request)) continue;
      this.#renders.delete(key);
      controller.abort();
    }
  }

  #schedulePass(): void {
    if (this.#startDelayMs === 0) this.#startPass();
    else this.#armStartTimer();
  }

  #armStartTimer(): void {
    this.#startTimer ??= this.#timers.setTimeout(() => this.#startPass(), this.#startDelayMs);
  }

  #clearStartTimer(): void {
    if (this.#startTimer !== null) this.#timers.clearTimeout(this.#startTimer);
    this.#startTimer = null;
  }

  #startPass(): void {
    this.#clearStartTimer();
    this.#abort((request) => !this.#isStillWanted(request));
    this.#passCount++;
    this.#passTime = performance.now();
    this.#waiting = this.#wanted.filter((request) => this.#isMissing(request));
    queueMicrotask(() => this.#drawOn());
  }

  /** Begins as many renders as may go on, once the aborted ones are over, and notices when all is done. */
  #drawOn(): void {
    if (this.#disposed || this.#unsettled > this.#renders.size) return;
    while (this.#renders.size < MAX_RENDERS) {
      const next = this.#waiting.findIndex((request) => !this.#renders.has(requestKey(request)));
      if (next < 0) break;
      void this.#draw(this.#waiting.splice(next, 1)[0]);
    }
    if (this.#renders.size > 0 || this.pending) return;
    // Always by the timer: a document that was closed fails at once, time after time, and must not hold up the page.
    if (this.#hasWork()) this.#armStartTimer();
    else this.events.emit("idle", {});
  }

  async #draw(request: RenderRequest): Promise<void> {
    const render: Render = { request, controller: new AbortController() };
    this.#renders.set(requestKey(request), render);
    this.#unsettled++;
    let finish: () => void;
    try {
      const { signal } = render.controller;
      const result = await this.#document.render(request, signal, this.#progressOptions(render));
      finish = () => this.#takeResult(render, result);
    } catch (error) {
      finish = () => this.#takeFailure(render, error);
    }
    this.#unsettled--;
    finish();
    this.#drawOn();
  }

  /** Takes a render off the list. False when it was aborted, whatever it still brings. */
  #end({ request, controller }: Render): boolean {
    return !controller.signal.aborted && this.#renders.delete(requestKey(request));
  }

  #progressOptions(render: Render): RenderProgressOptions | undefined {
    if (this.#progressiveMs === 0) return undefined;
    return {
      everyMs: this.#progressiveMs,
      wantsPartial: (request) => this.partialWanted?.(request) ?? true,
      onPartial: (partial) => {
        if (!render.controller.signal.aborted && this.#wantedKeys.has(requestKey(partial.request))) {
          this.events.emit("progress", { ...partial, partial: true });
        }
        freePixels(partial.pixels);
      },
    };
  }

  #takeResult(render: Render, result: RenderResult): void {
    const key = requestKey(render.request);
    if (!this.#end(render) || !this.#wantedKeys.has(key)) {
      this.cache.release(result);
      return;
    }
    this.#drawn.set(key, result);
    const isStored = this.cache.put(result, this.#wantedPages());
    this.events.emit("rendered", result);
    if (!isStored) this.cache.release(result);
  }

  #takeFailure(render: Render, error: unknown): void {
    const { request } = render;
    if (!this.#end(render)) return;
    if (error instanceof Error && error.name === "AbortError") return;
    this.#failed.add(regionKey(request));
    this.events.emit("failed", { request, error });
  }
}

import { Emitter } from "@quorvel/core/events/emitter";
import type { RenderProgressOptions } from "../document/page-render";
import type { PdfDocument } from "../document/pdf-document";
import { freePixels, PictureCache } from "./picture-cache";
import { coverageFraction, covers, type RenderRequest, type RenderResult, regionKey, requestKey } from "./planning";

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

/** A render that goes on. One that was aborted is no longer among them, whatever it still brings. */
interface Render {
  readonly request: RenderRequest;
  readonly controller: AbortController;
}

/**
 * Turns wish lists into pictures. Each list replaces the one before it: a pass aborts what is no longer wanted, draws
 * what is missing, and the next pass begins once all of that is over.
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
  readonly #renders = new Set<Render>();
  /** Region keys of what failed since the last wish list. */
  readonly #failed = new Set<string>();
  /** The same of what was drawn. The cache may have no room for all of it, and nothing is drawn twice for one list. */
  readonly #drawn = new Set<string>();
  #startTimer: unknown = null;
  #passes: Promise<void> = Promise.resolve();
  #passCount = 0;
  #disposed = false;

  constructor(document: Pick<PdfDocument, "render">, options: PageRendererOptions = {}) {
    const { startDelayMs = 80, keepOverlap = 0.7, progressiveMs = 1800, timers = PAGE_TIMERS } = options;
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
    return [...this.#renders].map(({ request }) => request);
  }

  get passCount(): number {
    return this.#passCount;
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
    this.#drawn.clear();
    const focus = requests.find(({ role }) => role !== "backdrop");
    if (focus) this.cache.setFocus(focus.page, this.#wantedPages());
    if (!this.#hasWork()) return;
    if (immediate) this.#startPass();
    else this.#schedulePass();
  }

  cachedFor(request: RenderRequest): RenderResult | null {
    return this.cache.entriesFor(request.page).find((picture) => covers(picture.request, request)) ?? null;
  }

  /** Draws one page anew, or all, because what they show has changed. */
  invalidate(page?: number): void {
    if (this.#disposed) return;
    this.#abort(({ request }) => page === undefined || request.page === page);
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
  }

  #wantedPages(): Set<number> {
    return new Set(this.#wanted.map(({ page }) => page));
  }

  #hasWork(): boolean {
    return (
      this.#wanted.some((request) => this.#isMissing(request)) ||
      [...this.#renders].some((render) => !this.#isStillWanted(render))
    );
  }

  #isMissing(request: RenderRequest): boolean {
    const key = regionKey(request);
    return (
      !this.#failed.has(key) &&
      !this.#drawn.has(key) &&
      !this.cachedFor(request) &&
      !this.inFlight.some((drawing) => covers(drawing, request))
    );
  }

  #isStillWanted({ request }: Render): boolean {
    const { region } = request;
    const key = requestKey(request);
    return this.#wanted.some(
      (wanted) =>
        requestKey(wanted) === key &&
        (!region || (wanted.region !== null && coverageFraction(region, wanted.region) >= this.#keepOverlap)),
    );
  }

  #abort(isMeant: (render: Render) => boolean): void {
    for (const render of [...this.#renders].filter(isMeant)) {
      this.#renders.delete(render);
      render.controller.abort();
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
    this.#abort((render) => !this.#isStillWanted(render));
    const pass = () => this.#pass();
    this.#passes = this.#passes.then(pass, pass);
  }

  async #pass(): Promise<void> {
    if (this.#disposed) return;
    this.#passCount++;
    const drawings: Promise<void>[] = [];
    for (const request of this.#wanted) {
      if (this.#isMissing(request) && !this.#isKeyBusy(request)) drawings.push(this.#draw(request));
    }
    await Promise.all(drawings);
    if (this.#disposed) return;
    // Always by the timer: a document that was closed fails at once, time after time, and must not hold up the page.
    if (this.#hasWork()) this.#armStartTimer();
    else if (this.#renders.size === 0) this.events.emit("idle", {});
  }

  /** One render at a time for each request key, since the cache keeps one picture for it. */
  #isKeyBusy(request: RenderRequest): boolean {
    return this.inFlight.some((drawing) => requestKey(drawing) === requestKey(request));
  }

  async #draw(request: RenderRequest): Promise<void> {
    const render: Render = { request, controller: new AbortController() };
    this.#renders.add(render);
    let result: RenderResult;
    try {
      result = await this.#document.render(request, render.controller.signal, this.#progressOptions(render));
    } catch (error) {
      this.#takeFailure(render, error);
      return;
    }
    this.#takeResult(render, result);
  }

  #progressOptions(render: Render): RenderProgressOptions | undefined {
    if (this.#progressiveMs === 0) return undefined;
    return {
      everyMs: this.#progressiveMs,
      wantsPartial: (request) => this.partialWanted?.(request) ?? true,
      onPartial: (partial) => {
        if (this.#renders.has(render) && this.#wantedKeys.has(requestKey(partial.request))) {
          this.events.emit("progress", { ...partial, partial: true });
        }
        freePixels(partial.pixels);
      },
    };
  }

  #takeResult(render: Render, result: RenderResult): void {
    const isAwaited = this.#renders.delete(render);
    if (!isAwaited || !this.#wantedKeys.has(requestKey(render.request))) {
      this.cache.release(result);
      return;
    }
    this.#drawn.add(regionKey(render.request));
    const isStored = this.cache.put(result, this.#wantedPages());
    this.events.emit("rendered", result);
    if (!isStored) this.cache.release(result);
  }

  #takeFailure(render: Render, error: unknown): void {
    const isAwaited = this.#renders.delete(render);
    if (!isAwaited || (error instanceof Error && error.name === "AbortError")) return;
    this.#failed.add(regionKey(render.request));
    this.events.emit("failed", { request: render.request, error });
  }
}

import { PARTIAL_EVERY_MS } from "../../rendering/coarse-pass/partialCopies";
import { freePixels } from "../../rendering/picture-cache/freeCanvas";
import { regionKey } from "../../rendering/planning/comparing";
import type { RenderRequest, RenderResult } from "../../rendering/planning/renderRequest";
import type { RenderProgressOptions } from "./drawnDocument";

type Draw = (signal: AbortSignal, progress: RenderProgressOptions) => Promise<RenderResult>;

/** A page's picture that is drawn before anybody asks for it. Whoever does gets all that it shows until it is done, too. */
export class PictureAhead {
  readonly #request: RenderRequest;
  readonly result: Promise<RenderResult>;
  readonly #end = new AbortController();
  #progress: RenderProgressOptions | null = null;
  #tellTaken = () => {};

  constructor(request: RenderRequest, draw: Draw, isPageIdle = false) {
    this.#request = request;
    const whenWanted = new Promise<void>((resolve) => {
      this.#tellTaken = resolve;
    });
    this.result = draw(this.#end.signal, {
      everyMs: PARTIAL_EVERY_MS,
      isPageIdle,
      whenWanted,
      wantsPartial: (asked) => this.#progress !== null && this.#progress.wantsPartial?.(asked) !== false,
      onPartial: (partial) => this.#progress?.onPartial(partial),
    });
    this.result.catch(() => {}); // whoever takes it is told
  }

  /** Null for any other picture. This one is then given up, but what was parsed for it serves the other. */
  takeFor(
    request: RenderRequest,
    signal?: AbortSignal,
    progress?: RenderProgressOptions,
  ): Promise<RenderResult> | null {
    if (regionKey(request) !== regionKey(this.#request)) {
      this.#end.abort();
      this.result.then(freeUnseen).catch(() => {}); // most are given up before they are done
      return null;
    }
    signal?.addEventListener("abort", () => this.#end.abort(), { once: true });
    this.#progress = progress ?? null;
    this.#tellTaken();
    return this.result;
  }
}

/** One that is on the screen stays there until the other takes its place. */
function freeUnseen({ pixels }: RenderResult): void {
  if (!(pixels instanceof HTMLCanvasElement && pixels.isConnected)) freePixels(pixels);
}

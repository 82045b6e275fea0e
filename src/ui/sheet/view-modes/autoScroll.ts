import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";

/** Pixels a second. */
const AUTO_SCROLL_SPEEDS: readonly number[] = [20, 40, 80, 160, 320, 640];
const FIRST_SPEED = 2;
/** A window that was hidden must not jump when it comes back. */
const LONGEST_FRAME_MS = 250;
/** So many frames without movement are the end of the drawing. */
const FRAMES_AT_END = 30;

interface ScrollStep {
  readonly pixels: number;
  /** The part of a pixel that is left for the next frame. */
  readonly carried: number;
}

export function autoScrollStep(carried: number, speed: number, elapsedMs: number): ScrollStep {
  const way = carried + (Math.max(0, speed) * clamp(elapsedMs, 0, LONGEST_FRAME_MS)) / 1000;
  const pixels = Math.floor(way);
  return { pixels, carried: way - pixels };
}

class AutoScroll {
  #speed = FIRST_SPEED;
  #carried = 0;
  #framesAtRest = 0;
  #last = performance.now();
  #frame = requestAnimationFrame((now) => this.#onFrame(now));
  readonly #listening = new AbortController();

  constructor(
    private readonly viewer: Pick<PdfViewer, "element" | "scrollBy">,
    private readonly onEnd: () => void,
  ) {
    viewer.element.addEventListener("pointerdown", onEnd, { capture: true, signal: this.#listening.signal });
  }

  changeSpeed(step: 1 | -1): void {
    this.#speed = clamp(this.#speed + step, 0, AUTO_SCROLL_SPEEDS.length - 1);
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
    this.#listening.abort();
  }

  #onFrame(now: number): void {
    const { element } = this.viewer;
    const { pixels, carried } = autoScrollStep(this.#carried, AUTO_SCROLL_SPEEDS[this.#speed]!, now - this.#last);
    this.#carried = carried;
    this.#last = now;
    if (pixels > 0) {
      const before = element.scrollTop;
      this.viewer.scrollBy(0, pixels);
      this.#framesAtRest = element.scrollTop === before ? this.#framesAtRest + 1 : 0;
    }
    if (this.#framesAtRest > FRAMES_AT_END) this.onEnd();
    else this.#frame = requestAnimationFrame((next) => this.#onFrame(next));
  }
}

let running: AutoScroll | null = null;

/** Scrolls down by itself, until the end of the drawing, a press on it, or Escape. */
export function startAutoScroll(): void {
  const viewer = callEngine("Scrolling", (adapter) => adapter.engineHandles())?.viewer;
  if (!viewer || running) return;
  running = new AutoScroll(viewer, stopAutoScroll);
  showToast("Scrolling. Esc stops it.");
}

export function stopAutoScroll(): void {
  running?.stop();
  running = null;
}

export function isAutoScrolling(): boolean {
  return running !== null;
}

/** One step faster or slower. */
export function changeAutoScrollSpeed(step: 1 | -1): void {
  running?.changeSpeed(step);
}

import { clamp } from "@quorvel/core/geometry/numbers";
import type { BatchProgress } from "./runBatch";

const LEAST_SHARE = 0.05;
const LEAST_SECONDS = 5;
/** How much a new estimate counts, and how far it has to be off before people see it. */
const NEW_WEIGHT = 0.3;
const TOLERANCE = 0.15;
const MINUTES_FROM = 120;

/** Tells people how long a batch will take, without a figure that jumps. */
export class TimeLeft {
  /** In seconds; what people see. */
  #shown: number | null = null;

  /** `elapsed` is in seconds. Empty as long as nobody can tell. */
  text({ file, files, page, pages }: BatchProgress, elapsed: number): string {
    const pageShare = page && pages ? clamp((page - 1) / pages, 0, 1) : 0;
    const share = files > 0 ? clamp((file - 1 + pageShare) / files, 0, 1) : 0;
    if (share === 1) this.#shown = 0;
    else if (share >= LEAST_SHARE && elapsed >= LEAST_SECONDS) this.#take((elapsed * (1 - share)) / share);
    if (!this.#shown) return "";
    if (this.#shown < MINUTES_FROM) return `about ${this.#shown} s left`;
    return `about ${Math.round(this.#shown / 60)} min left`;
  }

  #take(estimate: number): void {
    const shown = this.#shown;
    const next = shown === null ? estimate : (1 - NEW_WEIGHT) * shown + NEW_WEIGHT * estimate;
    if (shown === null || Math.abs(next - shown) > TOLERANCE * Math.max(shown, 1)) this.#shown = rounded(next);
  }
}

function rounded(seconds: number): number {
  if (seconds >= MINUTES_FROM) return 60 * Math.round(seconds / 60);
  return Math.max(10, 10 * Math.round(seconds / 10));
}

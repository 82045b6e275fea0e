import type { Drawing } from "@app/state/drawing/drawing";
import { UndoTimeline } from "./undoTimeline";

/** What all files that only the steps still hold may take together. */
const MAX_BYTES = 512 * 1024 ** 2;

/** The timelines of all open drawings. */
export class OpenTimelines {
  /** The drawing that came to the front last is the last one. */
  readonly #timelines = new Map<Drawing, UndoTimeline>();

  constructor(private readonly maxBytes = MAX_BYTES) {}

  get drawings(): readonly Drawing[] {
    return [...this.#timelines.keys()];
  }

  /** The drawing that is, or was last, in front. */
  get latest(): Drawing | null {
    return this.drawings.at(-1) ?? null;
  }

  of(drawing: Drawing): UndoTimeline {
    const timeline = this.#timelines.get(drawing) ?? new UndoTimeline();
    this.#timelines.set(drawing, timeline);
    return timeline;
  }

  cameToFront(drawing: Drawing): void {
    const timeline = this.of(drawing);
    this.#timelines.delete(drawing);
    this.#timelines.set(drawing, timeline);
  }

  drop(drawing: Drawing): void {
    this.#timelines.delete(drawing);
  }

  /** Until the files fit, steps go from the drawing that was in front longest ago. */
  dropOldest(): void {
    for (const timeline of this.#timelines.values()) {
      while (timeline.size > 0 && this.#heldBytes() > this.maxBytes) timeline.dropOldest();
    }
  }

  #heldBytes(): number {
    const files = new Set([...this.#timelines.values()].flatMap((timeline) => timeline.files));
    return [...files].reduce((sum, { length }) => sum + length, 0);
  }
}

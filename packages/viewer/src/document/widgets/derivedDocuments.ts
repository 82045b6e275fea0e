import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { RendererDocument } from "../renderer/rendererLibrary";

const MAX_DOCUMENTS = 3;

export interface DerivedDocument {
  readonly document: RendererDocument;
  /** The page to draw from, counted from 1. */
  readonly pageNumber: number;
}

/** Renderer documents made to draw looks that the drawing's own can't, the oldest first. */
export class DerivedDocuments {
  readonly #documents = new Map<string, DerivedDocument>();
  readonly #drawing = new WorkQueue();
  #isClosed = false;

  /**
   * Draws from the document of a key, which `open` makes when it isn't there. Null when it makes none. One caller
   * follows the other, so that no document is destroyed while it is drawn from.
   */
  draw<Result>(
    key: string,
    open: () => Promise<DerivedDocument | null>,
    draw: (derived: DerivedDocument) => Promise<Result>,
  ): Promise<Result | null> {
    return this.#drawing.run(async () => {
      const derived = this.#documents.get(key) ?? (await this.#open(key, open));
      return derived && draw(derived);
    });
  }

  /** Destroys all at once; what is being drawn from them fails. */
  async clear(): Promise<void> {
    const all = [...this.#documents.values()];
    this.#documents.clear();
    await Promise.all(all.map(destroy));
  }

  /** As `clear`, for good. */
  close(): Promise<void> {
    this.#isClosed = true;
    return this.clear();
  }

  async #open(key: string, open: () => Promise<DerivedDocument | null>): Promise<DerivedDocument | null> {
    const derived = this.#isClosed ? null : await open();
    if (!derived) return null;
    if (this.#isClosed) {
      await destroy(derived);
      return null;
    }
    this.#documents.set(key, derived);
    if (this.#documents.size > MAX_DOCUMENTS) {
      const [[oldest, dropped]] = this.#documents;
      this.#documents.delete(oldest);
      await destroy(dropped);
    }
    return derived;
  }
}

function destroy({ document }: DerivedDocument): Promise<void> {
  return document.loadingTask.destroy();
}

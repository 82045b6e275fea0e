import type { Drawing } from "@app/state/drawing/drawing";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { draftStorage } from "../drafts/draftStorage";
import { keepCopyOf } from "../drafts/keptFiles";

/** The copy of a drawing's file, for a browser that can't open the file again by itself. */
export class FileCopy {
  /** Without an id while it is being made, or when there could be none. */
  #copy: { id: string | null } | null = null;
  /** Copies are made and deleted one after the other: a save may come while the file of before is still being copied. */
  readonly #work = new WorkQueue();

  get id(): string | null {
    return this.#copy?.id ?? null;
  }

  /** It was kept by the page before this one. */
  found(id: string): void {
    this.#copy = { id };
  }

  /** Once for each file, when the first change is made: tells whether it was. `tell` hears why there is none, or null. */
  keep({ name, disk }: Drawing, tell: (note: string | null) => void): boolean {
    if (this.#copy || !disk) return false;
    const copy: { id: string | null } = { id: null };
    this.#copy = copy;
    this.#inOrder(async () => {
      if (this.#copy !== copy) return;
      const kept = await keepCopyOf(name, disk.bytes);
      if ("id" in kept) copy.id = kept.id;
      if (this.#copy === copy) tell("note" in kept ? kept.note : null);
    });
    return true;
  }

  drop(): void {
    const copy = this.#copy;
    this.#copy = null;
    if (!copy) return;
    this.#inOrder(async () => {
      if (copy.id !== null) await (await draftStorage().durable).deleteFile(copy.id);
    });
  }

  /** What fails leaves the drafts as they are, and at worst a copy too many. */
  #inOrder(work: () => Promise<void>): void {
    this.#work.run(work).catch(() => {});
  }
}

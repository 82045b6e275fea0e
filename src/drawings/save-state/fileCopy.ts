import type { Drawing } from "@app/state/drawing/drawing";
import { libraryHooks } from "@app/state/engine-access/hooks/commandHooks";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { draftStorage } from "../drafts/draftStorage";
import { keepCopyOf, keepNoteText } from "../drafts/keptFiles";

const copies = new WeakMap<Drawing, FileCopy>();
/** Copies are made and deleted one after the other: a save may come while the file of before is still being copied. */
const work = new WorkQueue();

/** The copy of a drawing's file, for a browser that can't open the file again by itself. Equal ones shared it in earlier days. */
export class FileCopy {
  /**
   * Without an id while it is being made, or when there could be none. One that only the drafts tell of may have made room
   * for others since.
   */
  #copy: { id: string | null; readonly isTold?: boolean } | null = null;
  #tell: (note: string | null) => void = () => {};

  constructor(private readonly drawing: Drawing) {
    copies.set(drawing, this);
  }

  get id(): string | null {
    return this.#copy?.id ?? null;
  }

  /** It was kept by the page before this one. */
  found(id: string): void {
    this.#copy = { id, isTold: true };
  }

  /** Once for each file, when the first change is made: tells whether it was. `tell` hears why there is none, or null. */
  keep(tell: (note: string | null) => void): boolean {
    this.#tell = tell;
    const { name, disk, drafts } = this.drawing;
    const [place] = drafts;
    const told = this.#copy?.isTold ? this.#copy.id : null;
    if ((this.#copy && !told) || !disk || !place) return false;
    const copy = { id: told };
    this.#copy = copy;
    inOrder(async () => {
      if (this.#copy !== copy || (told && (await isThere(told)))) return;
      copy.id = null;
      const kept = await keepCopyOf(name, disk.bytes, place.key, libraryHooks.fileOf?.(this.drawing));
      if ("id" in kept) copy.id = kept.id;
      if (this.#copy === copy) tell("note" in kept ? kept.note : null);
      for (const { drawing } of viewerStore.get().tabs.tabs) copies.get(drawing)?.madeRoom(kept.dropped);
    });
    return !told;
  }

  /** The copies of these ids are gone, for the sake of another drawing. */
  madeRoom(dropped: readonly string[]): void {
    if (!this.#copy?.id || !dropped.includes(this.#copy.id)) return;
    this.#copy = { id: null };
    this.#tell(keepNoteText("replaced"));
  }

  /** The next `keep` tries again what could not be kept. */
  forgetFailure(): void {
    if (this.#copy?.id === null) this.#copy = null;
  }

  drop(): void {
    const copy = this.#copy;
    this.#copy = null;
    if (!copy) return;
    inOrder(async () => {
      const isShared = viewerStore.get().tabs.tabs.some(({ drawing }) => copies.get(drawing)?.id === copy.id);
      if (copy.id !== null && !isShared) await (await draftStorage().durable).deleteFile(copy.id);
    });
  }
}

async function isThere(copy: string): Promise<boolean> {
  return (await (await draftStorage().durable).listFiles()).some(({ id }) => id === copy);
}

/** What fails leaves the drafts as they are, and at worst a copy too many. */
function inOrder(step: () => Promise<void>): void {
  work.run(step).catch(() => {});
}

import { onDrawingChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { Store } from "@app/state/store";
import { messageOf } from "@quorvel/core/messageOf";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";

export interface ReadItems<Items> {
  /** Null while they aren't read. */
  readonly items: Items | null;
  /** The drawing is so large that they are read only when somebody asks for them. */
  readonly isLarge: boolean;
  /** A sentence when they can't be read. */
  readonly error: string | null;
}

interface FileReadingOptions<Items> {
  /** As people call them: "bookmarks". */
  readonly name: string;
  readonly read: (bytes: Uint8Array) => Promise<Items>;
  /** Reads them out of a file that isn't held. Null where that takes the whole file. */
  readonly readPart?: (file: BlobLike, pageCount: number) => Promise<Items | null>;
  /** What was shown before may go on in what was read now. */
  readonly carry?: (before: Items | null, now: Items) => Items;
}

/** What a panel shows out of the file of the drawing in front: read while somebody follows it, and anew after changes. */
export class FileReading<Items> {
  readonly store = new Store<ReadItems<Items>>({ items: null, isLarge: false, error: null });
  /** The drawing and its bytes or file that the store speaks of. It may close while nobody follows. */
  #shown: { readonly drawing: WeakRef<Drawing>; readonly content: WeakRef<object> | undefined } | null = null;
  #latest: Promise<void> = Promise.resolve();
  #isPaused = false;
  /** The pages that the items speak of. */
  #pageIds: readonly string[] | null = null;

  constructor(private readonly options: FileReadingOptions<Items>) {}

  /** Gives the function that ends it. */
  readonly follow = (): (() => void) => {
    const read = () => void (this.#isPaused || this.readNow());
    const offs = [onFrontChange(read), onDrawingChange((drawing) => drawing === frontDrawing() && read())];
    read();
    return () => {
      for (const off of offs) off();
    };
  };

  /** False while the items still number the pages as they were before a change. */
  get knowsPages(): boolean {
    return this.#pageIds !== null && this.#pageIds === frontDrawing()?.pageIds;
  }

  /** Whether the store has all that it tells of the drawing as it is now. */
  readonly isReady = (): boolean => {
    const { items, isLarge, error } = this.store.get();
    return this.#isShown(frontDrawing()) && (items !== null || isLarge || error !== null);
  };

  readonly prepare = (): Promise<void> => this.readNow();

  #isShown(drawing: Drawing | null): boolean {
    if (!drawing || this.#shown?.drawing.deref() !== drawing) return false;
    return this.#shown.content?.deref() === (drawing.bytes ?? drawing.file ?? undefined);
  }

  /** While the work runs, changes of the drawing don't make the store read: it is told what the items are. */
  async during(items: Items, work: () => Promise<void>): Promise<void> {
    this.#isPaused = true;
    try {
      await work();
    } finally {
      this.#isPaused = false;
    }
    this.store.set({ items });
    await this.readNow(true);
  }

  /** Reads the items where they have changed. Those of a large drawing are read only when `isAsked`. */
  readNow(isAsked = false): Promise<void> {
    const drawing = frontDrawing();
    const isWanted = !this.#isShown(drawing) || (isAsked && this.store.get().isLarge);
    // Without a drawing, it is being shown anew, or another one comes.
    if (drawing && isWanted) this.#latest = this.#read(drawing, isAsked);
    return this.#latest;
  }

  async #read(drawing: Drawing, isAsked: boolean): Promise<void> {
    const { store } = this;
    const content = drawing.bytes ?? drawing.file;
    const isSameDrawing = this.#shown?.drawing.deref() === drawing;
    if (!isSameDrawing) store.set({ items: null, isLarge: false, error: null });
    const reading = { drawing: new WeakRef(drawing), content: content ? new WeakRef(content) : undefined };
    const { pageIds } = drawing;
    this.#shown = reading;
    if (!drawing.bytes && !isAsked) {
      store.set({ items: null, isLarge: true, error: null });
      return;
    }
    const { name, carry = (_, now) => now } = this.options;
    try {
      store.set({ isLarge: false });
      const items = await this.#itemsOf(drawing);
      if (this.#shown !== reading) return;
      this.#pageIds = pageIds;
      store.set((before) => ({ items: items && carry(before.items, items), error: null }));
    } catch (error) {
      if (this.#shown !== reading) return;
      const reason = messageOf(error);
      store.set({ items: null, isLarge: false, error: `The ${name} can't be read: ${reason}` });
    }
  }

  async #itemsOf(drawing: Drawing): Promise<Items | null> {
    const { bytes, file, pageIds } = drawing;
    const { read, readPart } = this.options;
    const part = !bytes && file && (await readPart?.(file, pageIds.length).catch(() => null));
    if (part) return part;
    const whole = bytes ?? (await engineFor(drawing).readDocumentBytes());
    return whole && read(whole);
  }
}

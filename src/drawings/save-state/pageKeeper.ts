import { type DraftPlace, type Drawing, inTurn } from "@app/state/drawing";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { messageOf } from "@quorvel/core/messageOf";
import { type ChangedPages, draftStorage, keptFileId, PAGES_COPY } from "../drafts";

/** Many pages are often changed one after the other, and each copy holds the whole drawing. */
const QUIET_MS = 2000;
/** A copy that took long is followed by a rest of so many times as long. */
const REST = 10;
/** Who never pauses gets a copy after so many rests. */
const MOST_RESTS = 5;

/** Bigger drawings are read by ranges from the disk. */
const MAX_BYTES = 128 * 1024 ** 2;
const NOT_KEPT = "its changed pages are kept nowhere else";

/** A copy of the drawing as it was at one moment, with drafts of its own. */
interface PagesCopy {
  readonly bytes: Uint8Array;
  /** The copy's id is the key of its drafts. */
  readonly place: DraftPlace;
  /** The name of the drawing's file on the disk. */
  readonly of: string | null;
}

/**
 * Keeps a drawing whose pages have changed, or that was made here and never saved: its file has them only when it is saved,
 * and drafts hold no more than markups. Nothing of a protected drawing is kept, nor what follows a redaction.
 */
export class PageKeeper {
  #copy: PagesCopy | null = null;
  /** Those before it, while drafts may still name them. */
  #former: readonly PagesCopy[] = [];
  /** What of the drawing lies on the disk. */
  #saved: Drawing["bytes"] | Drawing["file"];
  /** No file on the disk has the drawing. */
  #isNew = false;
  #failure: string | null = null;

  #timer: ReturnType<typeof setTimeout> | undefined;
  /** What the timer waits for, and when it ends at the latest. */
  #awaited: Drawing["bytes"] = null;
  #latest = 0;
  #isCopying = false;
  #copyingMs = 0;

  constructor(
    private readonly drawing: Drawing,
    private readonly drafts: {
      /** Writes them to all places, those of its file with what `copyFor` gives. */
      readonly keepWhole: () => Promise<void>;
      /** False for a drawing that is kept elsewhere. */
      readonly areWanted: () => boolean;
      /** The pages are kept, or `hindrance` tells why not. */
      readonly tried: () => void;
    },
  ) {
    this.#saved = this.#content;
  }

  get #content() {
    return this.drawing.bytes ?? this.drawing.file;
  }

  get #areChanged(): boolean {
    return this.#content !== this.#saved;
  }

  /** Why only a save keeps the pages. */
  get hindrance(): string | null {
    if (!this.#areChanged) return null;
    return this.#canKeep ? this.#failure : NOT_KEPT;
  }

  /** Changed pages will be kept in a moment. */
  get isWaiting(): boolean {
    return this.#areChanged && (this.#timer !== undefined || this.#isCopying);
  }

  get #canKeep(): boolean {
    const { bytes, lock, drafts } = this.drawing;
    return bytes !== null && bytes.length < MAX_BYTES && !lock && drafts.every(({ redacted }) => !redacted);
  }

  /** To be called after each change of the drawing. */
  noted(): void {
    const { bytes } = this.drawing;
    const isRunning = this.#timer !== undefined;
    if (this.#isCopying || (isRunning && bytes === this.#awaited) || !this.#isDue()) return;
    const rest = Math.max(QUIET_MS, REST * this.#copyingMs);
    const now = Date.now();
    if (!isRunning) this.#latest = now + MOST_RESTS * rest;
    this.#awaited = bytes;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#keep(), Math.min(rest, Math.max(0, this.#latest - now)));
  }

  #isDue(): boolean {
    const { bytes, drafts } = this.drawing;
    if (bytes === this.#copy?.bytes) return false;
    if (!this.#areChanged) return this.#copy !== null;
    return this.#canKeep && (this.#isNew || drafts.length > 0) && this.drafts.areWanted();
  }

  async #keep(): Promise<void> {
    this.#timer = undefined;
    this.#isCopying = true;
    this.#failure = null;
    try {
      await this.#renewCopy();
    } catch (error) {
      this.#failure = `${NOT_KEPT} (${messageOf(error)})`;
    }
    this.#isCopying = false;
    if (!this.#failure) this.noted(); // the pages may have changed meanwhile
    this.drafts.tried();
  }

  async #renewCopy(): Promise<void> {
    const { drawing } = this;
    // While pages change, the drawing's bytes can be older than its order.
    const { bytes, pageIds } = await inTurn(async () => ({ bytes: drawing.bytes, pageIds: drawing.pageIds }));
    if (!this.#isDue()) return;
    let copy: PagesCopy | null = null;
    if (this.#areChanged && bytes) {
      const key = PAGES_COPY + newId();
      await this.#write(key, bytes);
      if (drawing.bytes !== bytes || !this.#isDue()) {
        await (await draftStorage().durable).deleteFile(key);
        return;
      }
      copy = { bytes, place: { key, pageIds }, of: drawing.disk && keptFileId(drawing.disk.bytes) };
      drawing.drafts = [...drawing.drafts, copy.place];
    }
    if (this.#copy) this.#former = [...this.#former, this.#copy];
    this.#copy = copy;
    // The one before counts until the new one does. Whoever looks after the drafts tells why they can't be written.
    await this.drafts.keepWhole().then(
      () => this.#dropFormer(),
      () => {},
    );
  }

  async #write(id: string, bytes: Uint8Array): Promise<void> {
    const start = Date.now();
    const meta = { id, name: this.drawing.name, size: bytes.length, at: start };
    try {
      await (await draftStorage().durable).putFile(this.#isNew ? { ...meta, isNew: true } : meta, bytes);
    } finally {
      this.#copyingMs = Date.now() - start;
    }
  }

  async #dropFormer(): Promise<void> {
    const places = this.#former.map(({ place }) => place);
    this.#former = [];
    this.drawing.drafts = this.drawing.drafts.filter((place) => !places.includes(place));
    const storage = draftStorage();
    for (const { key } of places) {
      await (await storage.durable).deleteFile(key).catch(() => {}); // left over at worst
      await storage.drop(key).catch(() => {});
    }
  }

  /** What the draft in another place tells of the copy. */
  copyFor(file: DraftPlace): ChangedPages | null {
    const copy = this.#copy;
    if (!copy || copy.place === file) return null;
    const { pageIds } = file;
    const { place, of } = copy;
    const pages = place.pageIds.map((page) => pageIds.indexOf(page));
    return { file: place.key, pages, of, count: pageIds.length, ...(!this.drawing.disk && { isAfresh: true }) };
  }

  /** Whether these are the copy's own drafts, and a file on the disk has the drawing, too. */
  isPlaceOfCopy(place: DraftPlace | null): boolean {
    return place !== null && place === this.#copy?.place && !this.#isNew;
  }

  /** The drawing was opened from the copy whose drafts lie there. Its file on the disk doesn't have that. */
  tookUp(place: DraftPlace): void {
    const { bytes, disk } = this.drawing;
    if (bytes) this.#copy = { bytes, place, of: disk && keptFileId(disk.bytes) };
    this.#saved = null;
  }

  /** No file on the disk has the drawing. */
  isNew(): void {
    this.#isNew = true;
    this.#saved = null;
  }

  /** The file on the disk has the pages, or the person doesn't want them. */
  async done(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#saved = this.#content;
    this.#isNew = false;
    this.#failure = null;
    if (this.#copy) this.#former = [...this.#former, this.#copy];
    this.#copy = null;
    await this.#dropFormer();
  }
}

import { type DraftPlace, type Drawing, inTurn } from "@app/state/drawing";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { messageOf } from "@quorvel/core/messageOf";
import { type ChangedPages, draftStorage, keptFileId, PAGES_COPY } from "../drafts";
import { newDraftKey } from "./draftPlaces";

/** Many pages are often changed one after the other, and each copy holds the whole drawing. */
const QUIET_MS = 2000;

/** Bigger drawings are read by ranges from the disk. */
const MAX_BYTES = 128 * 1024 ** 2;
const NOT_KEPT = "its changed pages are kept nowhere else";

/** A copy of the drawing as it was at one moment, with drafts of its own. */
interface PagesCopy {
  readonly id: string;
  readonly bytes: Uint8Array;
  readonly place: DraftPlace;
  /** The name of the drawing's file on the disk. */
  readonly of: string | null;
}

/**
 * Keeps a drawing whose pages have changed: its file has them only when it is saved, and drafts hold no more than markups.
 * Nothing of a protected drawing is kept, nor what follows a redaction.
 */
export class PageKeeper {
  #copy: PagesCopy | null = null;
  /** What of the drawing lies on the disk. */
  #saved: Drawing["bytes"] | Drawing["file"];
  #failure: string | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly drawing: Drawing,
    private readonly drafts: {
      /** Writes them to all places, those of its file with what `copyFor` gives. */
      readonly keepWhole: () => Promise<void>;
      /** False for a drawing that is kept elsewhere. */
      readonly areWanted: () => boolean;
      readonly failed: (message: string) => void;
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
    return this.#areChanged && !this.#canKeep ? NOT_KEPT : this.#failure;
  }

  get #canKeep(): boolean {
    const { bytes, lock, drafts } = this.drawing;
    return bytes !== null && bytes.length < MAX_BYTES && !lock && drafts.every(({ redacted }) => !redacted);
  }

  /** To be called after each change of the drawing. */
  noted(): void {
    if (this.#timer !== undefined || !this.#isDue()) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      this.#keep().catch((error) => {
        this.#failure = `${NOT_KEPT} (${messageOf(error)})`;
        this.drafts.failed(this.#failure);
      });
    }, QUIET_MS);
  }

  #isDue(): boolean {
    const { bytes, drafts } = this.drawing;
    if (bytes === this.#copy?.bytes) return false;
    if (!this.#areChanged) return this.#copy !== null;
    return this.#canKeep && drafts.length > 0 && this.drafts.areWanted();
  }

  async #keep(): Promise<void> {
    const { drawing } = this;
    // While pages change, the drawing's bytes can be older than its order.
    const { bytes, pageIds } = await inTurn(async () => ({ bytes: drawing.bytes, pageIds: drawing.pageIds }));
    if (!bytes || !this.#isDue()) return;
    const before = this.#copy;
    if (this.#areChanged) {
      const { name } = drawing;
      const id = PAGES_COPY + newId();
      const durable = await draftStorage().durable;
      await durable.putFile({ id, name, size: bytes.length, at: Date.now() }, bytes);
      const takeKey = await newDraftKey(name, [bytes]);
      if (drawing.bytes !== bytes || !this.#isDue()) {
        await durable.deleteFile(id);
        this.noted();
        return;
      }
      const place = { key: takeKey(), pageIds };
      drawing.drafts = [...drawing.drafts, place];
      this.#copy = { id, bytes, place, of: drawing.disk && keptFileId(drawing.disk.bytes) };
    } else this.#copy = null;
    await this.drafts.keepWhole(); // the one before counts until the new one does
    if (before) await this.#drop(before);
    this.#failure = null;
  }

  async #drop({ id, place }: PagesCopy): Promise<void> {
    this.drawing.drafts = this.drawing.drafts.filter((other) => other !== place);
    const storage = draftStorage();
    await storage.drop(place.key).catch(() => {}); // left over at worst
    await (await storage.durable).deleteFile(id).catch(() => {});
  }

  /** What the draft in another place tells of the copy. */
  copyFor(file: DraftPlace): ChangedPages | null {
    const copy = this.#copy;
    if (!copy || copy.place === file) return null;
    const { pageIds } = file;
    const { id, place, of } = copy;
    const pages = place.pageIds.map((page) => pageIds.indexOf(page));
    return {
      file: id,
      key: place.key,
      pages,
      of,
      count: pageIds.length,
      ...(!this.drawing.disk && { isAfresh: true }),
    };
  }

  /** Whether these are the copy's own drafts. */
  isPlaceOfCopy(place: DraftPlace | null): boolean {
    return place !== null && place === this.#copy?.place;
  }

  /** The drawing was opened from this copy, which its file on the disk doesn't have. */
  tookUp(id: string, bytes: Uint8Array, place: DraftPlace): void {
    const { disk } = this.drawing;
    this.#copy = { id, bytes, place, of: disk && keptFileId(disk.bytes) };
    this.#saved = null;
  }

  /** The file on the disk has the pages, or the person doesn't want them. */
  async done(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#saved = this.#content;
    this.#failure = null;
    const copy = this.#copy;
    this.#copy = null;
    if (copy) await this.#drop(copy);
  }
}

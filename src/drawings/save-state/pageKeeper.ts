import type { CopyGuard, DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { inTurn } from "@app/state/drawing/turns";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { messageOf } from "@quorvel/core/messageOf";
import { readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import { keptFileId } from "../drafts/draftKeys";
import type { ChangedPages, KeptFileMeta } from "../drafts/draftRecords";
import { draftStorage } from "../drafts/draftStorage";
import { PAGES_COPY } from "../drafts/keptFiles";
import { thisPage } from "../drafts/openPages";
import { Rest } from "./rest";

const MIB = 1024 ** 2;
/** Encrypting takes several times the memory of a drawing. */
const MAX_BYTES = { plain: 1024 * MIB, locked: 256 * MIB } as const;
const NOT_KEPT = "its changed pages are kept nowhere else";

/** The bytes of a drawing, or the file that it is read from by ranges. Page edits put another in its place. */
type Content = Uint8Array | BlobLike;

/** A copy of the drawing as it was at one moment, with drafts of its own. */
interface PagesCopy {
  readonly content: Content;
  /** The copy's id is the key of its drafts. */
  readonly place: DraftPlace;
  /** The name of the drawing's file on the disk. */
  readonly of: string | null;
}

/**
 * Keeps a drawing whose pages have changed, or that was made here and never saved: its file has them only when it is saved,
 * and drafts hold no more than markups. Of a protected drawing the copy is encrypted as its file is; of one that is read
 * by ranges it has what page edits have put behind the file.
 */
export class PageKeeper {
  #copy: PagesCopy | null = null;
  /** Those before it, while drafts may still name them. */
  #former: readonly PagesCopy[] = [];
  /** What of the drawing lies on the disk. */
  #saved: Content | null;
  /** The size of the file that a drawing is read from by ranges, as it lies on the disk. */
  #fileSize: number;
  /** No file on the disk has the drawing. */
  #isNew = false;
  #guard: CopyGuard | null = null;
  #failure: string | null = null;

  #timer: ReturnType<typeof setTimeout> | undefined;
  #copying: Promise<void> | null = null;
  /** The first change is kept at once. Many pages are often changed one after the other, and each copy holds the whole drawing. */
  readonly #rest = new Rest(5, 200);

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
    this.#fileSize = drawing.file?.size ?? 0;
  }

  get #content(): Content | null {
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

  /** There may be room for them later. */
  get hasFailed(): boolean {
    return this.#failure !== null;
  }

  /** Changed pages will be kept in a moment. */
  get isWaiting(): boolean {
    return this.#areChanged && (this.#timer !== undefined || this.#copying !== null);
  }

  get #copyLock() {
    return this.drawing.lock ?? this.#guard?.lock ?? null;
  }

  get #canKeep(): boolean {
    const { bytes, file, token } = this.drawing;
    const lock = this.#copyLock;
    if (lock) return bytes !== null && bytes.length <= MAX_BYTES.locked && lock.mayLockCopies;
    if (bytes) return bytes.length <= MAX_BYTES.plain;
    // Without a shell nobody can be sure that the same file is opened again.
    return token !== null && file !== null && file.size - this.#fileSize <= MAX_BYTES.plain;
  }

  /** To be called after each change of the drawing. */
  noted(): void {
    if (this.#copying || this.#timer !== undefined || !this.#isDue()) return;
    this.#timer = setTimeout(() => void this.#keep(), this.#rest.leftMs);
  }

  /** The copy may be gone. */
  keepAnew(): void {
    this.#replaceCopy(null);
    this.noted();
  }

  /** Keeps at once what would be kept in a moment. */
  async hurry(): Promise<void> {
    await this.#copying;
    if (this.#timer === undefined) return;
    clearTimeout(this.#timer);
    await this.#keep();
  }

  #isDue(): boolean {
    const { drafts } = this.drawing;
    if (this.#content === this.#copy?.content) return false;
    if (!this.#areChanged) return this.#copy !== null;
    return this.#canKeep && (this.#isNew || drafts.length > 0) && this.drafts.areWanted();
  }

  async #keep(): Promise<void> {
    this.#timer = undefined;
    this.#failure = null;
    this.#copying = this.#renewCopy().catch((error) => {
      this.#failure = `${NOT_KEPT} (${messageOf(error)})`;
    });
    await this.#copying;
    this.#copying = null;
    if (!this.#failure) this.noted(); // the pages may have changed meanwhile
    this.drafts.tried();
  }

  async #renewCopy(): Promise<void> {
    const { drawing } = this;
    await afterPaint(); // the person sees the change first
    // While pages change, the drawing's bytes can be older than its order.
    const { content, pageIds } = await inTurn(async () => ({ content: this.#content, pageIds: drawing.pageIds }));
    if (!this.#isDue()) return;
    let copy: PagesCopy | null = null;
    if (this.#areChanged && content) {
      const key = PAGES_COPY + newId();
      await this.#rest.after(() => this.#write(key, content));
      if (this.#content !== content || !this.#isDue()) {
        await (await draftStorage().durable).deleteFile(key);
        return;
      }
      copy = { content, place: { key, pageIds }, of: this.#fileId };
      drawing.drafts = [...drawing.drafts, copy.place];
    }
    this.#replaceCopy(copy);
    // The one before counts until the new one does. Whoever looks after the drafts tells why they can't be written.
    await this.drafts.keepWhole().then(
      () => this.#dropFormer(),
      () => {},
    );
  }

  /** After a redaction the drawing no longer holds its file. */
  get #fileId(): string | null {
    const { disk, drafts } = this.drawing;
    return disk ? keptFileId(disk.bytes) : (drafts.find(({ redacted }) => redacted)?.redacted?.file ?? null);
  }

  async #write(id: string, content: Content): Promise<void> {
    const lock = this.#copyLock;
    const isHeld = content instanceof Uint8Array;
    const plain = isHeld ? content : await readByteRange(content, this.#fileSize, content.size);
    const bytes = lock ? await currentAdapter().lockBytes(plain, lock) : plain;
    const guardedBy = this.drawing.lock ? undefined : this.#guard?.name;
    const writer = await thisPage();
    const meta: KeptFileMeta = {
      ...{ id, name: this.drawing.name, size: bytes.length, at: Date.now() },
      ...(writer && { writer }),
      ...(guardedBy && { guardedBy }),
      ...(this.#isNew && { isNew: true }),
    };
    await (await draftStorage().durable).putFile(meta, bytes);
  }

  #replaceCopy(copy: PagesCopy | null): void {
    if (this.#copy) this.#former = [...this.#former, this.#copy];
    this.#copy = copy;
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
    return {
      ...{ file: place.key, pages, of, count: pageIds.length },
      ...(!this.drawing.disk && { isAfresh: true }),
      ...(!(copy.content instanceof Uint8Array) && { behind: this.#fileSize }),
    };
  }

  /** Whether these are the copy's own drafts, and a file on the disk has the drawing, too. */
  isPlaceOfCopy(place: DraftPlace | null): boolean {
    return place !== null && place === this.#copy?.place && !this.#isNew;
  }

  /** The drawing was opened from the copy whose drafts lie there. Its file on the disk doesn't have that. */
  tookUp(place: DraftPlace, fileSize = 0): void {
    const content = this.#content;
    if (content) this.#copy = { content, place, of: this.#fileId };
    this.#saved = null;
    this.#fileSize = fileSize;
  }

  /** After a redaction: deletes what was kept so far, since it holds what was there before. Fails when it can't. */
  async forget(): Promise<void> {
    const { durable } = draftStorage();
    for (const copy of [...this.#former, this.#copy]) if (copy) await (await durable).deleteFile(copy.place.key);
    this.#replaceCopy(null);
    await this.#dropFormer();
  }

  /** No file on the disk has the drawing: it is kept whole until it is saved. */
  madeHere(guard: CopyGuard | null): void {
    this.#isNew = true;
    this.#guard = guard;
    this.#saved = null;
  }

  /** The file on the disk has the pages, or the person doesn't want them. */
  async done(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#saved = this.#content;
    this.#fileSize = this.drawing.file?.size ?? 0;
    this.#isNew = false;
    this.#guard = null; // the person has chosen how its file is kept
    this.#failure = null;
    this.#replaceCopy(null);
    await this.#dropFormer();
  }
}

import { Emitter } from "@quorvel/core/events/emitter";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import type { PageGeometry, PageRotation } from "@quorvel/core/geometry/geometry";
import { normaliseRotation } from "@quorvel/core/geometry/page";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { DocumentFile } from "../opening/documentFile";
import type { RendererDocument, RendererPage } from "../renderer/rendererLibrary";
import type { FirstPages } from "./firstPages";
import { pageGeometries, pageGeometryOf, readPageEntries, sameGeometry } from "./pageGeometry";
import { type LoosePage, type PageOrder, type PageSlot, PageSlots, reorderedPages } from "./pageOrder";

const BACKGROUND_READS_AT_ONCE = 16;
const READS_AT_ONCE = 512;

/**
 * The pages of an open drawing in their present order. The renderer knows them by their place in the file, which is
 * their source here; an inserted blank page has the source −1.
 */
export class PageList {
  /** Pages that the renderer had read when the drawing opened, and reads begun since. */
  readonly openReads: number;
  lateReads = 0;

  readonly #document: RendererDocument;
  readonly #file: Pick<DocumentFile, "objects">;
  /** Null where the renderer hasn't read the page yet, and for a blank one. */
  #pages: (RendererPage | null)[];
  #geometry: PageGeometry[];
  #sourceMap: readonly number[] | null = null;
  /** The sources of the pages whose geometry is only what the file's page tree says. */
  readonly #uncertain: Set<number>;
  readonly #reads = new Map<number, Promise<RendererPage>>();
  readonly #slots = new PageSlots();
  readonly #events = new Emitter<{ geometry: readonly number[] }>({ onListenerError: () => {} });
  #isClosed = false;
  /** What closing the list fails. */
  readonly #steps = new Set<() => void>();

  constructor(document: RendererDocument, file: Pick<DocumentFile, "objects">, { pages, geometry }: FirstPages) {
    this.#document = document;
    this.#file = file;
    this.#pages = geometry.map((_, index) => pages[index] ?? null);
    this.#geometry = [...geometry];
    this.#uncertain = new Set(geometry.slice(pages.length).map(({ index }) => index));
    this.openReads = pages.length;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Of every page, as far as it is known. */
  get geometry(): readonly PageGeometry[] {
    return this.#geometry;
  }

  /** The source of each page; null while all stand as in the file. */
  get sourceMap(): readonly number[] | null {
    return this.#sourceMap;
  }

  /** Every page that the renderer has read, null in the place of the others. */
  get known(): readonly (RendererPage | null)[] {
    return this.#pages;
  }

  get isAllRead(): boolean {
    return this.#pages.every((page, index) => page || this.#sourceOf(index) < 0);
  }

  /** Whether the page's geometry is more than a first guess. */
  isCertain(page: number): boolean {
    return !this.#uncertain.has(this.#sourceOf(page));
  }

  /** Null for a blank page. Fails for a page that there isn't, and once the list is closed. */
  async read(page: number): Promise<RendererPage | null> {
    this.checkOpen();
    this.checkIndex(page);
    const source = this.#sourceOf(page);
    return this.#pages[page] ?? (source < 0 ? null : this.#readSource(source));
  }

  async readAll(): Promise<void> {
    this.checkOpen();
    const unread = this.#pages.flatMap((_, page) => (this.#isUnread(page) ? this.#sourceOf(page) : []));
    for (let start = 0; start < unread.length; start += READS_AT_ONCE) {
      await Promise.all(unread.slice(start, start + READS_AT_ONCE).map((source) => this.#readSource(source)));
    }
  }

  /** Reads what opening left out, a few pages whenever the browser is idle. */
  async readInBackground(): Promise<void> {
    for (let source = this.openReads; source < this.#document.numPages; ) {
      await idleMoment(500);
      if (this.#isClosed) return;
      const reads: Promise<unknown>[] = [];
      for (; source < this.#document.numPages && reads.length < BACKGROUND_READS_AT_ONCE; source++) {
        if (this.#isUnread(this.#placeOf(source))) reads.push(this.#readSource(source));
      }
      await Promise.allSettled(reads);
    }
  }

  /** Whoever turns a page knows better than its first reading. */
  setRotation(page: number, rotation: PageRotation): void {
    this.checkIndex(page);
    this.#uncertain.delete(this.#sourceOf(page));
    this.#geometry[page] = { ...this.#geometry[page], rotation: normaliseRotation(rotation) };
  }

  /** Tells of pages that turn out to look otherwise than their first geometry said; the answer ends that. */
  onGeometryChange(listener: (pages: readonly number[]) => void): () => void {
    return this.#events.on("geometry", listener);
  }

  /** Every page's geometry by the file's own objects; null when they don't tell. */
  async geometryFrom(objects: PdfObjects): Promise<readonly PageGeometry[] | null> {
    const entries = this.isAllRead ? [] : await readPageEntries(objects, this.#document.numPages);
    if (!entries) return null;
    const facts = this.#pages.map((page, index) => {
      const { cropBox, rotation, userUnit } = this.#geometry[index];
      const blank = { view: [cropBox.x1, cropBox.y1, cropBox.x2, cropBox.y2], rotate: rotation, userUnit, ref: null };
      return page ?? entries[this.#sourceOf(index)] ?? blank;
    });
    return pageGeometries(facts, objects);
  }

  /** Believes another file with the same pages about those that the renderer hasn't read. */
  async takeGeometryFrom(objects: PdfObjects): Promise<void> {
    const entries = await readPageEntries(objects, this.#document.numPages);
    const geometry = entries && (await pageGeometries(entries, null));
    if (!geometry || this.#isClosed || this.#sourceMap) return;
    this.takeGeometry(geometry.map((page, index) => (this.#pages[index] ? this.#geometry[index] : page)));
  }

  takeGeometry(geometry: readonly PageGeometry[]): void {
    const changed = geometry.flatMap(({ index }) =>
      this.#isUnread(index) && !sameGeometry(geometry[index], this.#geometry[index]) ? index : [],
    );
    this.#geometry = [...geometry];
    if (changed.length > 0) this.#events.emit("geometry", changed);
  }

  /** A token that brings the page back in a later order; null for a blank page and for one that there isn't. */
  slot(page: number): PageSlot | null {
    if (this.#isClosed || !(page in this.#pages) || this.#sourceOf(page) < 0) return null;
    return this.#slots.add(this.#leaf(page));
  }

  /** Takes a new order, and gives the new place of each page that was kept. Null, with nothing changed, for a bad one. */
  reorder(order: PageOrder): ReadonlyMap<number, number> | null {
    const leaves = reorderedPages(
      this.#pages.map((_, page) => this.#leaf(page)),
      this.#slots,
      order,
    );
    if (!leaves) return null;
    this.#pages = leaves.map(({ rendererPage }) => rendererPage);
    this.#geometry = leaves.map(({ geometry }, index) => ({ ...geometry, index }));
    this.#sourceMap = leaves.map(({ source }) => source);
    return new Map(order.newToOld.flatMap((old, page) => (old === null ? [] : [[old, page] as const])));
  }

  /** The step, which fails when the list closes first: the renderer never answers what it is asked then. */
  unlessClosed<Result>(step: Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      const fail = () => reject(new Error("document destroyed"));
      if (this.#isClosed) fail();
      else this.#steps.add(fail);
      step.then(resolve, reject).finally(() => this.#steps.delete(fail));
    });
  }

  /** Fails every read under way, and all later ones. */
  close(): void {
    this.#isClosed = true;
    for (const fail of this.#steps) fail();
    this.#events.clear();
  }

  checkOpen(): void {
    if (this.#isClosed) throw new Error("document destroyed");
  }

  checkIndex(page: number): void {
    if (page in this.#pages) return;
    throw new RangeError(`page ${page} out of range 0..${this.#pages.length - 1}`);
  }

  #leaf(page: number): LoosePage {
    return { rendererPage: this.#pages[page], source: this.#sourceOf(page), geometry: this.#geometry[page] };
  }

  #sourceOf(page: number): number {
    return this.#sourceMap ? this.#sourceMap[page] : page;
  }

  /** Where a page of the file stands now; −1 when it was removed. */
  #placeOf(source: number): number {
    return this.#sourceMap ? this.#sourceMap.indexOf(source) : source;
  }

  #isUnread(page: number): boolean {
    return this.#pages[page] === null && this.#sourceOf(page) >= 0;
  }

  #readSource(source: number): Promise<RendererPage> {
    let read = this.#reads.get(source);
    if (!read) {
      this.lateReads++;
      read = this.#readNow(source).finally(() => this.#reads.delete(source));
      this.#reads.set(source, read);
    }
    return read;
  }

  async #readNow(source: number): Promise<RendererPage> {
    const rendererPage = await this.unlessClosed(this.#document.getPage(source + 1));
    // An edit may have moved or removed the page meanwhile.
    const page = this.#placeOf(source);
    if (page < 0) return rendererPage;
    this.#pages[page] = rendererPage;
    if (!this.#uncertain.delete(source)) return rendererPage;
    const geometry = pageGeometryOf(page, rendererPage, this.#file.objects);
    if (sameGeometry(geometry, this.#geometry[page])) return rendererPage;
    this.#geometry[page] = geometry;
    this.#events.emit("geometry", [page]);
    return rendererPage;
  }
}

import { requestKey } from "../planning/comparing";
import type { RenderRequest, RenderResult } from "../planning/renderRequest";
import { freePixels } from "./freeCanvas";
import { pageDistance } from "./pageDistance";

export interface PictureCacheOptions {
  readonly maxBytes?: number;
  /** Takes each picture that nobody needs any more; by default its canvas is freed. */
  readonly onRelease?: (picture: RenderResult) => void;
}

const DEFAULT_MAX_BYTES = 50 * 1_048_576;

const TRAIL_PAGES = 8;
/** How near the focus a page of the trail must lie to keep its pictures beyond the far margin. */
const TRAIL_REACH = 4;

const NO_PAGES: ReadonlySet<number> = new Set();

/**
 * Keeps drawn pictures within a budget, one for each request key, and gives up those far from the page looked at.
 * A picture that is on screen may leave the cache, but its pixels live on until `unshow`.
 */
export class PictureCache {
  /** By request key, in the order of storing. */
  readonly #pictures = new Map<string, RenderResult>();
  /** The bytes of the pictures on screen. */
  readonly #shown = new Map<RenderResult["pixels"], number>();
  readonly #onRelease: (picture: RenderResult) => void;
  #maxBytes: number;
  #bytes = 0;
  #focus = 0;
  #farMargin = Number.POSITIVE_INFINITY;
  #trail: readonly number[] = [];

  constructor({
    maxBytes = DEFAULT_MAX_BYTES,
    onRelease = ({ pixels }) => freePixels(pixels),
  }: PictureCacheOptions = {}) {
    this.#maxBytes = budgetOf(maxBytes);
    this.#onRelease = onRelease;
  }

  get maxBytes(): number {
    return this.#maxBytes;
  }

  get bytes(): number {
    return this.#bytes;
  }

  get size(): number {
    return this.#pictures.size;
  }

  /** The page that the user looks at. */
  get focus(): number {
    return this.#focus;
  }

  /** The distance beyond which pictures go as soon as the focus moves; infinite when only the budget counts. */
  get farMargin(): number {
    return this.#farMargin;
  }

  /** The pages looked at before, oldest first. */
  get trail(): readonly number[] {
    return this.#trail;
  }

  get shownCount(): number {
    return this.#shown.size;
  }

  get shownBytes(): number {
    return [...this.#shown.values()].reduce((sum, bytes) => sum + bytes, 0);
  }

  setMaxBytes(bytes: number): void {
    this.#maxBytes = budgetOf(bytes);
    this.#evict(new Set([this.#focus]), this.entriesFor(this.#focus)[0]);
  }

  setFocus(page: number, protect = NO_PAGES): void {
    if (page === this.#focus) return;
    this.#trail = [...this.#trail.filter((other) => other !== this.#focus), this.#focus].slice(-TRAIL_PAGES);
    this.#focus = page;
    this.#dropFar(protect);
  }

  setFarMargin(distance: number): void {
    this.#farMargin = Number.isNaN(distance) ? Number.POSITIVE_INFINITY : Math.max(distance, 0);
    this.#dropFar(new Set([this.#focus]));
  }

  distance(page: number): number {
    return pageDistance(this.#focus, page);
  }

  /** Stores a picture in place of the one with the same key. False for one that is larger than the whole budget. */
  put(picture: RenderResult, protect = NO_PAGES): boolean {
    const key = requestKey(picture.request);
    const previous = this.#pictures.get(key);
    if (previous?.pixels === picture.pixels) return true;
    if (byteSize(picture) > this.#maxBytes) return false;
    if (previous) this.#remove(previous);
    this.#pictures.set(key, picture);
    this.#bytes += byteSize(picture);
    this.#evict(new Set([...protect, picture.request.page]), picture);
    return true;
  }

  /** Makes room for pictures that are about to be drawn, as far as unprotected pages give it; answers what is stored. */
  reserve(bytes: number, protect = NO_PAGES): number {
    if (bytes > 0 && bytes <= this.#maxBytes) {
      this.#shrinkTo(this.#maxBytes - bytes, ({ request }) => !protect.has(request.page));
    }
    return this.#bytes;
  }

  /** The picture stored for a request key. */
  get(key: string): RenderResult | null {
    return this.#pictures.get(key) ?? null;
  }

  entries(): RenderResult[] {
    return [...this.#pictures.values()];
  }

  entriesFor(page: number): RenderResult[] {
    return this.entries().filter(({ request }) => request.page === page);
  }

  /** Takes back a picture that the caller has no more use for. One that is stored or on screen stays alive. */
  release(picture: RenderResult): void {
    if (this.#shown.has(picture.pixels)) return;
    if (!this.entries().some(({ pixels }) => pixels === picture.pixels)) this.#onRelease(picture);
  }

  markShown(picture: RenderResult): void {
    this.#shown.set(picture.pixels, byteSize(picture));
  }

  isShown({ pixels }: RenderResult): boolean {
    return this.#shown.has(pixels);
  }

  unshow(picture: RenderResult): void {
    this.#shown.delete(picture.pixels);
    this.release(picture);
  }

  /** Gives up the pictures of one page, or all. */
  invalidate(page?: number): void {
    for (const picture of page === undefined ? this.entries() : this.entriesFor(page)) this.#remove(picture);
  }

  clear(): void {
    this.invalidate();
  }

  /**
   * Follows pages to their new places. The argument gives the old index of each new page, null for a page that is new.
   * The answer leads from each old request to the one that its picture has now.
   */
  remap(oldIndexOfNewPage: readonly (number | null)[]): Map<RenderRequest, RenderRequest> {
    const newIndices = new Map(oldIndexOfNewPage.map((oldIndex, newIndex) => [oldIndex, newIndex]));
    const requests = new Map<RenderRequest, RenderRequest>();
    const pictures = this.entries();
    this.#pictures.clear();
    for (const picture of pictures) {
      const page = newIndices.get(picture.request.page);
      if (page === undefined) {
        this.#bytes -= byteSize(picture);
        this.release(picture);
        continue;
      }
      const moved = onPage(picture, page);
      requests.set(picture.request, moved.request);
      this.#pictures.set(requestKey(moved.request), moved);
    }
    this.#focus = newIndices.get(this.#focus) ?? this.#focus;
    this.#trail = this.#trail.flatMap((page) => newIndices.get(page) ?? []);
    return requests;
  }

  #dropFar(protect: ReadonlySet<number>): void {
    if (this.#farMargin === Number.POSITIVE_INFINITY) return;
    const isNearTrail = (page: number) => Math.abs(page - this.#focus) <= TRAIL_REACH && this.#trail.includes(page);
    for (const picture of this.entries()) {
      const { page } = picture.request;
      if (this.distance(page) > this.#farMargin && !protect.has(page) && !isNearTrail(page)) this.#remove(picture);
    }
  }

  /** Comes back to the budget, at the cost of protected pages only where the others don't suffice. */
  #evict(protect: ReadonlySet<number>, kept: RenderResult | undefined): void {
    this.#shrinkTo(this.#maxBytes, (picture) => picture !== kept && !protect.has(picture.request.page));
    this.#shrinkTo(this.#maxBytes, (picture) => picture !== kept);
  }

  /** Gives up pictures, farthest first, until no more than so many bytes are stored. */
  #shrinkTo(bytes: number, mayGo: (picture: RenderResult) => boolean): void {
    if (this.#bytes <= bytes) return;
    const farthestFirst = this.entries()
      .filter(mayGo)
      .sort((a, b) => this.distance(b.request.page) - this.distance(a.request.page));
    for (const picture of farthestFirst) {
      this.#remove(picture);
      if (this.#bytes <= bytes) return;
    }
  }

  #remove(picture: RenderResult): void {
    this.#pictures.delete(requestKey(picture.request));
    this.#bytes -= byteSize(picture);
    this.release(picture);
  }
}

function budgetOf(bytes: number): number {
  return Number.isFinite(bytes) ? Math.max(Math.floor(bytes), 0) : DEFAULT_MAX_BYTES;
}

function byteSize({ width, height }: RenderResult): number {
  return width * height * 4;
}

function onPage(picture: RenderResult, page: number): RenderResult {
  return picture.request.page === page ? picture : { ...picture, request: { ...picture.request, page } };
}

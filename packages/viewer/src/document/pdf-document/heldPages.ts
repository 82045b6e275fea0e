import { deviceMemoryBudget, VECTOR_PAGE_BYTES } from "../../rendering/memoryBudget";
import { pageDistance } from "../../rendering/picture-cache/pageDistance";
import type { RendererPage } from "../renderer/rendererLibrary";

/** A page whose parsed state the renderer keeps, because it was drawn. */
export interface HeldPage {
  readonly rendererPage: RendererPage;
  /** By a running count. */
  lastUse: number;
  /** How large a decoded picture its renders could use at first, in bytes. */
  imageArea?: number;
  /** What its drawing lists took after the last render of the whole page. */
  instructionBytes?: number;
}

/** Decides which pages the renderer may keep parsed, by their distance from the one that the user looks at. */
export class HeldPages {
  /** The page that the user looks at; null when nobody tells. Renders of its neighbours leave its drawing list alone. */
  focus: number | null = null;

  #pages = new Map<number, HeldPage>();
  #uses = 0;
  #most = Number.POSITIVE_INFINITY;
  #vectorPageBytes = VECTOR_PAGE_BYTES;

  /** In order. */
  get places(): number[] {
    return [...this.#pages.keys()].sort((a, b) => a - b);
  }

  get instructionBytes(): Map<number, number> {
    return this.#collect(({ instructionBytes }) => instructionBytes);
  }

  /** No limit unless it is a number from 1 on. */
  limitTo(pages: number): void {
    this.#most = Number.isFinite(pages) && pages >= 1 ? Math.floor(pages) : Number.POSITIVE_INFINITY;
  }

  /** From which size on a drawing list counts as big; the usual size unless it is a number from 1 on. */
  setVectorPageBytes(bytes: number): void {
    this.#vectorPageBytes = Number.isFinite(bytes) && bytes >= 1 ? Math.floor(bytes) : VECTOR_PAGE_BYTES;
  }

  of(rendererPage: RendererPage): HeldPage | undefined {
    return this.#pages.get(this.#placeOf(rendererPage));
  }

  /** Notes that a page is being drawn, and lets go of those too far from the focus. A blank page has no state to keep. */
  hold(page: number, rendererPage: RendererPage | null, focus: number): void {
    if (rendererPage) {
      const held = this.#pages.get(page);
      this.#uses++;
      if (held) held.lastUse = this.#uses;
      else this.#pages.set(page, { rendererPage, lastUse: this.#uses });
    }
    const uses = this.#collect(({ lastUse }) => lastUse);
    const { keepBehind, keepAhead } = deviceMemoryBudget();
    this.#release(pagesToRelease(uses, page, focus, keepBehind, keepAhead, this.#most));
  }

  /** Lets go of big drawing lists before that of a page is built. */
  makeRoomFor(page: number): void {
    const sizes = this.instructionBytes;
    sizes.delete(page);
    const focus = this.focus ?? page;
    this.#releaseBig(sizes, focus, sizes.has(focus) ? 0 : bigNeighbours());
  }

  /** Notes the size of a page's drawing lists, and lets go of big ones far from the focus. */
  noteInstructions(rendererPage: RendererPage, bytes: number, focus: number): void {
    const held = this.of(rendererPage);
    if (held) held.instructionBytes = bytes;
    this.#releaseBig(this.instructionBytes, this.focus ?? focus, bigNeighbours());
  }

  release(rendererPage: RendererPage): void {
    this.#pages.delete(this.#placeOf(rendererPage));
    rendererPage.cleanup();
  }

  /** Follows the pages to their new places; `isGone` tells of those that the drawing no longer has. */
  movePages(newPlaces: ReadonlyMap<number, number>, isGone: (rendererPage: RendererPage) => boolean): void {
    const before = this.#pages;
    this.#pages = new Map();
    for (const [page, held] of before) {
      const place = newPlaces.get(page);
      if (place !== undefined) this.#pages.set(place, held);
      else if (isGone(held.rendererPage)) held.rendererPage.cleanup();
    }
  }

  /** For when the renderer has let go of everything itself. */
  clear(): void {
    this.#pages.clear();
  }

  #releaseBig(sizes: ReadonlyMap<number, number>, focus: number, keep: number): void {
    this.#release(vectorPagesToRelease(sizes, focus, this.#vectorPageBytes, keep));
  }

  #release(pages: readonly number[]): void {
    for (const page of pages) {
      this.#pages.get(page)?.rendererPage.cleanup();
      this.#pages.delete(page);
    }
  }

  #placeOf(rendererPage: RendererPage): number {
    return [...this.#pages].find(([, held]) => held.rendererPage === rendererPage)?.[0] ?? -1;
  }

  #collect(read: (held: HeldPage) => number | undefined): Map<number, number> {
    return new Map(
      [...this.#pages].flatMap(([page, held]) => {
        const value = read(held);
        return value === undefined ? [] : [[page, value] as const];
      }),
    );
  }
}

/** How many big drawing lists stay besides that of the page looked at: none where memory is short. */
function bigNeighbours(): number {
  return deviceMemoryBudget().keepPageObjects > 2 ? 1 : 0;
}

/**
 * The pages whose parsed state goes when a render of page `current` begins.
 * `held` gives each page's last use by a running count, `focus` is the page that the user looks at.
 */
export function pagesToRelease(
  held: ReadonlyMap<number, number>,
  current: number,
  focus: number,
  behind: number,
  ahead: number,
  maxHeld = Number.POSITIVE_INFINITY,
): number[] {
  const farthestFirst = [...held].sort(
    ([page, use], [other, otherUse]) => pageDistance(focus, other) - pageDistance(focus, page) || use - otherUse,
  );
  const outside = (page: number) => page !== current && (page < focus - behind || page > focus + ahead);
  const released = new Set<number>();
  for (const [page] of farthestFirst) if (outside(page)) released.add(page);
  const most = Math.max(1, Math.floor(maxHeld));
  for (const [page] of farthestFirst) {
    if (held.size - released.size <= most) break;
    if (page !== current && page !== focus) released.add(page);
  }
  return [...released];
}

/** The pages whose drawing lists go because they are big: all but the `keep` nearest besides the page looked at. */
export function vectorPagesToRelease(
  sizes: ReadonlyMap<number, number>,
  focus: number,
  threshold = VECTOR_PAGE_BYTES,
  keep = 1,
): number[] {
  return [...sizes]
    .filter(([page, size]) => page !== focus && Number.isFinite(size) && size >= threshold)
    .map(([page]) => page)
    .sort((page, other) => pageDistance(focus, page) - pageDistance(focus, other))
    .slice(keep);
}

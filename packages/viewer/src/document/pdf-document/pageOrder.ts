import type { PageGeometry, Size } from "@quorvel/core/geometry/geometry";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import type { RendererPage } from "../renderer/rendererLibrary";

/** A page apart from the place where it stands. */
export interface LoosePage {
  /** Null while the renderer hasn't read the page, and for a blank one. */
  readonly rendererPage: RendererPage | null;
  /** Its place in the file; −1 for a blank page. */
  readonly source: number;
  readonly geometry: PageGeometry;
}

/** Stands for a page of one drawing that is set aside, until an order brings it back. It tells nothing by itself. */
export type PageSlot = Readonly<Record<string, never>>;

export interface PageOrder {
  /** The old place of each page; null for a blank one and for one that a slot brings back. */
  readonly newToOld: readonly (number | null)[];
  readonly blankSize?: Size;
  /** By new place. */
  readonly slots?: ReadonlyMap<number, PageSlot>;
}

const MAX_SLOTS = 10_000;
const MAX_BLANKS = 1000;

/** The pages of one drawing that were set aside. Whoever drops a slot lets go of its page. */
export class PageSlots {
  readonly #leaves = new WeakMap<PageSlot, LoosePage>();

  add(leaf: LoosePage): PageSlot {
    const slot = Object.freeze({});
    this.#leaves.set(slot, leaf);
    return slot;
  }

  get(slot: PageSlot): LoosePage | undefined {
    return this.#leaves.get(slot);
  }
}

/** The pages in a new order; null when it asks for a page that there isn't, or for one page twice. */
export function reorderedPages(
  pages: readonly LoosePage[],
  setAside: PageSlots,
  { newToOld, blankSize, slots = new Map() }: PageOrder,
): LoosePage[] | null {
  if (newToOld.length === 0 || slots.size > MAX_SLOTS) return null;
  if ([...slots.keys()].some((place) => newToOld[place] !== null)) return null;
  const blankCount = newToOld.filter((old) => old === null).length - slots.size;
  const blank = blankCount > 0 ? blankLeaf(blankSize) : null;
  if (blankCount > MAX_BLANKS || (blankCount > 0 && !blank)) return null;

  const used = new Set<LoosePage | number>();
  const leaves: LoosePage[] = [];
  for (const [place, old] of newToOld.entries()) {
    const slot = slots.get(place);
    const leaf = old !== null ? pages[old] : slot ? setAside.get(slot) : blank;
    if (!leaf) return null;
    const identity = leaf.source < 0 ? leaf : leaf.source;
    if (leaf !== blank && used.has(identity)) return null;
    used.add(identity);
    leaves.push(leaf);
  }
  return leaves;
}

function blankLeaf({ width, height }: Size = { width: 0, height: 0 }): LoosePage | null {
  if (!(width > 0 && height > 0 && Number.isFinite(width + height))) return null;
  return { rendererPage: null, source: -1, geometry: makePageGeometry(0, { x1: 0, y1: 0, x2: width, y2: height }) };
}

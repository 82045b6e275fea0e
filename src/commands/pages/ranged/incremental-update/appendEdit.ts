import type { Size } from "@quorvel/core/geometry/geometry";
import type { CarryingWays, PagesThere } from "@quorvel/editing/pages/sequence/apply-plan/applyPlan";
import type { PagePlan, PlanSlot } from "@quorvel/editing/pages/sequence/pagePlan";

/** A change of a file's pages that can be written behind it. Pages are counted from 0. */
export interface AppendEdit {
  /** The number of pages that the edit was made for. */
  readonly pageCount: number;
  /** The old pages in their new order; those that aren't listed go. Without it all stay where they are. */
  readonly order?: readonly number[];
  readonly insert?: readonly PageInsert[];
  /** By how many degrees pages are turned, clockwise. */
  readonly turn?: ReadonlyMap<number, number>;
}

export type PageInsert = {
  /** The place in `order` before which the pages go. */
  readonly at: number;
} & (BlankPages | AppendedPages);

/** The size is in points. */
export interface BlankPages extends Size {
  readonly kind: "blank";
  readonly count: number;
}

export interface AppendedPages {
  readonly kind: "source";
  readonly bytes: Uint8Array;
  readonly pages: readonly number[];
  /** For each page the old one whose place it takes, with its label and what people put on it. */
  readonly carries: readonly (number | null)[];
  readonly there?: PagesThere;
  readonly ways?: CarryingWays;
  /** Of the bookmark that gathers those of the source. Null for joined files, which have one each already. */
  readonly title: string | null;
}

/** A file that a plan takes pages from. */
export interface PlanSource {
  readonly bytes: Uint8Array;
  /** Null when it was joined of several files. */
  readonly name: string | null;
  readonly there?: PagesThere;
  readonly ways?: CarryingWays;
}

export function planToAppendEdit({ oldCount, slots }: PagePlan, sources: readonly PlanSource[] = []): AppendEdit {
  const order: number[] = [];
  const insert: PageInsert[] = [];
  for (const slot of slots) {
    if (slot.kind === "keep") order.push(slot.index);
    else addInsert(insert, order.length, slot, sources);
  }
  return { pageCount: oldCount, order, insert };
}

/** Pages that stand together and come from the same place are one insert. */
function addInsert(
  inserts: PageInsert[],
  at: number,
  slot: Exclude<PlanSlot, { readonly kind: "keep" }>,
  sources: readonly PlanSource[],
): void {
  const last = inserts.at(-1)?.at === at ? inserts.pop() : undefined;
  if (slot.kind === "blank") {
    const { width, height } = slot;
    const isSame = last?.kind === "blank" && last.width === width && last.height === height;
    if (last && !isSame) inserts.push(last);
    inserts.push({ kind: "blank", at, width, height, count: isSame ? last.count + 1 : 1 });
    return;
  }
  const source = sources[slot.source];
  if (!source) throw new Error("A file to insert pages from is missing.");
  const isSame = last?.kind === "source" && last.bytes === source.bytes && !last.pages.includes(slot.index);
  if (last && !isSame) inserts.push(last);
  const before = isSame ? last : { pages: [], carries: [] };
  const { bytes, name, there, ways } = source;
  const title = name === null ? null : name.replace(/\.pdf$/i, "") || "Inserted pages";
  inserts.push({
    ...{ kind: "source", at, bytes, title, there, ways },
    pages: [...before.pages, slot.index],
    carries: [...before.carries, slot.carries ?? null],
  });
}

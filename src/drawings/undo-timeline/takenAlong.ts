import { storeInFront } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { markupHistory } from "./timeline";

/** The markups that changed along with something else. */
export interface MarkupsTakenAlong {
  readonly count: number;
  undo(): void;
  redo(): void;
}

/**
 * Changes something that takes markups along. They are no step of their own afterwards: whoever records the change puts them
 * back with it. Those who follow the store are told the `source`.
 */
export function takeMarkupsAlong(source: string, change: () => void): MarkupsTakenAlong {
  const history = markupHistory();
  const earlier = history?.snapshot();
  const former = storeInFront()?.all() ?? [];
  change();
  const present = storeInFront()?.all() ?? [];
  const [before, after] = [without(former, present), without(present, former)];
  const ids = new Set([...before, ...after].map(({ id }) => id));
  if (ids.size > 0 && earlier) history?.restore(earlier);
  return {
    count: ids.size,
    undo: () => exchange(after, before, { origin: "undo", source }),
    redo: () => exchange(before, after, { origin: "redo", source }),
  };
}

function without(markups: readonly Annotation[], others: readonly Annotation[]): Annotation[] {
  const left = new Set(others);
  return markups.filter((markup) => !left.has(markup));
}

function exchange(
  gone: readonly Annotation[],
  back: readonly Annotation[],
  options: { readonly origin: "undo" | "redo"; readonly source: string },
): void {
  const store = storeInFront();
  if (!store) throw new Error("no drawing is open");
  const idsBack = new Set(back.map(({ id }) => id));
  const idsGone = new Set(gone.map(({ id }) => id));
  const change = () => {
    store.remove([...idsGone].filter((id) => !idsBack.has(id)));
    // What somebody else has deleted since stays deleted.
    store.put(back.filter(({ id }) => !idsGone.has(id) || store.has(id)));
  };
  store.transaction(change, options);
}

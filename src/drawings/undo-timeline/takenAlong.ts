import { storeInFront } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { applyChanges, type MarkupChange } from "@quorvel/tools/editing/sharedChanges";
import { markupHistory } from "./timeline";

/** The markups that changed along with something else. */
export interface MarkupsTakenAlong {
  readonly count: number;
  undo(): void;
  redo(): void;
}

/**
 * Changes something that takes markups along. They are no step of their own afterwards: whoever records the change puts them
 * back with it, but for what others have done to them since. Those who follow the store are told the `source`.
 */
export function takeMarkupsAlong(source: string, change: () => void): MarkupsTakenAlong {
  const history = markupHistory();
  const earlier = history?.snapshot();
  const store = storeInFront();
  const former = store?.all() ?? [];
  change();
  let changes = changesBetween(former, store?.all() ?? []);
  if (changes.length > 0 && earlier) history?.restore(earlier);
  const takeBack = (origin: "undo" | "redo") => {
    const back = changes.map(({ before, after }) => ({ before: after, after: before }));
    changes = store?.transaction(() => applyChanges(store, back), { origin, source }) ?? [];
  };
  return { count: changes.length, undo: () => takeBack("undo"), redo: () => takeBack("redo") };
}

function changesBetween(former: readonly Annotation[], present: readonly Annotation[]): MarkupChange[] {
  const before = new Map(former.map((markup) => [markup.id, markup]));
  const after = new Map(present.map((markup) => [markup.id, markup]));
  const ids = new Set([...before.keys(), ...after.keys()]);
  const changes = Array.from(ids, (id) => ({ before: before.get(id) ?? null, after: after.get(id) ?? null }));
  return changes.filter((change) => change.before !== change.after);
}

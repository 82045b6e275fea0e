import { appStore } from "@app/state/app-store/appStore";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { Annotation, MarkupData, PlainValue } from "@quorvel/annotations/model/markupRecord";
import type { MarkupPatch } from "@quorvel/annotations/model/operations/createAndUpdate";
import { canEditMarkup } from "@quorvel/tools/selection/markupSelection";

/**
 * Changes one drawn measurement, where the person may. `changeOf` gives what becomes new of it: nothing where it is so
 * already, and null to refuse. Tells whether the edit was taken; labels follow by themselves.
 */
export function editMeasurement(id: string, changeOf: (markup: Annotation) => MarkupPatch | null): boolean {
  const isTaken = callEngine("Changing the measurement", (adapter) => {
    const store = adapter.annotationStore();
    const markup = store?.get(id);
    if (!store || !markup?.measure || !canChangeMarkup(markup)) return false;
    const change = changeOf(markup);
    if (!change) return false;
    if (Object.keys(change).length > 0) store.update(id, change, { source: "measure-detail" });
    return true;
  });
  return isTaken ?? false;
}

/** Whether the present user may change it: it isn't locked, and not kept by somebody else. */
export function canChangeMarkup(markup: Annotation): boolean {
  const store = storeInFront();
  const user = store?.currentUser ?? (appStore.get().author.trim() || null);
  return canEditMarkup(markup, { ...store?.rights, user });
}

/** What changes members of a markup's data; null takes a member away. */
export function dataChange(
  { data }: Annotation,
  change: { readonly [key: string]: PlainValue },
): { readonly data?: MarkupData } {
  const changed = Object.entries(change).filter(
    ([key, value]) => JSON.stringify(data[key] ?? null) !== JSON.stringify(value),
  );
  if (changed.length === 0) return {};
  const kept = Object.entries({ ...data, ...change }).filter(([key, value]) => !(key in change) || value !== null);
  return { data: Object.fromEntries(kept) };
}

/** The actions that a person keeps in this browser. */
import { keptSetting } from "@app/model/keptSetting";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import { toolByKind } from "../steps/stepTools";
import { ACTION_LIMITS, type BatchAction, checkAction, isActionName } from "./checkAction";

const kept = keptSetting<readonly BatchAction[]>("quorvel.batchActions.v1", (stored) => {
  if (!Array.isArray(stored)) return [];
  return stored.slice(0, ACTION_LIMITS.actions).flatMap((action) => {
    const checked = checkAction(action);
    return "value" in checked ? [checked.value] : [];
  });
});

/** False when the browser refuses it. */
export function storeActionLists(actions: readonly BatchAction[]): boolean {
  return kept.set(actions.slice(0, ACTION_LIMITS.actions));
}

/** Null until somebody looks at it. */
const store = new Store<{ readonly actions: readonly BatchAction[] | null }>({ actions: null });
/** The browser has refused the last change, so that it stands here alone. */
let isUnstored = false;

export function actionLists(): readonly BatchAction[] {
  if (!store.get().actions) reloadActionLists();
  return store.get().actions ?? [];
}

/** Every view shows the new list at once. False when it holds only until the page is left. */
export function setActionLists(actions: readonly BatchAction[]): boolean {
  isUnstored = !storeActionLists(actions);
  store.set({ actions });
  return !isUnstored;
}

/** Another window of the application may have changed them. */
export function reloadActionLists(): void {
  if (!isUnstored) store.set({ actions: kept.get() });
}
kept.onSetElsewhere(reloadActionLists);

export function useCustomTools(): readonly BatchAction[] {
  return useStore(store, actionLists);
}

/** The sentence that says why not; null when it has the name now. */
export function renameAction(id: string, typed: string): string | null {
  const name = typed.trim();
  reloadActionLists();
  if (!isActionName(name)) return "A name of 1 to 60 characters";
  if (isActionNameTaken(name, id)) return "Another tool has that name";
  return stored(actionLists().map((action) => (action.id === id ? { ...action, name } : action)));
}

export function isActionNameTaken(name: string, ownId?: string): boolean {
  return actionLists().some((action) => action.id !== ownId && action.name.toLowerCase() === name.toLowerCase());
}

/** As `renameAction`. */
export function deleteAction(id: string): string | null {
  reloadActionLists();
  return stored(actionLists().filter((action) => action.id !== id));
}

export const NOT_STORED = "The action list could not be stored on this device";

const stored = (actions: readonly BatchAction[]) => (setActionLists(actions) ? null : NOT_STORED);

export function stepsSummary({ steps }: BatchAction): string {
  return steps.map(({ kind }) => toolByKind(kind)?.label ?? kind).join(", ") || "No steps";
}

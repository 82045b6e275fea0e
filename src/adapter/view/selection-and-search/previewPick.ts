import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";

/** The markup that was picked in the list while its drawing is only previewed. */
const pick = new Store<{ readonly id: string | null }>({ id: null });

export function setPreviewPick(id: string | null): void {
  if (pick.get().id !== id) pick.set({ id });
}

/** The picked markup, for views that want to know. */
export function usePreviewPick(isWanted = true): string | null {
  return useStore(pick, ({ id }) => (isWanted ? id : null));
}

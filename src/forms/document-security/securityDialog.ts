/*
 * Keeps the open security dialog in one shared store, so any code can open one, and opening
 * another replaces it.
 */
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";

type SecurityDialog = "Protect" | "Unprotect" | "Split";

const store = new Store<{ readonly open: SecurityDialog | null }>({ open: null });

/** Null closes it. */
export function openSecurityDialog(open: SecurityDialog | null): void {
  store.set({ open });
}

export function useSecurityDialog(): SecurityDialog | null {
  return useStore(store, ({ open }) => open);
}

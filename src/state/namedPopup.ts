import { appStore } from "./app-store/appStore";
import { useAppStore } from "./app-store/useAppStore";

/** Opens the popup of this name in place of any other, or closes it when it is open. */
export function togglePopup(name: string): void {
  appStore.set(({ popup }) => ({ popup: popup === name ? null : name }));
}

export function closePopup(): void {
  appStore.set({ popup: null });
}

export function useIsPopupOpen(name: string): boolean {
  return useAppStore(({ popup }) => popup === name);
}

import { appStore } from "./app-store/appStore";
import { useAppStore } from "./app-store/useAppStore";

/** Opens the popup of this name in place of any other, or closes it when it is open. */
export function togglePopup(name: string): void {
  appStore.set(({ popup }) => ({ popup: popup === name ? null : name }));
}

/** Closes the popup that is open; with a name only if it is that one. */
export function closePopup(name?: string): void {
  appStore.set(({ popup }) => ({ popup: name === undefined || popup === name ? null : popup }));
}

export function useIsPopupOpen(name: string): boolean {
  return useAppStore(({ popup }) => popup === name);
}

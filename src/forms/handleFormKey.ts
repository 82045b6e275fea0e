import { isModalOpen } from "@app/widgets/view-aids/dialogFocus";
import { handleDesignKey } from "./design/installDesign";
import { fillStore } from "./filling/fillStore";
import { disarm } from "./filling/fillTools";

/** Keys of the window that filling in takes first: true when it did. */
export function handleFormKey(event: KeyboardEvent): boolean {
  if (isModalOpen()) return false;
  if (handleDesignKey(event)) return true;
  if (event.key !== "Escape" || !fillStore.get().tool) return false;
  disarm();
  return true;
}

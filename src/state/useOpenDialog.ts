import type { DialogSwitch } from "./dialogSwitch";
import { useStore } from "./useStore";

export function useOpenDialog<Dialog>(dialogs: DialogSwitch<Dialog>): Dialog | null {
  return useStore(dialogs, ({ open }) => open);
}

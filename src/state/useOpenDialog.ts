import { useLayoutEffect } from "react";
import type { DialogSwitch } from "./dialogSwitch";
import { FIRST_IN_DIALOG, typeAhead } from "./typeAhead";
import { useStore } from "./useStore";

/** Which of the dialogs is to show. It gets what is typed while its code is still being fetched. */
export function useOpenDialog<Dialog>(dialogs: DialogSwitch<Dialog>): Dialog | null {
  const open = useStore(dialogs, (state) => state.open);
  useLayoutEffect(() => {
    if (open !== null) typeAhead(FIRST_IN_DIALOG);
  }, [open]);
  return open;
}

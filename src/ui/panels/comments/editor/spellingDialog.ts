import { DialogSwitch } from "@app/state/dialogSwitch";

/** Whether the spelling of the whole drawing is being checked. */
export const spellingDialog = new DialogSwitch<"Spelling">();

export function openSpellingDialog(open: boolean): void {
  spellingDialog.show(open ? "Spelling" : null);
}

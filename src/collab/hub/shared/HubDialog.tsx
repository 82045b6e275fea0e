import { closeHubDialog } from "@app/state/hubStore";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import type { ComponentProps } from "react";

type HubDialogProps = Omit<ComponentProps<typeof DialogShell>, "onClose" | "outlivesDrawing">;

/** The frame of the home area's own dialogs. They are about what people keep there, whichever drawing is in front. */
export function HubDialog(props: HubDialogProps) {
  return <DialogShell {...props} onClose={closeHubDialog} outlivesDrawing />;
}

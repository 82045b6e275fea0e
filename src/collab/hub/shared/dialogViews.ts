import { openHubDialog } from "@app/state/hubStore";
import type { ComponentProps, ComponentType } from "react";

/** Dialogs of the hub by the ids by which they are asked for. Each is given one argument. */
export type HubDialogViews = { readonly [id: string]: ComponentType<{ readonly arg: never }> };

/** Gives what opens these dialogs, with the argument that each of them takes. */
export function dialogOpener<Views extends HubDialogViews>() {
  return <Id extends keyof Views & string>(id: Id, arg: ComponentProps<Views[Id]>["arg"]): void =>
    openHubDialog(id, arg);
}

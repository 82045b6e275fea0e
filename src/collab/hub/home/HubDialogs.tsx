import { useHubStore } from "@app/state/hubStore";
import type { ComponentType } from "react";
import { projectDialogs } from "../../projects/screen/dialogs";
import { libraryDialogs } from "../library-screen/dialogs/libraryDialogs";
import type { HubDialogViews } from "../shared/dialogViews";
import { useSessionViews } from "./sessionViews";

const VIEWS: HubDialogViews = { ...projectDialogs, ...libraryDialogs };

/** The open dialog of the home area, of projects or of live sessions. There is one at a time. */
export function HubDialogs() {
  const dialog = useHubStore((state) => state.dialog);
  const isOfSession = dialog !== null && !Object.hasOwn(VIEWS, dialog.id);
  const sessions = useSessionViews(isOfSession);
  const views: HubDialogViews = isOfSession ? (sessions?.sessionDialogs ?? {}) : VIEWS;
  if (!dialog || !Object.hasOwn(views, dialog.id)) return null;
  // Whoever opens a dialog gives it the argument that it takes.
  const View = views[dialog.id] as ComponentType<{ readonly arg: unknown }>;
  return <View key={dialog.id} arg={dialog.arg} />;
}

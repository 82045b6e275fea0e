import { DialogSwitch } from "@app/state/dialogSwitch";

/** The dialogs about the drawing in front that the menus open. */
export const barDialog = new DialogSwitch<"docProps" | "destinations" | "importTakeoff">();

interface OpenSettings {
  readonly tab: string;
  /** The label of the setting that gets the focus. */
  readonly focus?: string;
}

export const settingsDialog = new DialogSwitch<OpenSettings>();

export function openSettings(tab: string, focus?: string): void {
  settingsDialog.show({ tab, focus });
}

/** The bar's own field for files of markups. */
export const XFDF_PICKER = "load-xfdf";

export function pickXfdf(): void {
  document.getElementById(XFDF_PICKER)?.click();
}

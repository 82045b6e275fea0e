import { pickFiles } from "@app/commands/drawing-set/pickFiles";
import { loadXfdfFile } from "@app/drawings/exporting/saveMarkups";
import { DialogSwitch } from "@app/state/dialogSwitch";
import { frontDrawing } from "@app/state/drawing/front";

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

const XFDF_TYPES = ".xfdf,application/vnd.adobe.xfdf,application/xml,text/xml";

export function pickXfdf(): void {
  const drawing = frontDrawing(); // another one may come while the person looks for the file
  pickFiles({ accept: XFDF_TYPES }, ([file]) => void loadXfdfFile(file!, drawing));
}

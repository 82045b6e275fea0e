import { DialogSwitch } from "@app/state/dialogSwitch";

/** The dialogs that save the drawing in front as something else than a PDF. */
export const exportDialog = new DialogSwitch<"export" | "images" | "lightCopy" | "postScript">();

export const openExportDialog = (open: boolean): void => exportDialog.show(open ? "export" : null);
/** Menus open it without a word. */
export const openLightCopyDialog = (open = true): void => exportDialog.show(open ? "lightCopy" : null);
export const openSaveAsImageDialog = (open: boolean): void => exportDialog.show(open ? "images" : null);
export const openSaveAsPostScriptDialog = (open: boolean): void => exportDialog.show(open ? "postScript" : null);

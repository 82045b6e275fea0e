import { DialogSwitch } from "@app/state/dialogSwitch";

/** The dialogs that save the drawing in front as something else than a PDF. */
export const exportDialog = new DialogSwitch<"export" | "images">();

export const openExportDialog = (open: boolean): void => exportDialog.show(open ? "export" : null);
export const openSaveAsImageDialog = (open: boolean): void => exportDialog.show(open ? "images" : null);

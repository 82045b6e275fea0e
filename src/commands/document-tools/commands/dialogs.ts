import { DialogSwitch } from "@app/state/dialogSwitch";

/** Tools that work on files, or on the drawing as a whole. */
export interface FileToolDialog {
  readonly kind: "flatten" | "combine" | "reduce" | "portfolio" | "batch" | "xfdf";
}

export const fileToolDialog = new DialogSwitch<FileToolDialog>();
export const openFileToolDialog = fileToolDialog.show;

export const docToolDialog = new DialogSwitch<"PdfA" | "Sanitise">();
export const openDocToolDialog = docToolDialog.show;

import { DialogSwitch } from "@app/state/dialogSwitch";
import type { PdfXPart } from "@quorvel/editing/pages/standards/pdfXStandards";

/** Tools that work on files, or on the drawing as a whole. */
export interface FileToolDialog {
  readonly kind: "flatten" | "combine" | "reduce" | "portfolio" | "batch" | "custom" | "record" | "xfdf";
}

export const fileToolDialog = new DialogSwitch<FileToolDialog>();
export const openFileToolDialog = fileToolDialog.show;

export const docToolDialog = new DialogSwitch<"PdfA" | "Sanitise">();
export const openDocToolDialog = docToolDialog.show;

/** For the press, or for other engineers. */
export const pressDialog = new DialogSwitch<PdfXPart>();
export const openPressDialog = pressDialog.show;

/** What can be seen of the drawing's tags: their order, or how well they serve people who can't see it. */
export const tagDialog = new DialogSwitch<"order" | "check">();
export const openTagDialog = tagDialog.show;

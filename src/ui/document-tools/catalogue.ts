/*
 * Lists the document tools in one fixed table, in which each entry ties an id, a label and an icon
 * to a function that opens the tool. Some open a file tool dialog by its kind, some a document
 * tool or stamp dialog by its name, and the rest call a function from the features module. The
 * calls sit inside closures, so loading the table opens nothing. An entry's place in the array is
 * its place in the menu.
 */
import { openDocToolDialog, openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import type { IconName } from "@app/model/tool-registry/icons";
import * as features from "./features";
import { stampDialog } from "./stamps/stampDialog";

/** Most tools change the drawing, or save a copy of it. These read it, begin on its sheet, or work on files alone. */
type ToolUse = "reading" | "sheet" | "files";

export interface DocumentTool {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  /**
   * Leaving it out has a meaning of its own: the tool changes the drawing or saves a copy of it.
   * Flatten has none, while combine is marked "files".
   */
  readonly use?: ToolUse;
  /**
   * Entries hand back whatever their opener returns, be it a promise or nothing, so a caller can't
   * build on the result.
   */
  readonly open: () => unknown;
}

/** The tools that work on whole drawings or on files, in the order of their menu. */
export const documentTools: readonly DocumentTool[] = [
  { id: "flatten", label: "Flatten", icon: "flatten", open: () => openFileToolDialog({ kind: "flatten" }) },
  {
    id: "combine",
    label: "Combine files",
    icon: "combine",
    use: "files",
    // The function takes an object with the kind to open. The dialogs close themselves through the
    // same function, by passing null.
    open: () => openFileToolDialog({ kind: "combine" }),
  },
  {
    id: "portfolio",
    label: "Create PDF portfolio",
    icon: "portfolio",
    use: "files",
    open: () => openFileToolDialog({ kind: "portfolio" }),
  },
  { id: "ocr", label: "OCR", icon: "labelsFromText", use: "reading", open: () => features.openOcrDialog() },
  { id: "table", label: "Table to spreadsheet", icon: "table", use: "sheet", open: () => features.startTableSnip() },
  { id: "headers", label: "Header and footer", icon: "headerFooter", open: () => stampDialog.show("Header") },
  { id: "watermark", label: "Watermark", icon: "watermark", open: () => stampDialog.show("Watermark") },
  { id: "bates", label: "Bates numbers", icon: "hash", open: () => stampDialog.show("Bates") },
  { id: "optimise", label: "Optimise", icon: "optimise", open: () => stampDialog.show("Optimise") },
  { id: "lightCopy", label: "Make light copy", icon: "lightCopy", open: () => features.openLightCopyDialog(true) },
  { id: "reduce", label: "Reduce file size", icon: "reduceSize", open: () => openFileToolDialog({ kind: "reduce" }) },
  { id: "export", label: "Export", icon: "exportFile", open: () => features.openExportDialog(true) },
  { id: "createPdf", label: "Create PDF", icon: "insert", use: "files", open: () => features.pickFilesForCreatePdf() },
  {
    id: "batch",
    label: "Batch actions",
    icon: "batch",
    use: "files",
    // Marked as working on files, although a batch request whose files are null runs on the
    // drawing in front.
    open: () => openFileToolDialog({ kind: "batch" }),
  },
  { id: "a11y-tag", label: "Auto tag", icon: "tagDocument", open: () => features.autoTagDocument() },
  { id: "a11y-order", label: "Reading order", icon: "listNumber", open: () => features.openTagDialog("order") },
  {
    id: "a11y-check",
    label: "Accessibility check",
    icon: "accessibility",
    use: "reading",
    // Calls the same function as the reading order entry, but with "check". It is marked
    // "reading", while the "order" entry has no use and so counts among the tools that change the
    // drawing or save a copy.
    open: () => features.openTagDialog("check"),
  },
  { id: "pdfa", label: "PDF/A", icon: "archive", open: () => openDocToolDialog("PdfA") },
  { id: "sanitise", label: "Remove hidden information", icon: "clean", open: () => openDocToolDialog("Sanitise") },
  { id: "pdfx1a", label: "PDF/X-1a", icon: "print", open: () => features.openPressDialog("x1a") },
  { id: "pdfx3", label: "PDF/X-3", icon: "print", open: () => features.openPressDialog("x3") },
  { id: "pdfx", label: "PDF/X-4", icon: "print", open: () => features.openPressDialog("x4") },
  { id: "pdfe", label: "PDF/E-1", icon: "engineering", open: () => features.openPressDialog("e1") },
  {
    id: "webpage",
    label: "Create from web page",
    icon: "web",
    use: "files",
    // Starts from a web page and not from the drawing, hence "files" and not the use left out.
    open: () => features.openWebPageDialog("create"),
  },
  { id: "protect", label: "Protect", icon: "lock", open: () => features.openSecurityDialog("Protect") },
  { id: "unprotect", label: "Remove protection", icon: "unlock", open: () => features.openSecurityDialog("Unprotect") },
  {
    id: "digital-ids",
    label: "Digital IDs",
    icon: "digitalId",
    use: "reading",
    open: () => features.setDigitalIdsOpen(true),
  },
  { id: "split", label: "Split", icon: "split", open: () => features.openSecurityDialog("Split") },
  { id: "certify", label: "Certify", icon: "certify", open: () => features.openSign(null, 2) },
  {
    id: "spell",
    label: "Check spelling",
    icon: "spelling",
    use: "sheet",
    // Begins on the sheet of the drawing, as the table entry does, so it shares the "sheet" mark.
    open: () => features.openSpellingDialog(true),
  },
  { id: "save-image", label: "Save as image", icon: "pageImage", open: () => features.openSaveAsImageDialog(true) },
  {
    id: "save-ps",
    label: "Save as PostScript",
    icon: "printCode",
    open: () => features.openSaveAsPostScriptDialog(true),
  },
  { id: "together", label: "Work together on this file", icon: "people", open: () => features.workTogether() },
];

/** What the document tools open that stands elsewhere. */

export { openPressDialog, openTagDialog } from "@app/commands/document-tools/commands/toolDialogs";
export { openSecurityDialog } from "@app/forms/document-security/securityDialog";
export { openSign } from "@app/forms/signing-client/signaturesState";
export { setDigitalIdsOpen } from "@app/state/digital-ids/digitalIds";
export { pickFilesForCreatePdf } from "@app/ui/export/createPdf";
export {
  openExportDialog,
  openLightCopyDialog,
  openSaveAsImageDialog,
  openSaveAsPostScriptDialog,
} from "@app/ui/export/dialogs/exportDialogs";
export { openSpellingDialog } from "@app/ui/panels/comments/editor/spellingDialog";
export { openWebPageDialog } from "../export/light-copy-and-web-page/openWebPageDialog";

// Scans, tables and tags
export const autoTagDocument = async () => (await import("../text-tools/tagging/taggingCommands")).autoTagDocument();
/**
 * The module is imported when the function is called, not along with this one as the re-exports
 * above are. Callers therefore get a promise, and it rejects if the module fails to load.
 */
export const openOcrDialog = async () => (await import("../text-tools/ocr/openOcrDialog")).openOcrDialog();
/**
 * The inner call runs only after the import has resolved, so nothing of the snip has started when
 * this function returns its promise.
 */
export const startTableSnip = async () => (await import("../text-tools/table-extraction/readTable")).startTableSnip();

/**
 * The inner result is returned, so awaiting this also waits for any promise it gives.
 */
export const workTogether = async () => (await import("@app/collab/shared-folder/review/workTogether")).workTogether();

/*
 * A table of commands for whole drawings and for files, which is merged with the others into the
 * one that menus, tools and search read. An entry holds its labels, its needs and what to run,
 * which is mostly to open a dialog. The first need that isn't met gives the reason shown, so
 * "copying" or "drawing" stands before "whole": people hear that something more basic is missing
 * before they hear about size. Entries without needs can be picked with no drawing open.
 */
import {
  openDocToolDialog,
  openFileToolDialog,
  openPressDialog,
  openTagDialog,
} from "@app/commands/document-tools/commands/toolDialogs";
import { openSecurityDialog } from "@app/forms/document-security/securityDialog";
import { openSign } from "@app/forms/signing-client/signaturesState";
import { setDigitalIdsOpen } from "@app/state/digital-ids/digitalIds";
import { stampDialog } from "@app/ui/document-tools/stamps/stampDialog";
import { pickFilesForCreatePdf } from "@app/ui/export/createPdf";
import {
  openExportDialog,
  openLightCopyDialog,
  openSaveAsImageDialog,
  openSaveAsPostScriptDialog,
} from "@app/ui/export/dialogs/exportDialogs";
import { openWebPageDialog } from "@app/ui/export/light-copy-and-web-page/openWebPageDialog";
import { openSpellingDialog } from "@app/ui/panels/comments/editor/spellingDialog";
import { onDrawing } from "../showDrawing";
import type { CommandTable } from "./command";

/**
 * Taken from the dialog's own parameter, so a kind that the dialog doesn't know fails to compile
 * here.
 */
type FileTool = NonNullable<Parameters<typeof openFileToolDialog>[0]>["kind"];
/**
 * Returns a function, so that the dialog opens when the command runs and not while this table is
 * being built.
 */
const files = (kind: FileTool) => () => openFileToolDialog({ kind });

/** What works on whole drawings or on files. Most of it changes the drawing, or saves a copy of it. */
export const documentCommands = {
  flatten: { tool: { label: "Flatten", icon: "flatten" }, needs: ["copying", "whole"], run: files("flatten") },
  combine: { tool: { label: "Combine files", icon: "combine" }, run: files("combine") },
  portfolio: { tool: { label: "Create PDF portfolio", icon: "portfolio" }, run: files("portfolio") },
  ocr: {
    tool: { label: "OCR", icon: "labelsFromText" },
    needs: ["drawing", "whole"],
    // The module is loaded when the command is first run, which keeps it out of the start; later
    // runs get the same loaded module.
    run: async () => (await import("@app/ui/text-tools/ocr/openOcrDialog")).openOcrDialog(),
  },
  table: {
    tool: { label: "Table to spreadsheet", icon: "table" },
    needs: ["sheet"],
    // There is no "whole" among its needs, so the size of the drawing doesn't turn it off.
    run: async () => (await import("@app/ui/text-tools/table-extraction/readTable")).startTableSnip(),
  },
  headers: {
    tool: { label: "Header and footer", icon: "headerFooter" },
    needs: ["copying", "whole"],
    // One dialog serves this command, the watermark, the Bates numbers and the optimising; the
    // name passed to it tells them apart.
    run: () => stampDialog.show("Header"),
  },
  watermark: {
    tool: { label: "Watermark", icon: "watermark" },
    needs: ["copying", "whole"],
    run: () => stampDialog.show("Watermark"),
  },
  bates: {
    tool: { label: "Bates numbers", icon: "hash" },
    needs: ["copying", "whole"],
    run: () => stampDialog.show("Bates"),
  },
  optimise: {
    tool: { label: "Optimise", icon: "optimise" },
    needs: ["copying", "whole"],
    run: () => stampDialog.show("Optimise"),
  },
  lightCopy: {
    menu: "Make light copy...",
    tool: { label: "Make light copy", icon: "lightCopy" },
    needs: ["copying", "whole"],
    // The arrow matters: `run` may be handed the menu over the sheet, and a bare function
    // reference would receive that as its first argument. Of the two labels, the one for the menu
    // is what commandLabel reads, without its dots.
    run: () => openLightCopyDialog(),
  },
  reduce: {
    tool: { label: "Reduce file size", icon: "reduceSize" },
    needs: ["copying", "whole"],
    run: files("reduce"),
  },
  export: {
    tool: { label: "Export", icon: "exportFile" },
    needs: ["copying"],
    // Leaving out "whole" is deliberate in effect: a drawing that is too big for Bates numbers can
    // still be exported, and the tests of the command table expect just that.
    run: () => openExportDialog(true),
  },
  createPdf: { tool: { label: "Create PDF", icon: "insert" }, run: () => pickFilesForCreatePdf() },
  batch: { tool: { label: "Batch actions", icon: "batch" }, run: files("batch") },
  "a11y-tag": {
    tool: { label: "Auto tag", icon: "tagDocument" },
    needs: ["copying", "whole"],
    run: async () => (await import("@app/ui/text-tools/tagging/taggingCommands")).autoTagDocument(),
  },
  "a11y-order": {
    tool: { label: "Reading order", icon: "listNumber" },
    needs: ["copying", "whole"],
    // Shares its dialog with the accessibility check, which passes "check" instead.
    run: () => openTagDialog("order"),
  },
  "a11y-check": {
    tool: { label: "Accessibility check", icon: "accessibility" },
    needs: ["drawing", "whole"],
    run: () => openTagDialog("check"),
  },
  pdfa: {
    tool: { label: "PDF/A", icon: "archive" },
    needs: ["copying", "whole"],
    run: () => openDocToolDialog("PdfA"),
  },
  sanitise: {
    tool: { label: "Remove hidden information", icon: "clean" },
    needs: ["copying", "whole"],
    run: () => openDocToolDialog("Sanitise"),
  },
  pdfx1a: {
    tool: { label: "PDF/X-1a", icon: "print" },
    needs: ["copying", "whole"],
    // The four press and engineering formats open the same dialog and differ only in the profile
    // passed, so another format needs just an entry here and a profile that the dialog knows.
    run: () => openPressDialog("x1a"),
  },
  pdfx3: { tool: { label: "PDF/X-3", icon: "print" }, needs: ["copying", "whole"], run: () => openPressDialog("x3") },
  pdfx: { tool: { label: "PDF/X-4", icon: "print" }, needs: ["copying", "whole"], run: () => openPressDialog("x4") },
  pdfe: {
    tool: { label: "PDF/E-1", icon: "engineering" },
    needs: ["copying", "whole"],
    run: () => openPressDialog("e1"),
  },
  webpage: { tool: { label: "Create from web page", icon: "web" }, run: () => openWebPageDialog("create") },
  protect: {
    menu: "&Protect...",
    tool: { label: "Protect", icon: "lock" },
    needs: ["copying", "whole"],
    // Protecting, removing protection and splitting all go through this one dialog function, told
    // apart by name. The "&" in the menu's label marks the letter that picks the entry and is gone
    // from the name shown elsewhere.
    run: () => openSecurityDialog("Protect"),
  },
  unprotect: {
    menu: "&Remove protection...",
    tool: { label: "Remove protection", icon: "unlock" },
    needs: ["copying", "whole"],
    run: () => openSecurityDialog("Unprotect"),
  },
  digitalIds: {
    menu: "&Digital IDs...",
    tool: { label: "Digital IDs", icon: "digitalId" },
    // No needs, so it can be opened before there is any drawing.
    run: () => setDigitalIdsOpen(true),
  },
  split: {
    tool: { label: "Split", icon: "split" },
    needs: ["copying", "whole"],
    run: () => openSecurityDialog("Split"),
  },
  certify: {
    menu: "&Certify...",
    tool: { label: "Certify", icon: "certify" },
    needs: ["copying", "whole"],
    run: () => openSign(null, 2),
  },
  spell: {
    tool: { label: "Check spelling", icon: "spelling" },
    needs: ["sheet"],
    run: () => openSpellingDialog(true),
  },
  "save-image": {
    tool: { label: "Save as image", icon: "pageImage" },
    needs: ["copying"],
    // Like the export, this and the PostScript command ask only for "copying", so both stay on for
    // a drawing that is too big for the commands with "whole".
    run: () => openSaveAsImageDialog(true),
  },
  "save-ps": {
    tool: { label: "Save as PostScript", icon: "printCode" },
    needs: ["copying"],
    run: () => openSaveAsPostScriptDialog(true),
  },
  together: {
    menu: "&Work together on this file",
    tool: { label: "Work together on this file", icon: "people" },
    needs: ["copying"],
    // The only entry here that can show as switched on. The state is read from the facts each time
    // and not kept in the table, and the label is the same either way.
    isOn: ({ isShared }) => isShared,
    run: onDrawing(async () => (await import("@app/collab/shared-folder/review/workTogether")).workTogether()),
  },
} satisfies CommandTable;

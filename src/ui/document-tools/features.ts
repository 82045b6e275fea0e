/**
 * What the document tools open that stands elsewhere. What isn't built yet is a promise, and `isOffered` keeps it out of
 * every menu; whoever builds it hands it on here.
 */
import { notBuilt } from "@quorvel/core/notBuilt";

export { openSecurityDialog } from "@app/forms/document-security/securityDialog";
export { openSign } from "@app/forms/signing-client/signaturesState";
export { setDigitalIdsOpen } from "@app/state/digital-ids/digitalIds";

// src/ui/text-tools
export const openOcrDialog: () => void = notBuilt;
export const startTableSnip: () => void = notBuilt;
export const autoTagDocument: () => void = notBuilt;
export const openTagDialog: (mode: "order" | "check") => void = notBuilt;

// src/ui/export
export const openLightCopyDialog: (open: boolean) => void = notBuilt;
export const openWebPageDialog: (mode: "create") => void = notBuilt;
export const openExportDialog: (open: boolean) => void = notBuilt;
export const openSaveAsImageDialog: (open: boolean) => void = notBuilt;
export const openSaveAsPostScriptDialog: (open: boolean) => void = notBuilt;
export const pickFilesForCreatePdf: () => void = notBuilt;
export const openPressDialog: (part: "x1a" | "x3" | "x4" | "e1") => void = notBuilt;

// src/ui/panels/comments/editor
export const openSpellingDialog: (open: boolean) => void = notBuilt;

// src/collab/shared-folder/review
export const workTogether: () => void = notBuilt;

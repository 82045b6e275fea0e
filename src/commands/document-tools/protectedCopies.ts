import { stillKeepsClaims } from "@app/adapter/documents/file-work/fileWork";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { copyOfOpenPdf, notInCopyText } from "@app/drawings/exporting/pdfCopies";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import { isSignedFile } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import type { FilePermissions } from "@quorvel/pdf/security/password-protection/permissions";
import { type CopyRecipient, encryptInWorker } from "./encryption";

/** Copies of the drawing in front under another protection. Each gives null when it was saved, else a sentence. */

export interface OpenProtection {
  /** The drawing needs a password or a certificate. */
  readonly protected: boolean;
  /** It was opened with all rights. */
  readonly owner: boolean;
}

export interface CopyPasswords {
  readonly openPassword: string;
  readonly permissionsPassword: string;
  readonly permissions: FilePermissions;
}

/** What the person answered beforehand. */
export interface CopyConsent {
  /** The signatures of a signed drawing don't hold in the copy. */
  readonly allowSigned?: boolean;
  /** Of the open drawing; asked for when it was opened without all rights. */
  readonly currentPassword?: string;
}

type OnPercent = (percent: number) => void;

const ALL_RIGHTS = ["print-high", "modify", "copy", "annotate", "fill-forms", "assemble"] as const;

export function openProtection(): OpenProtection {
  const lock = engineInFront().protection();
  if (!lock) return { protected: false, owner: false };
  return { protected: true, owner: lock.role === "owner" || ALL_RIGHTS.every((right) => lock.allows(right)) };
}

/** False for a drawing that isn't held in memory, and where nobody can tell. */
export async function openDrawingIsSigned(): Promise<boolean> {
  try {
    const bytes = engineInFront().documentBytes();
    return bytes !== null && (await isSignedFile(bytes));
  } catch {
    return false;
  }
}

/** Null for the password that gives all rights to the open drawing. */
function checkPermissionsPassword(password: string): string | null {
  if (!password) return "Type the permissions password.";
  const file = engineInFront().signedBytes()?.bytes;
  if (!file) return "Open the drawing with its permissions password to change its protection.";
  const opened = decryptWithPassword(file, password);
  return opened.status === "unlocked" && opened.lock.role === "owner" ? null : "That is not the permissions password.";
}

export function saveProtectedCopy(
  passwords: CopyPasswords,
  consent: CopyConsent = {},
  onPercent?: OnPercent,
): Promise<string | null> {
  const encryption = { kind: "passwords", ...passwords } as const;
  return saveCopy("protected", consent, (bytes) => encryptInWorker(bytes, encryption, onPercent));
}

export async function saveEncryptedCopy(
  recipients: readonly CopyRecipient[],
  consent: CopyConsent = {},
  onPercent?: OnPercent,
): Promise<string | null> {
  if (recipients.length === 0) return "Add at least one recipient's certificate.";
  const encryption = { kind: "certificates", recipients } as const;
  return saveCopy("encrypted", consent, (bytes) => encryptInWorker(bytes, encryption, onPercent));
}

export function saveUnprotectedCopy(currentPassword = ""): Promise<string | null> {
  return saveCopy("unprotected", { allowSigned: true, currentPassword }, async (bytes) => bytes);
}

async function saveCopy(
  kind: "protected" | "encrypted" | "unprotected",
  consent: CopyConsent,
  encrypt: (plain: Uint8Array) => Promise<Uint8Array>,
): Promise<string | null> {
  const drawing = frontDrawing();
  if (!drawing) return "Open a drawing first.";
  if (!sessionAllows("saveCopy", drawing)) return "A copy cannot be saved in this session.";
  try {
    const refusal = await refusalOf(kind === "unprotected", consent);
    if (refusal) return refusal;
    const name = `${drawingBaseName(drawing.name)} (${kind}).pdf`;
    const { bytes, left, holdsDeleted } = await copyOfOpenPdf({ drawing });
    if (holdsDeleted)
      await (await import("@app/drawings/exporting/hiddenInFile")).askAboutRemains(drawing.name, "Save");
    const { withoutClaims } = await import("@quorvel/editing/pages/standards/fileClaims");
    const { withTrueClaims } = await import("@quorvel/editing/pages/standards/keptClaims");
    const note = notInCopyText(left);
    // The standards for archives and presses forbid encryption.
    const plain = await (kind === "unprotected" ? withTrueClaims(bytes, stillKeepsClaims) : withoutClaims(bytes));
    if (!(await keepCopy(drawing, await encrypt(plain), name, "pdf", left > 0))) return "The copy was not saved.";
    // The dialog itself says that a copy was saved; a toast only adds what isn't in it.
    if (note) showToast(`${SAVED[kind]} ${note}`);
    return null;
  } catch (error) {
    return (error as Error | null)?.message || "The copy could not be made.";
  }
}

const SAVED = {
  protected: "Protected copy saved.",
  encrypted: "Encrypted copy saved.",
  unprotected: "Unprotected copy saved.",
} as const;

async function refusalOf(needsProtection: boolean, consent: CopyConsent): Promise<string | null> {
  const { allowSigned = false, currentPassword = "" } = consent;
  if (!allowSigned && (await openDrawingIsSigned())) return "This drawing is signed.";
  let protection: OpenProtection;
  try {
    protection = openProtection();
  } catch {
    return "The drawing's protection could not be read, so no copy was saved.";
  }
  if (needsProtection && !protection.protected) return "This drawing has no password protection.";
  return protection.protected && !protection.owner ? checkPermissionsPassword(currentPassword) : null;
}

import type {
  EncryptedRevisions,
  SignatureStatus,
} from "@quorvel/forms/digital/verification/seals-and-findings/writeAsRevision";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptCopy } from "@quorvel/pdf/security/document-security/encryptCopy";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { decryptWithHandler } from "@quorvel/pdf/security/document-security/unlocking";

/** Work on whole files that takes seconds for a big one. */
export type FileWork =
  | { readonly kind: "encrypt"; readonly plain: Uint8Array }
  /** Continues an encrypted file by what differs between two plain copies. */
  | {
      readonly kind: "update";
      readonly original: Uint8Array;
      readonly plainOriginal: Uint8Array;
      readonly plain: Uint8Array;
    }
  | { readonly kind: "decrypt"; readonly bytes: Uint8Array }
  /** Continues a signed file. `encrypted` is the file as it was opened, if that was encrypted. */
  | {
      readonly kind: "revise";
      readonly original: Uint8Array;
      readonly edited: Uint8Array;
      readonly encrypted: Uint8Array | null;
    }
  /** Gives the file itself when it keeps to the standards that it claims, and nothing when it doesn't. */
  | { readonly kind: "checkClaims"; readonly original: Uint8Array };

export interface FileResult {
  /** Null for a file that the lock doesn't open. */
  readonly bytes: Uint8Array | null;
  /** Of a signed file that was continued. */
  readonly signatures: readonly SignatureStatus[];
}

export async function runFileWork(work: FileWork, lock: DocumentSecurity | null): Promise<FileResult> {
  if (work.kind === "revise") {
    const { writeAsRevision } = await import("@quorvel/forms/digital/verification/seals-and-findings/writeAsRevision");
    const encrypted: EncryptedRevisions | undefined =
      work.encrypted && lock
        ? { original: work.encrypted, unlock: (bytes) => decryptWithHandler(bytes, lock) }
        : undefined;
    return writeAsRevision(work.original, work.edited, { encrypted });
  }
  if (work.kind === "checkClaims") {
    const { keepsClaims } = await import("@quorvel/editing/pages/standards/keptClaims");
    return { bytes: (await keepsClaims(work.original)) ? work.original : null, signatures: [] };
  }
  return { bytes: withLock(work, lock), signatures: [] };
}

type LockWork = Exclude<FileWork, { kind: "revise" | "checkClaims" }>;

function withLock(work: LockWork, lock: DocumentSecurity | null): Uint8Array | null {
  if (!lock) throw new Error("The file has no protection");
  if (work.kind === "encrypt") return encryptCopy(work.plain, lock);
  if (work.kind === "decrypt") return decryptWithHandler(work.bytes, lock);
  return encryptedUpdate(work.original, work.plainOriginal, work.plain, lock);
}

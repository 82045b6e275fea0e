import { PdfObjects } from "../../objects/reader/pdfObjects";
import type { StandardDecryptor } from "../standard-handler/standardDecryptor";
import { type DecryptedCopy, decryptCopy, standAlone } from "./decryptCopy";
import type { DocumentSecurity } from "./documentSecurity";
import { rc4KeyLooksWrong, sameSecurity } from "./securityChecks";

const PASSWORD_VERSIONS = [1, 2, 4, 5];

/** "password": the file needs another password. */
export type PasswordResult = DecryptedCopy | { readonly status: "plain" } | { readonly status: "password" };

export function decryptWithPassword(bytes: Uint8Array, password = ""): PasswordResult {
  const reader = PdfObjects.open(bytes, { password });
  if (!reader.encrypted) return { status: "plain" };
  const security = reader.security();
  if (security) return decryptCopy(bytes, reader, security);
  const { filter, v } = reader.securityHandler ?? { filter: null, v: null };
  if (filter === "Standard" && v !== null && PASSWORD_VERSIONS.includes(v)) return { status: "password" };
  return { status: "unsupported", reason: `the file uses the ${filter ?? "unknown"} security handler` };
}

/** The plain bytes of a file under the very protection that a lock was made for, else null. */
export function decryptWithHandler(bytes: Uint8Array, lock: DocumentSecurity): Uint8Array | null {
  const { handler, encrypt, id } = lock.parts;
  const reader = PdfObjects.open(bytes, { handler });
  const security = reader.security();
  if (!security || !sameSecurity(reader, standAlone(bytes, security), security.id, encrypt, id)) return null;
  const copy = decryptCopy(bytes, reader, security);
  return copy.status === "unlocked" ? copy.bytes : null;
}

/** "key": the handler's file key is not this file's. */
export type KeyResult = DecryptedCopy | { readonly status: "plain" } | { readonly status: "key" };

/** Opens a file with a key that nothing in the file proves; what comes out has to. */
export function decryptWithKey(bytes: Uint8Array, handler: StandardDecryptor): KeyResult {
  const reader = PdfObjects.open(bytes, { handler });
  if (!reader.encrypted) return { status: "plain" };
  const security = reader.security();
  if (!security) return { status: "unsupported", reason: "the file could not be read" };
  const copy = decryptCopy(bytes, reader, security);
  if (copy.status === "unsupported") return copy;
  const isWrong = handler.paddingCheck.bad > 0 || (handler.usesRc4 && rc4KeyLooksWrong(reader));
  return isWrong ? { status: "key" } : copy;
}

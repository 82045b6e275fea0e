import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";

/** A file that opens without a password, as the application hands it to its operations. */
export function unlocked(file: Uint8Array): Uint8Array {
  const result = decryptWithPassword(file);
  return result.status === "unlocked" ? result.bytes : file;
}

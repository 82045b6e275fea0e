import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { decryptWithPassword, type PasswordResult } from "@quorvel/pdf/security/document-security/unlocking";
import { openInWorker, WORKER_MIN_BYTES } from "./openInWorker";

/** As `decryptWithPassword`, but the page goes on while a big file is decrypted. */
export async function unlockWithPassword(bytes: Uint8Array, password = ""): Promise<PasswordResult> {
  // Only decrypting takes long: that a file needs none, or another password, shows at once.
  const isLong = bytes.length >= WORKER_MIN_BYTES && PdfObjects.open(bytes, { password }).security();
  if (!isLong) return decryptWithPassword(bytes, password);
  return (await openInWorker(bytes, { kind: "password", password })) as PasswordResult;
}

/*
 * Opens an encrypted file in a worker of its own and turns the worker's reply into the result the
 * page works with. A failure is thrown, while a wrong password or an ID that is no recipient comes
 * back as an ordinary status.
 */
import { askOnce } from "@quorvel/core/events/workerReply";
import { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { PasswordResult } from "@quorvel/pdf/security/document-security/unlocking";
import type { CertificateOpenResult } from "../encrypted-files/decryptFile";
import type { FileKey, OpeningReply, OpeningRequest } from "./openingMessages";

/** Smaller files are decrypted before a worker has started. */
export const WORKER_MIN_BYTES = 8 * 1024 * 1024;

export async function openInWorker(bytes: Uint8Array, key: FileKey): Promise<PasswordResult | CertificateOpenResult> {
  const worker = new Worker(new URL("./openingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-opening",
  });
  const request: OpeningRequest = { bytes, key };
  const reply = await askOnce<OpeningReply>(worker, request, { failure: "The file could not be decrypted" });
  if (reply.status === "failed") throw new Error(reply.error);
  if (reply.status !== "unlocked") return reply;
  // Messages between threads lose a class's methods, so the lock is rebuilt from plain data before
  // its permissions are read.
  const lock = DocumentSecurity.received(reply.lock);
  return { status: "unlocked", bytes: reply.bytes, lock, permissions: lock.permissions };
}

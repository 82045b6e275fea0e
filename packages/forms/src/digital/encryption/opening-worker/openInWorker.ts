import { DocumentSecurity, type PasswordResult } from "@quorvel/pdf/security/document-security";
import type { CertificateOpenResult } from "../encrypted-files";
import type { FileKey, OpeningReply, OpeningRequest } from "./messages";

/** Smaller files are decrypted before a worker has started. */
export const WORKER_MIN_BYTES = 8 * 1024 * 1024;

export async function openInWorker(bytes: Uint8Array, key: FileKey): Promise<PasswordResult | CertificateOpenResult> {
  const worker = new Worker(new URL("./openingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-opening",
  });
  try {
    const reply = await new Promise<OpeningReply>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<OpeningReply>) => resolve(data);
      worker.onerror = () => reject(new Error("The file could not be decrypted"));
      worker.postMessage({ bytes, key } satisfies OpeningRequest);
    });
    if (reply.status === "failed") throw new Error(reply.error);
    if (reply.status !== "unlocked") return reply;
    const lock = DocumentSecurity.received(reply.lock);
    return { status: "unlocked", bytes: reply.bytes, lock, permissions: lock.permissions };
  } finally {
    worker.terminate();
  }
}

/*
 * Picks by length where a file is decrypted: below WORKER_MIN_BYTES in the calling thread, from
 * that length on through openInWorker.
 */
import { type CertificateOpenResult, decryptWithCertificate, decryptWithSeed } from "../encrypted-files/decryptFile";
import type { OpeningId } from "../envelopes/openEnvelopes";
import { openInWorker, WORKER_MIN_BYTES } from "./openInWorker";

/** As `decryptWithCertificate`, but the page goes on while a big file is decrypted. */
export async function unlockWithId(bytes: Uint8Array, id: OpeningId): Promise<CertificateOpenResult> {
  if (bytes.length < WORKER_MIN_BYTES) return decryptWithCertificate(bytes, id);
  return (await openInWorker(bytes, { kind: "id", id })) as CertificateOpenResult;
}

/** As `decryptWithSeed`, likewise. */
export async function unlockWithSeed(
  bytes: Uint8Array,
  seed: Uint8Array,
  permissions: number,
): Promise<CertificateOpenResult> {
  if (bytes.length < WORKER_MIN_BYTES) return decryptWithSeed(bytes, seed, permissions);
  try {
    return (await openInWorker(bytes, { kind: "seed", seed, permissions })) as CertificateOpenResult;
  } finally {
    // Wipes the caller's own array, also when the worker fails, so the same seed array can't be
    // passed in again for a second try.
    seed.fill(0);
  }
}

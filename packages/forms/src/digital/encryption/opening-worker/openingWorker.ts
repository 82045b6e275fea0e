/*
 * Runs as a worker: each message brings a file's bytes with one kind of key, and is answered by
 * one reply, also when opening throws.
 */
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { decryptWithCertificate, decryptWithSeed } from "../encrypted-files/decryptFile";
import type { OpeningReply, OpeningRequest } from "./openingMessages";

addEventListener("message", async ({ data }: MessageEvent<OpeningRequest>) => {
  const reply = await open(data).catch((error: unknown): OpeningReply => {
    return { status: "failed", error: (error as Error | null)?.message || "The file could not be decrypted" };
  });
  // Transferring moves the decrypted buffer to the page instead of copying it; the worker can't
  // read the bytes afterwards.
  postMessage(reply, { transfer: reply.status === "unlocked" ? [reply.bytes.buffer] : [] });
});

async function open({ bytes, key }: OpeningRequest): Promise<OpeningReply> {
  const result = await openWith(bytes, key);
  return result.status === "unlocked"
    ? { status: "unlocked", bytes: result.bytes, lock: result.lock.toSend() }
    : result;
}

async function openWith(bytes: Uint8Array, key: OpeningRequest["key"]) {
  if (key.kind === "password") return decryptWithPassword(bytes, key.password);
  if (key.kind === "seed") return decryptWithSeed(bytes, key.seed, key.permissions);
  try {
    // The await matters: without it, the finally block would wipe the private key while decryption
    // still needs it.
    return await decryptWithCertificate(bytes, key.id);
  } finally {
    key.id.privateKey.fill(0);
  }
}

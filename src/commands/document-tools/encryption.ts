import { askOnce } from "@quorvel/core/events/workerReply";
import type { FilePermissions } from "@quorvel/pdf/security/password-protection/permissions";
import type { ProtectionOptions } from "@quorvel/pdf/security/password-protection/protectWithPasswords";

export interface CopyRecipient {
  /** The certificate in DER. */
  readonly der: Uint8Array;
  readonly permissions: FilePermissions;
}

/** What a file is encrypted with. */
export type Encryption =
  | ({ readonly kind: "passwords" } & Omit<ProtectionOptions, "onProgress">)
  | { readonly kind: "certificates"; readonly recipients: readonly CopyRecipient[] };

export interface EncryptionRequest {
  readonly bytes: Uint8Array;
  readonly encryption: Encryption;
}

type EncryptionResult = { readonly bytes: Uint8Array } | { readonly error: string };
export type EncryptionReply = EncryptionResult | { readonly percent: number };

/** Encrypts a plain file beside the page, which a big one would hold up. The bytes are given away. Fails with a sentence. */
export async function encryptInWorker(
  bytes: Uint8Array,
  encryption: Encryption,
  onPercent?: (percent: number) => void,
): Promise<Uint8Array> {
  const worker = new Worker(new URL("./encryptionWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-encryption",
  });
  const request: EncryptionRequest = { bytes, encryption };
  const failure = "The copy could not be encrypted.";
  const reply = await askOnce<EncryptionResult>(worker, request, { transfer: [bytes.buffer], failure, onPercent });
  if ("error" in reply) throw new Error(reply.error);
  return reply.bytes;
}

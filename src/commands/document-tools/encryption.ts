import type { FilePermissions, ProtectionOptions } from "@quorvel/pdf/security/password-protection";

export interface CopyRecipient {
  /** The certificate in DER. */
  readonly der: Uint8Array;
  readonly permissions: FilePermissions;
}

/** What a file is encrypted with. */
export type Encryption =
  | ({ readonly kind: "passwords" } & ProtectionOptions)
  | { readonly kind: "certificates"; readonly recipients: readonly CopyRecipient[] };

export interface EncryptionRequest {
  readonly bytes: Uint8Array;
  readonly encryption: Encryption;
}

export type EncryptionReply = { readonly bytes: Uint8Array } | { readonly error: string };

/** Encrypts a plain file beside the page, which a big one would hold up. The bytes are given away. Fails with a sentence. */
export async function encryptInWorker(bytes: Uint8Array, encryption: Encryption): Promise<Uint8Array> {
  const worker = new Worker(new URL("./encryptionWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-encryption",
  });
  try {
    const reply = await new Promise<EncryptionReply>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<EncryptionReply>) => resolve(data);
      worker.onerror = () => reject(new Error("The copy could not be encrypted."));
      worker.postMessage({ bytes, encryption } satisfies EncryptionRequest, [bytes.buffer]);
    });
    if ("error" in reply) throw new Error(reply.error);
    return reply.bytes;
  } finally {
    worker.terminate();
  }
}

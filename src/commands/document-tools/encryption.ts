import type { FilePermissions, ProtectionOptions } from "@quorvel/pdf/security/password-protection";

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
  try {
    const reply = await new Promise<EncryptionResult>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<EncryptionReply>) =>
        "percent" in data ? onPercent?.(data.percent) : resolve(data);
      worker.onerror = () => reject(new Error("The copy could not be encrypted."));
      worker.postMessage({ bytes, encryption } satisfies EncryptionRequest, [bytes.buffer]);
    });
    if ("error" in reply) throw new Error(reply.error);
    return reply.bytes;
  } finally {
    worker.terminate();
  }
}

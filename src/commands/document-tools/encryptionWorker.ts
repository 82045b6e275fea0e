import { parseCertificate } from "@quorvel/forms/digital/certificates";
import { encryptForRecipients, RecipientError } from "@quorvel/forms/digital/encryption/recipient-encryption";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection";
import type { EncryptionReply, EncryptionRequest } from "./encryption";

addEventListener("message", async ({ data }: MessageEvent<EncryptionRequest>) => {
  try {
    const bytes = await encrypt(data);
    postMessage({ bytes } satisfies EncryptionReply, { transfer: [bytes.buffer] });
  } catch (error) {
    const message = (error as Error | null)?.message || "The copy could not be encrypted.";
    postMessage({ error: message } satisfies EncryptionReply);
  }
});

async function encrypt({ bytes, encryption }: EncryptionRequest): Promise<Uint8Array> {
  if (encryption.kind === "passwords") return protectWithPasswords(bytes, encryption);
  const recipients = encryption.recipients.map(({ der, permissions }) => ({ certificate: read(der), permissions }));
  return encryptForRecipients(bytes, { recipients });
}

function read(der: Uint8Array) {
  try {
    return parseCertificate(der);
  } catch {
    throw new RecipientError("A certificate could not be read.");
  }
}

/*
 * Encrypts a file inside a worker. Each request is answered with whole percents while the work
 * goes on, then with one last message that holds either the encrypted bytes or an error sentence.
 * The kind of encryption picks the password or the certificate path, and both report through the
 * same callback.
 */
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";
import { encryptForRecipients } from "@quorvel/forms/digital/encryption/recipient-encryption/encryptForRecipients";
import { RecipientError } from "@quorvel/forms/digital/encryption/recipient-encryption/recipientKeys";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import type { EncryptionReply, EncryptionRequest } from "./encryption";

addEventListener("message", async ({ data }: MessageEvent<EncryptionRequest>) => {
  try {
    const bytes = await encrypt(data);
    // The buffer is moved to the page, not copied, so the bytes can't be used here afterwards.
    postMessage({ bytes } satisfies EncryptionReply, { transfer: [bytes.buffer] });
  } catch (error) {
    const message = (error as Error | null)?.message || "The copy could not be encrypted.";
    postMessage({ error: message } satisfies EncryptionReply);
  }
});

async function encrypt({ bytes, encryption }: EncryptionRequest): Promise<Uint8Array> {
  let told = 0;
  const onProgress = (share: number) => {
    const percent = Math.floor(share * 100);
    // Only a rise is posted: shares of 0.101 and 0.109 both floor to 10, so the second sends
    // nothing.
    if (percent > told) postMessage({ percent } satisfies EncryptionReply);
    told = percent;
  };
  if (encryption.kind === "passwords") return protectWithPasswords(bytes, { ...encryption, onProgress });
  const recipients = encryption.recipients.map(({ der, permissions }) => ({ certificate: read(der), permissions }));
  return encryptForRecipients(bytes, { recipients, onProgress });
}

function read(der: Uint8Array) {
  try {
    return parseCertificate(der);
  } catch {
    throw new RecipientError("A certificate could not be read.");
  }
}

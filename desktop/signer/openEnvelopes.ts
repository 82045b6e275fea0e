import type { OpenedEnvelope } from "@quorvel/core/bridge/signing";
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";
import { openRecipientEnvelopes } from "@quorvel/forms/digital/encryption/envelopes/openEnvelopes";

/** Opens, of the envelopes of a file, the one for this certificate. Every failure but an unusable key is the same answer. */
export async function openEnvelopes(
  envelopes: readonly Uint8Array[],
  certificate: Uint8Array,
  privateKey: Uint8Array,
): Promise<OpenedEnvelope> {
  try {
    const opened = await openRecipientEnvelopes(envelopes, { certificate: parseCertificate(certificate), privateKey });
    if (!opened) return { ok: false, reason: "recipient" };
    if ("unsupported" in opened) return { ok: false, reason: "unsupported", message: opened.unsupported };
    return { ok: true, ...opened };
  } catch {
    return { ok: false, reason: "recipient" };
  }
}

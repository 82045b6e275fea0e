import { protectionHooks } from "@app/state/engine-access/hooks/adapterHooks";

/** Lets drawings that are encrypted for certificates be opened with a digital ID. */
export function offerCertificateOpening(): void {
  protectionHooks.openForCertificate = async (bytes, name, signal) => {
    const { isCertificateEncrypted } = await import("@quorvel/forms/digital/encryption/encrypted-files/pubsecHandler");
    if (!isCertificateEncrypted(bytes)) return null;
    const { answerCertificatePrompt, openCertificateEncrypted } = await import("@app/state/digital-ids");
    const giveUp = () => answerCertificatePrompt(null); // only one drawing is being opened at a time
    signal?.throwIfAborted();
    signal?.addEventListener("abort", giveUp);
    try {
      return await openCertificateEncrypted(bytes, name);
    } finally {
      signal?.removeEventListener("abort", giveUp);
    }
  };
}

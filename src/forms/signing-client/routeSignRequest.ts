import type { LockUpdate, SignRequest, SignResult, StoreCertificate } from "@quorvel/core/bridge/signing";
import { signInWorker } from "./signingWorker";

const desktop = () => globalThis.window?.quorvelDesktop;

/** Whether the desktop shell signs. It can also use the certificates of the computer's own store. */
export function desktopSigns(): boolean {
  return typeof desktop()?.signPdf === "function";
}

export async function storeCertificates(): Promise<readonly StoreCertificate[]> {
  return (
    (await desktop()
      ?.listCertificates?.()
      .catch(() => [])) ?? []
  );
}

/** Signs in the desktop shell or in the page's worker, wherever the key is and servers can be asked. Never fails. */
export async function routeSignRequest(
  request: SignRequest,
  relay: string | null,
  lock: LockUpdate | null,
): Promise<SignResult> {
  try {
    const bridge = desktopSigns() ? desktop()! : null;
    // The shell would refuse the whole request without a word about it.
    if (bridge && request.timestampUrl && !/^https?:\/\//i.test(request.timestampUrl)) {
      const error = 'The address of the time stamp server has to begin with "http://" or "https://"';
      return { ok: false, error, code: "timestamp" };
    }
    if (!lock) return await (bridge ? bridge.signPdf(request) : signInWorker(request, relay, null));
    const isOfStore = request.identity.kind === "store";
    // In the desktop application no request of the page gets through.
    const asksServers = request.timestampUrl !== "" || request.validation;
    if (bridge?.signsEncrypted && (isOfStore || asksServers)) {
      return await bridge.signPdf({ ...request, encrypted: true }, lock);
    }
    if (!isOfStore) return await signInWorker(request, relay, lock);
    const error = "An encrypted drawing is signed with a certificate file, not one from the computer's store";
    return { ok: false, error, code: "key" };
  } catch (error) {
    const message = (error as Error | null)?.message;
    return { ok: false, error: message || "The signature could not be made", code: "other" };
  }
}

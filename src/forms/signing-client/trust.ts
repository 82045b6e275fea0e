/*
 * Applies the person's changes to trusted certificates and to the settings for revocation checks.
 * Trusted certificates are changed in the shared trustStore first; saveTrust then stores it,
 * publishes its list to signaturesStore and starts a recheck. The other setters write both the
 * kept setting and signaturesStore, so the two stay in step.
 */
import { showToast } from "@app/state/app-store/toasts";
import type { ParsedCertificate } from "@quorvel/forms/digital/certificates/certificate";
import { holderName } from "@quorvel/forms/digital/certificates/certificateNames";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { recheck } from "./checking";
import { signaturesStore } from "./signaturesState";
import { signingSettings, storeTrust, trustStore } from "./signingSettings";

/** The person's settings for checking signatures. Each change has the drawing checked again. */

function saveTrust(): void {
  storeTrust();
  signaturesStore.set({ trust: trustStore.all() });
  recheck();
}

export async function addTrustFile(file: Blob): Promise<void> {
  let added: number;
  try {
    added = trustStore.addFile(new Uint8Array(await file.arrayBuffer()));
  } catch {
    // Stands for a file that couldn't be read or parsed, which keeps 0 free for certificates that
    // were trusted before.
    added = -1;
  }
  if (added < 0) showToast("That file holds no certificate.", "error");
  else if (added === 0) showToast("Already trusted.");
  else showToast(added === 1 ? "1 certificate trusted." : `${added} certificates trusted.`);
  if (added > 0) saveTrust();
}

/** Trusts the authority at the end of a signature's path, or the signer where there is none. */
export function trustSignature({ chain, certificate }: SignatureCheck): void {
  // An empty path gives undefined here, so it falls back to the signer as a missing chain does.
  const trusted = chain?.path.at(-1) ?? certificate;
  if (!trusted) return;
  trustStore.add(trusted);
  showToast(`${holderName(trusted.subject)} trusted.`);
  saveTrust();
}

export function untrust(certificate: ParsedCertificate): void {
  trustStore.remove(certificate);
  saveTrust();
}

export function setOnline(online: boolean): void {
  signingSettings.online.set(online);
  signaturesStore.set({ online });
  recheck();
}

export function setRelay(address: string): void {
  const relay = address.trim();
  const { relay: before, online } = signaturesStore.get();
  signingSettings.relay.set(relay);
  // Blanks around the text are cut before this comparison, so adding some causes no recheck.
  if (relay === before) return;
  signaturesStore.set({ relay });
  if (online) recheck();
}

export function setAddValidation(addValidation: boolean): void {
  signingSettings.addValidation.set(addValidation);
  signaturesStore.set({ addValidation });
}

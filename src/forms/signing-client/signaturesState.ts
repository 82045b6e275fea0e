import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { ParsedCertificate } from "@quorvel/forms/digital/certificates/certificate";
import type { DocMdpLevel } from "@quorvel/forms/digital/verification/revisions/signaturesAndChanges";
import type { SealCheck } from "@quorvel/forms/digital/verification/seals-and-findings/checkSeals";
import type { SignatureCheck } from "@quorvel/forms/digital/verification/signature-check/signatureCheck";
import { signingSettings, trustStore } from "./signingSettings";
import type { StampedRecord } from "./stampedRecords";

export interface EmptyField {
  readonly field: string;
  /** Counted from 0; null for a field that is on no page. */
  readonly page: number | null;
  readonly showsSigner?: true;
}

/** What the signing dialog was opened for. */
export interface SigningRequest {
  readonly field: string | null;
  readonly certify?: DocMdpLevel;
}

/** All that is known of the signatures of the drawing in front, and the person's settings for them. */
export interface SignaturesState {
  readonly checking: boolean;
  /** How far the check of a large drawing is. */
  readonly percent: number | null;
  readonly signatures: readonly SignatureCheck[];
  readonly seals: readonly SealCheck[];
  /** Signature fields that nobody has signed. */
  readonly unsigned: readonly EmptyField[];
  readonly stamped: readonly StampedRecord[];
  /** Why the signatures could not be checked. */
  readonly error: string | null;
  /** The certificates that the person trusts. */
  readonly trust: readonly ParsedCertificate[];
  /** Whether the issuers are asked about revocation. */
  readonly online: boolean;
  /** The address that passes such requests on; empty when issuers are asked directly. */
  readonly relay: string;
  readonly addValidation: boolean;
  /** Set while the signing dialog is open. */
  readonly signing: SigningRequest | null;
  /** Something is being signed, or gets validation data. */
  readonly busy: boolean;
}

export const NOTHING_FOUND = {
  checking: false,
  percent: null,
  signatures: [],
  seals: [],
  unsigned: [],
  error: null,
} as const satisfies Partial<SignaturesState>;

export const signaturesStore = new Store<SignaturesState>({
  ...NOTHING_FOUND,
  stamped: [],
  trust: trustStore.all(),
  online: signingSettings.online.get(),
  relay: signingSettings.relay.get(),
  addValidation: signingSettings.addValidation.get(),
  signing: null,
  busy: false,
});

export function useSignatures<Value>(selector: (state: SignaturesState) => Value): Value {
  return useStore(signaturesStore, selector);
}

export function openSign(field: string | null = null, certify?: DocMdpLevel): void {
  signaturesStore.set({ signing: certify ? { field, certify } : { field } });
}

export function closeSign(): void {
  signaturesStore.set({ signing: null });
}

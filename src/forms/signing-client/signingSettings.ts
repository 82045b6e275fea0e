import { keptFlag, keptText } from "@app/model/keptSetting";
import { hubStore } from "@app/state/hubStore";
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";

/** Public time stamp authorities. The first one is used until the person chooses another. */
export const TSA_SERVERS = [
  { url: "http://timestamp.digicert.com", label: "DigiCert (free, public)" },
  { url: "http://timestamp.sectigo.com", label: "Sectigo (free, public)" },
  { url: "https://freetsa.org/tsr", label: "FreeTSA (free, public)" },
] as const;

export const CERTIFY_OPTIONS = [
  { value: 0, label: "No, sign only" },
  { value: 1, label: "No changes allowed" },
  { value: 2, label: "Form fill-in and signing" },
  { value: 3, label: "Form fill-in, signing and commenting" },
] as const;

export const TRUST_FILE_TYPES = ".cer,.crt,.pem,.der,.p7b,.p7c,.fdf";
export const ID_FILE_TYPES = ".pfx,.p12";

const keptTrust = keptText("quorvel-markup.trust", readTrust, (store) => JSON.stringify(store.toJSON()));

/** The certificates that the person trusts: the only ones of this application. */
export const trustStore = keptTrust.get();

function readTrust(text: string | null): TrustStore {
  try {
    return TrustStore.fromJSON(JSON.parse(text ?? "[]"));
  } catch {
    return new TrustStore();
  }
}

export const storeTrust = () => keptTrust.set(trustStore);

/** What holds for every signature until the person says otherwise. */
export const signingSettings = {
  /** Asks issuers whether certificates were revoked. */
  online: keptFlag("quorvel-markup.revocationOnline"),
  /** An empty text is a choice, too: issuers are asked directly then. */
  relay: keptText("quorvel-markup.revocationRelay", (text) => text ?? revocationRelayUrl()),
  addValidation: keptFlag("quorvel-markup.addValidation"),
  timestamp: keptFlag("quorvel-markup.useTimestamp", true),
  auditPage: keptFlag("quorvel-markup.auditPage", true),
  auditRecord: keptFlag("quorvel-markup.auditRecord", true),
} as const;

/** The relay of the session server. */
function revocationRelayUrl(): string {
  return `${hubStore.get().settings.sessionServer.trim().replace(/\/+$/, "")}/api/revocation`;
}

export const { get: lastTsaUrl, set: rememberTsaUrl } = keptText(
  "quorvel-markup.tsa",
  (text) => text ?? TSA_SERVERS[0].url,
);

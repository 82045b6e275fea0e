import { hubStore } from "@app/adapter/models/hubStore";
import { storedText, storeText } from "@app/state/browserStorage";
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

const KEYS = {
  trust: "quorvel-markup.trust",
  online: "quorvel-markup.revocationOnline",
  relay: "quorvel-markup.revocationRelay",
  addValidation: "quorvel-markup.addValidation",
  tsa: "quorvel-markup.tsa",
} as const;

export const storeFlag = (key: string, value: boolean) => storeText(key, value ? "1" : "0");

/** The certificates that the person trusts: the only ones of this application. */
export const trustStore = readTrust();

function readTrust(): TrustStore {
  try {
    return TrustStore.fromJSON(JSON.parse(storedText(KEYS.trust) ?? "[]"));
  } catch {
    return new TrustStore();
  }
}

export const storeTrust = () => storeText(KEYS.trust, JSON.stringify(trustStore.toJSON()));

export const storedOnline = () => storedText(KEYS.online) === "1";
export const storeOnline = (online: boolean) => storeFlag(KEYS.online, online);

export const storedAddValidation = () => storedText(KEYS.addValidation) === "1";
export const storeAddValidation = (added: boolean) => storeFlag(KEYS.addValidation, added);

/** An empty text is a choice, too: issuers are asked directly then. */
export const storedRelay = () => storedText(KEYS.relay) ?? revocationRelayUrl();
export const storeRelay = (address: string) => storeText(KEYS.relay, address);

/** The relay of the session server. */
export function revocationRelayUrl(): string {
  return `${hubStore.get().settings.sessionServer.trim().replace(/\/+$/, "")}/api/revocation`;
}

export const lastTsaUrl = () => storedText(KEYS.tsa) ?? TSA_SERVERS[0].url;
export const rememberTsaUrl = (address: string) => storeText(KEYS.tsa, address);

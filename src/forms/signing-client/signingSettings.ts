import { hubStore } from "@app/adapter/models/hubStore";
import { browserStorage } from "@app/state/browserStorage";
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

/** Null where nothing is stored, and where the browser refuses its storage. */
export function readSetting(key: string): string | null {
  try {
    return browserStorage()?.getItem(key) ?? null;
  } catch {
    return null;
  }
}

/** A setting that can't be stored holds until the page is left. */
export function storeSetting(key: string, value: string): void {
  try {
    browserStorage()?.setItem(key, value);
  } catch {
    // full or refused
  }
}

export const storeFlag = (key: string, value: boolean) => storeSetting(key, value ? "1" : "0");

/** The certificates that the person trusts: the only ones of this application. */
export const trustStore = readTrust();

function readTrust(): TrustStore {
  try {
    return TrustStore.fromJSON(JSON.parse(readSetting(KEYS.trust) ?? "[]"));
  } catch {
    return new TrustStore();
  }
}

export const storeTrust = () => storeSetting(KEYS.trust, JSON.stringify(trustStore.toJSON()));

export const storedOnline = () => readSetting(KEYS.online) === "1";
export const storeOnline = (online: boolean) => storeFlag(KEYS.online, online);

export const storedAddValidation = () => readSetting(KEYS.addValidation) === "1";
export const storeAddValidation = (added: boolean) => storeFlag(KEYS.addValidation, added);

/** An empty text is a choice, too: issuers are asked directly then. */
export const storedRelay = () => readSetting(KEYS.relay) ?? revocationRelayUrl();
export const storeRelay = (address: string) => storeSetting(KEYS.relay, address);

/** The relay of the session server. */
export function revocationRelayUrl(): string {
  return `${hubStore.get().settings.sessionServer.trim().replace(/\/+$/, "")}/api/revocation`;
}

export const lastTsaUrl = () => readSetting(KEYS.tsa) ?? TSA_SERVERS[0].url;
export const rememberTsaUrl = (address: string) => storeSetting(KEYS.tsa, address);

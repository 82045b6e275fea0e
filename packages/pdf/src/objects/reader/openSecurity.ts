import type { CryptMethod } from "../../security/standard-handler/cryptMethod";
import { StandardDecryptor } from "../../security/standard-handler/standardDecryptor";
import { isRefValue, type PdfDict, type PdfValue } from "../syntax/pdfValue";
import type { EncryptionParameters } from "./encryptionParameters";
import { arrayOf, dictOf, integerOf, nameOf, resolve, stringBytesOf } from "./lookup";
import type { ReaderState } from "./readerState";

/** The first version whose strings and streams name crypt filters. */
const CRYPT_FILTER_VERSION = 4;

const METHODS = new Map<string, CryptMethod>([
  ["None", "none"],
  ["V2", "rc4"],
  ["AESV2", "aes128"],
  ["AESV3", "aes256"],
]);

/** Sets the file's security up. It stays locked when its encryption isn't supported or the password doesn't open it. */
export function openSecurity(state: ReaderState, password: string, handler: StandardDecryptor | undefined): void {
  const reference = state.trailer?.entries.get("Encrypt");
  if (isRefValue(reference)) state.encryptNum = reference.num;
  const encrypt = dictOf(state, reference);
  if (!encrypt) return;
  state.encryptDict = encrypt;
  state.id = arrayOf(state, state.trailer?.entries.get("ID")) ?? null;
  const parameters = encryptionParameters(state, encrypt);
  if (!parameters) return;
  state.encryptMetadata = parameters.encryptMetadata;
  state.crypt = handler ?? StandardDecryptor.open(parameters, password);
}

/** Null when a crypt filter works in a way that isn't supported. */
function encryptionParameters(state: ReaderState, encrypt: PdfDict): EncryptionParameters | null {
  const entry = (key: string) => encrypt.entries.get(key);
  const bytes = (key: string) => stringBytesOf(state, entry(key)) ?? null;
  const v = integerOf(state, entry("V")) ?? 0;
  const usesFilters = v >= CRYPT_FILTER_VERSION;
  const streams = usesFilters ? cryptFilter(state, encrypt, "StmF") : null;
  const strings = usesFilters ? cryptFilter(state, encrypt, "StrF") : null;
  if (usesFilters && !(streams?.method && strings?.method)) return null;
  const filter = nameOf(state, entry("Filter")) ?? null;
  // Only files that are encrypted for certificates say it with the crypt filter.
  const ownMetadata = filter === "Adobe.PubSec" ? streams?.encryptMetadata : undefined;
  return {
    filter,
    v,
    r: integerOf(state, entry("R")) ?? 0,
    length: integerOf(state, entry("Length")) ?? null,
    o: bytes("O"),
    u: bytes("U"),
    oe: bytes("OE"),
    ue: bytes("UE"),
    perms: bytes("Perms"),
    p: integerOf(state, entry("P")) ?? 0,
    encryptMetadata: resolve(state, ownMetadata ?? entry("EncryptMetadata")) !== false,
    stmMethod: streams?.method ?? null,
    strMethod: strings?.method ?? null,
    cfLength: strings?.length ?? streams?.length ?? null,
    id: stringBytesOf(state, state.id?.[0]) ?? new Uint8Array(),
  };
}

interface CryptFilter {
  /** Undefined for a way of encrypting that isn't known. */
  readonly method: CryptMethod | undefined;
  readonly length: number | null;
  readonly encryptMetadata: PdfValue | undefined;
}

/** The crypt filter that StmF or StrF names; one that the file doesn't define leaves the data plain. */
function cryptFilter(state: ReaderState, { entries }: PdfDict, key: "StmF" | "StrF"): CryptFilter {
  const name = nameOf(state, entries.get(key)) ?? "Identity";
  const filter = name === "Identity" ? undefined : dictOf(state, dictOf(state, entries.get("CF"))?.entries.get(name));
  return {
    method: METHODS.get(nameOf(state, filter?.entries.get("CFM")) ?? "None"),
    length: integerOf(state, filter?.entries.get("Length")) ?? null,
    encryptMetadata: filter?.entries.get("EncryptMetadata"),
  };
}

/*
 * Reads a PDF's Encrypt dictionary into one description of cipher, key length, envelopes and
 * flags, and derives the file's key from that description and a seed. Two layouts are read: an
 * older one with RC4 and the recipients in the dictionary itself, and one that keeps both cipher
 * and recipients in a named crypt filter. A refused layout comes back as a sentence, so callers
 * tell the results apart by typeof. Between reading and deriving, somebody has to take the seed
 * out of one of the envelopes, which are handed on unopened.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isStringValue, type PdfDict, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { sha256 } from "@quorvel/pdf/security/ciphers/hashes";
import type { CryptMethod } from "@quorvel/pdf/security/standard-handler/cryptMethod";
import { digest } from "../../keys/provider/digests";
import { PUBSEC_LIMITS } from "../envelopeLimits";

/** What a file says of its encryption for certificates. */
export interface PubsecHandler {
  readonly method: Exclude<CryptMethod, "none">;
  /** Of the file's key. */
  readonly keyBytes: number;
  /** As the file lists them; their order matters to the file's key. */
  readonly envelopes: readonly Uint8Array[];
  /**
   * Part of the key's input as well: a wrong value here yields a wrong key, not just unreadable
   * metadata.
   */
  readonly encryptMetadata: boolean;
  /**
   * False when the file names no filter for strings, or names Identity; strings are then taken as
   * they stand.
   */
  readonly encryptStrings: boolean;
}

const FILTER = "Adobe.PubSec";
const OLD_FORMS = ["adbe.pkcs7.s3", "adbe.pkcs7.s4"];
const FORM_WITH_FILTERS = "adbe.pkcs7.s5";
/**
 * Stands for no encryption, and is assumed where StmF or StrF is missing.
 */
const NO_FILTER = "Identity";
const SHORTEST_KEY_BITS = 40;

export function isCertificateEncrypted(bytes: Uint8Array): boolean {
  return PdfObjects.open(bytes).securityHandler?.filter === FILTER;
}

/** Gives the reason instead for a file that isn't read. */
export function readPubsecHandler(objects: PdfObjects): PubsecHandler | string {
  if (!objects.encrypted) return "the file is not encrypted";
  const encrypt = objects.dict(objects.trailer?.entries.get("Encrypt"));
  const name = (key: string) => objects.name(encrypt?.entries.get(key));
  if (!encrypt || name("Filter") !== FILTER) return "the file does not use certificate security";
  const version = objects.number(encrypt.entries.get("V"));
  if (OLD_FORMS.includes(name("SubFilter") ?? "")) return readOldForm(objects, encrypt, version);
  if (name("SubFilter") !== FORM_WITH_FILTERS || (version !== 4 && version !== 5)) {
    return "the file uses an older kind of certificate security";
  }
  const streams = name("StmF") ?? NO_FILTER;
  const strings = name("StrF") ?? NO_FILTER;
  // One description holds one cipher, so strings must use the filter of the streams or none. StmF
  // F with StrF G is refused, and so is a file whose streams are not encrypted.
  if (streams === NO_FILTER || (strings !== streams && strings !== NO_FILTER)) {
    return "the file's crypt filters are not ones this reader takes";
  }
  // A filter that is named but not defined under CF ends in the cipher refusal below.
  const filter = objects.dict(objects.dict(encrypt.entries.get("CF"))?.entries.get(streams));
  const cipher = filter && filterCipher(objects, filter, version);
  if (!cipher) return "the file's cipher is not one this reader takes";
  const envelopes = readEnvelopes(objects, filter.entries.get("Recipients"));
  if (typeof envelopes === "string") return envelopes;
  // The filter's own entry wins over the one in the Encrypt dictionary. If neither has it, the
  // value resolves to something other than false, and metadata counts as encrypted.
  const encryptMetadata = [filter, encrypt].find(({ entries }) => entries.has("EncryptMetadata"));
  return {
    ...cipher,
    envelopes,
    encryptMetadata: objects.resolve(encryptMetadata?.entries.get("EncryptMetadata")) !== false,
    encryptStrings: strings === streams,
  };
}

function readOldForm(objects: PdfObjects, encrypt: PdfDict, version: number | undefined): PubsecHandler | string {
  if (version !== 1 && version !== 2) return "the file's certificate security version is not one this reader takes";
  // Version 1 means 40 bits whatever Length says. Passing undefined selects that default, which
  // also serves a version 2 file without a Length.
  const keyBytes = rc4KeyBytes(version === 1 ? undefined : objects.number(encrypt.entries.get("Length")));
  if (!keyBytes) return "the file's key length is not one this reader takes";
  const envelopes = readEnvelopes(objects, encrypt.entries.get("Recipients"));
  if (typeof envelopes === "string") return envelopes;
  return { method: "rc4", keyBytes, envelopes, encryptMetadata: true, encryptStrings: true };
}

/**
 * A method counts only with its own version: AESV3 with 5, AESV2 and V2 with 4. The AES key sizes
 * are fixed, so Length is read for RC4 alone.
 */
function filterCipher(
  objects: PdfObjects,
  { entries }: PdfDict,
  version: 4 | 5,
): Pick<PubsecHandler, "method" | "keyBytes"> | null {
  const method = objects.name(entries.get("CFM"));
  if (method === "AESV3" && version === 5) return { method: "aes256", keyBytes: 32 };
  if (method === "AESV2" && version === 4) return { method: "aes128", keyBytes: 16 };
  if (method !== "V2" || version !== 4) return null;
  // Up to 16 the number is taken as bytes, since no accepted key is that short in bits: 12 becomes
  // 96 bits and a key of 12 bytes, while 128 is kept as bits and gives 16.
  const length = objects.number(entries.get("Length"));
  // Some programs count in bytes, others in bits.
  const keyBytes = rc4KeyBytes(length !== undefined && length <= 16 ? 8 * length : length);
  return keyBytes ? { method: "rc4", keyBytes } : null;
}

/** Null for a length in bits that RC4 isn't used with here. */
function rc4KeyBytes(bits = SHORTEST_KEY_BITS): number | null {
  return bits >= SHORTEST_KEY_BITS && bits <= 128 && bits % 8 === 0 ? bits / 8 : null;
}

/**
 * Keeps the file's order and any duplicates, since the key is hashed over the list exactly as it
 * stands. A missing or empty list is refused.
 */
function readEnvelopes(objects: PdfObjects, value: PdfValue | undefined): Uint8Array[] | string {
  const items = objects.array(value) ?? [];
  if (items.length === 0) return "the file lists no recipients";
  if (items.length > PUBSEC_LIMITS.maxEnvelopes) return "the file lists too many recipients";
  const envelopes: Uint8Array[] = [];
  let total = 0;
  for (const item of items) {
    const string = objects.resolve(item);
    if (!isStringValue(string)) return "the file's recipient list is damaged";
    // The sum is checked with each string, so reading stops at the first one that exceeds a limit.
    total += string.bytes.length;
    if (string.bytes.length > PUBSEC_LIMITS.maxEnvelopeBytes || total > PUBSEC_LIMITS.maxTotalBytes) {
      return "the file's recipient list is too large";
    }
    envelopes.push(string.bytes);
  }
  return envelopes;
}

/** The key of a file. It depends on every envelope, so none can be changed or added. */
export async function pubsecFileKey(
  seed: Uint8Array,
  { method, keyBytes, envelopes, encryptMetadata }: Omit<PubsecHandler, "encryptStrings">,
): Promise<Uint8Array> {
  // Four bytes of 255 go in last when metadata is left unencrypted, which ties that flag to the
  // key.
  const plainMetadata = encryptMetadata ? [] : [Uint8Array.of(255, 255, 255, 255)];
  const input = joinBytes([seed, ...envelopes, ...plainMetadata]);
  // SHA-256 gives exactly the 32 bytes that AES-256 needs. SHA-1 gives 20, of which the first 5 to
  // 16 are used.
  const key = method === "aes256" ? sha256(input) : (await digest("SHA-1", input)).slice(0, keyBytes);
  // The joined bytes begin with a copy of the seed, so they are overwritten too.
  input.fill(0);
  return key;
}

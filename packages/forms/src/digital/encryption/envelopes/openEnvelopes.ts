import { viewBytes } from "@quorvel/core/bytes";
import { type RandomSource, secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import {
  child,
  type DerNode,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  stringBytes,
  TAG,
} from "../../asn1/derReader";
import type { ParsedCertificate } from "../../certificates/certificate";
import { own } from "../../keys/provider/providerBytes";
import { PUBSEC_LIMITS, PUBSEC_OID } from "../envelopeLimits";
import { identityOf, isSameRecipient, type RecipientIdentity, readRecipientId } from "../identities";
import { type EcdhKey, ecPrivateKey } from "../key-agreement/ellipticCurves";
import { unwrapKeyAgree } from "../key-agreement/unwrapKeyAgree";
import { oaepHash, type RsaPrivateKey, rsaPkcs1Decrypt, rsaPrivateKey } from "../rsa";
import { contentCipher } from "./contentCiphers";
import { agreedRecipients, type Envelope, readEnvelope } from "./envelope";

/** What an envelope holds: the seed of the file's key, and what its recipients may do. */
export interface EnvelopeContent {
  /** 20 bytes, for the caller to overwrite. */
  readonly seed: Uint8Array;
  /** The permission word, a signed 32-bit number. */
  readonly p: number;
}

export type RecipientKey =
  | { readonly kind: "rsa"; readonly key: RsaPrivateKey; readonly pkcs8: Uint8Array }
  | { readonly kind: "ec"; readonly key: EcdhKey };

/** A digital ID. The private key is a DER PrivateKeyInfo, for the caller to overwrite. */
export interface OpeningId {
  readonly certificate: ParsedCertificate;
  readonly privateKey: Uint8Array;
}

/** Null: the ID is no recipient, or its envelope doesn't open. Which of them is told to nobody. */
export type OpenedEnvelopes = EnvelopeContent | { readonly unsupported: string } | null;

const SEED_BYTES = 20;
const UNSUPPORTED_KEY =
  "only RSA and P-256, P-384, P-521, X25519 or X448 elliptic-curve digital IDs open certificate-encrypted files";

function envelopesWithinLimits(list: unknown): list is readonly Uint8Array[] {
  const { maxEnvelopes, maxEnvelopeBytes, maxTotalBytes } = PUBSEC_LIMITS;
  if (!Array.isArray(list) || list.length < 1 || list.length > maxEnvelopes) return false;
  let total = 0;
  return list.every((envelope) => {
    if (!(envelope instanceof Uint8Array) || envelope.length < 1 || envelope.length > maxEnvelopeBytes) return false;
    total += envelope.length;
    return total <= maxTotalBytes;
  });
}

/** Opens, of envelopes that somebody else read from a file, the one for this ID. */
export async function openRecipientEnvelopes(
  list: readonly Uint8Array[],
  id: OpeningId,
  random: RandomSource = secureRandom,
): Promise<OpenedEnvelopes> {
  return envelopesWithinLimits(list) ? openWithId(list, id, random) : null;
}

/** The first envelope that names the ID decides, whether it opens or not. */
export async function openWithId(
  envelopes: readonly Uint8Array[],
  { certificate, privateKey }: OpeningId,
  random: RandomSource = secureRandom,
): Promise<OpenedEnvelopes> {
  try {
    const key = recipientKey(privateKey);
    if (!key) return { unsupported: UNSUPPORTED_KEY };
    const identity = await identityOf(certificate);
    for (const envelope of envelopes) {
      const opened = await openEnvelope(envelope, identity, key, random);
      if (opened !== "absent") return opened;
    }
    return null;
  } catch {
    return null;
  }
}

/** Null for a key that opens no envelopes. */
function recipientKey(pkcs8: Uint8Array): RecipientKey | null {
  const rsa = rsaPrivateKey(pkcs8);
  if (rsa) return { kind: "rsa", key: rsa, pkcs8 };
  const ec = ecPrivateKey(pkcs8);
  return ec && { kind: "ec", key: ec };
}

/** "absent": this envelope doesn't name the person. */
async function openEnvelope(
  bytes: Uint8Array,
  identity: RecipientIdentity,
  key: RecipientKey,
  random: RandomSource = secureRandom,
): Promise<EnvelopeContent | "absent" | null> {
  const info = parsed(bytes);
  if (!info) return "absent";
  try {
    const envelope = readEnvelope(info);
    const unwrap = envelope && contentKeyReader(envelope, identity, key, random);
    return unwrap ? await decryptContent(envelope.content, unwrap) : "absent";
  } catch {
    return null;
  }
}

function parsed(bytes: Uint8Array): DerNode | null {
  try {
    return parseDer(bytes);
  } catch {
    return null;
  }
}

/** Gives the content's key of a wanted length. */
type ReadContentKey = (want: number) => Promise<Uint8Array | null> | Uint8Array | null;

/** Null when no entry of the envelope names the person. */
function contentKeyReader(
  { entries, originators }: Envelope,
  identity: RecipientIdentity,
  key: RecipientKey,
  random: RandomSource,
): ReadContentKey | null {
  const isMe = (node: DerNode | undefined) => {
    const named = readRecipientId(node);
    return named !== null && isSameRecipient(named, identity);
  };
  if (key.kind === "rsa") {
    const entry = entries.find((one) => isUniversal(one, TAG.SEQUENCE) && isMe(one.children[1]));
    return entry ? (want) => transportedKey(entry, key, want, random) : null;
  }
  for (const entry of entries) {
    const recipient = agreedRecipients(entry).find((one) => isMe(one.children[0]));
    if (recipient) return (want) => unwrapKeyAgree({ entry, recipient }, key.key, want, originators);
  }
  return null;
}

async function transportedKey(
  entry: DerNode,
  { key, pkcs8 }: RecipientKey & { kind: "rsa" },
  want: number,
  random: RandomSource,
): Promise<Uint8Array | null> {
  const algorithm = readAlgorithm(child(entry, 2, "key algorithm"));
  const encrypted = expect(entry.children[3], TAG.OCTET_STRING, "an encrypted key").content;
  if (algorithm.oid === PUBSEC_OID.rsaEncryption) return rsaPkcs1Decrypt(key, encrypted, want, random);
  const hash = algorithm.oid === PUBSEC_OID.rsaesOaep ? oaepHash(algorithm) : null;
  if (!hash) return null;
  const secret = own(pkcs8);
  const parameters = { name: "RSA-OAEP", hash };
  const imported = await crypto.subtle.importKey("pkcs8", secret, parameters, false, ["decrypt"]);
  secret.fill(0);
  const decrypted = new Uint8Array(await crypto.subtle.decrypt({ name: "RSA-OAEP" }, imported, own(encrypted)));
  return decrypted.length === want ? decrypted : null;
}

async function decryptContent(content: DerNode, readKey: ReadContentKey): Promise<EnvelopeContent | null> {
  const cipher = contentCipher(readAlgorithm(child(content, 1, "content algorithm")));
  const data = content.children[2];
  if (!cipher || !isContext(data, 0)) return null;
  const key = await readKey(cipher.keyBytes);
  if (!key) return null;
  const plain = cipher.decrypt(key, stringBytes(data));
  key.fill(0);
  if (!plain || (plain.length !== SEED_BYTES && plain.length < SEED_BYTES + 4)) return null;
  // Without a word everything is allowed.
  const view = viewBytes(plain);
  const p = plain.length === SEED_BYTES ? -1 : view.getInt32(SEED_BYTES);
  const seed = plain.slice(0, SEED_BYTES);
  plain.fill(0);
  return { seed, p };
}

import {
  type Algorithm,
  child,
  DerError,
  expect,
  isContext,
  isUniversal,
  parseDer,
  readAlgorithm,
  readOid,
  readSmallInt,
  TAG,
} from "../../asn1/derReader";
import { w } from "../../asn1/derWriter";
import {
  CURVES,
  type DigestName,
  digestNameOf,
  EC_PUBLIC_KEY,
  MGF1,
  RSA_ENCRYPTION,
  RSASSA_PSS,
  signatureDigest,
} from "./algorithms";
import { own } from "./providerBytes";

/** "unsupported" is said of a signature that can't be checked here: it may be a good one. */
export type SignatureVerdict = "valid" | "invalid" | "unsupported";

/** How the provider checks a signature. */
interface Scheme {
  readonly keyParameters: RsaHashedImportParams | EcKeyImportParams;
  readonly parameters: AlgorithmIdentifier | RsaPssParams | EcdsaParams;
  readonly spki: Uint8Array;
  readonly signature: Uint8Array;
}

/**
 * Checks a signature over `data` with a DER SubjectPublicKeyInfo; never throws. `digestOid` names the digest where the
 * signature's algorithm doesn't.
 */
export async function verifySignature(
  spki: Uint8Array,
  keyAlgorithm: Algorithm,
  signatureAlgorithm: Algorithm,
  signature: Uint8Array,
  data: Uint8Array,
  digestOid?: string,
): Promise<SignatureVerdict> {
  try {
    const isRsa = keyAlgorithm.oid === RSA_ENCRYPTION || keyAlgorithm.oid === RSASSA_PSS;
    const scheme = isRsa
      ? rsaScheme(spki, signatureAlgorithm, signature, digestOid)
      : ecScheme(spki, keyAlgorithm, signatureAlgorithm, signature, digestOid);
    if (typeof scheme === "string") return scheme;
    const key = await crypto.subtle.importKey("spki", own(scheme.spki), scheme.keyParameters, false, ["verify"]);
    const isValid = await crypto.subtle.verify(scheme.parameters, key, own(scheme.signature), own(data));
    return isValid ? "valid" : "invalid";
  } catch (error) {
    return error instanceof DerError ? "invalid" : "unsupported";
  }
}

function rsaScheme(
  spki: Uint8Array,
  { oid, params }: Algorithm,
  signature: Uint8Array,
  digestOid: string | undefined,
): Scheme | "unsupported" {
  const key = plainRsaKey(spki);
  if (oid === RSASSA_PSS) {
    const pss = readPssParameters(params);
    if (!pss) return "unsupported";
    const keyParameters = { name: "RSA-PSS", hash: pss.digest };
    return { keyParameters, parameters: { name: "RSA-PSS", saltLength: pss.saltLength }, spki: key, signature };
  }
  const digest = signatureDigest("rsa", oid, digestOid);
  if (!digest) return "unsupported";
  const name = "RSASSA-PKCS1-v1_5";
  return { keyParameters: { name, hash: digest }, parameters: name, spki: key, signature };
}

/** The digest that a signature was made with; null for one that can't be computed here. */
export function digestOfSignature({ oid, params }: Algorithm, digestOid: string): DigestName | null {
  if (oid !== RSASSA_PSS) return signatureDigest("rsa", oid, digestOid) ?? signatureDigest("ec", oid, digestOid);
  return readPssParameters(params)?.digest ?? null;
}

/** The provider refuses keys that are marked as being for RSASSA-PSS only. */
function plainRsaKey(spki: Uint8Array): Uint8Array {
  const key = child(parseDer(spki), 1, "public key");
  return w.seq(w.seq(w.oid(RSA_ENCRYPTION), w.null()), key.bytes);
}

const SHA1_OID = "1.3.14.3.2.26";
const DEFAULT_SALT_LENGTH = 20;

/** Null for what the provider can't do: it takes one digest for both purposes. */
function readPssParameters(params: Algorithm["params"]): { digest: DigestName; saltLength: number } | null {
  let digestOid = SHA1_OID;
  let maskDigestOid = SHA1_OID;
  let saltLength = DEFAULT_SALT_LENGTH;
  for (const part of params ? expect(params, TAG.SEQUENCE, "parameters").children : []) {
    const value = child(part, 0, "parameter");
    if (isContext(part, 0)) {
      digestOid = readAlgorithm(value).oid;
    } else if (isContext(part, 1)) {
      const mask = readAlgorithm(value);
      if (mask.oid !== MGF1 || !mask.params) return null;
      maskDigestOid = readAlgorithm(mask.params).oid;
    } else if (isContext(part, 2)) {
      saltLength = readSmallInt(value);
    } else if (!isContext(part, 3) || readSmallInt(value) !== 1) {
      return null;
    }
  }
  const digest = digestNameOf(digestOid);
  return digest && digestOid === maskDigestOid && saltLength >= 0 ? { digest, saltLength } : null;
}

function ecScheme(
  spki: Uint8Array,
  keyAlgorithm: Algorithm,
  signatureAlgorithm: Algorithm,
  signature: Uint8Array,
  digestOid: string | undefined,
): Scheme | SignatureVerdict {
  // A key that brings a curve of its own could make any signature fit, so only named ones count.
  const curveOid = isUniversal(keyAlgorithm.params, TAG.OID) ? readOid(keyAlgorithm.params) : "";
  const curve = keyAlgorithm.oid === EC_PUBLIC_KEY ? CURVES.get(curveOid) : undefined;
  const hash = signatureDigest("ec", signatureAlgorithm.oid, digestOid);
  if (!curve || !hash) return "unsupported";
  const halves = fixedWidthSignature(signature, curve.bytes);
  if (!halves) return "invalid";
  return {
    keyParameters: { name: "ECDSA", namedCurve: curve.name },
    parameters: { name: "ECDSA", hash },
    spki,
    signature: halves,
  };
}

/** The DER SEQUENCE of r and s as r followed by s, the form that the provider takes. */
function fixedWidthSignature(signature: Uint8Array, width: number): Uint8Array | null {
  const halves = expect(parseDer(signature), TAG.SEQUENCE, "a signature").children;
  const joined = new Uint8Array(2 * width);
  for (const [index, half] of halves.entries()) {
    const { content } = expect(half, TAG.INTEGER, "an integer");
    const start = content.findIndex((byte) => byte !== 0);
    const value = start < 0 ? new Uint8Array() : content.subarray(start);
    if (index > 1 || value.length > width) return null;
    joined.set(value, (index + 1) * width - value.length);
  }
  return halves.length === 2 ? joined : null;
}
